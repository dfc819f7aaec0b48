import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { unreadableStorage } from './storage-errors.ts'

export const keyBytes = 32
const ivBytes = 12
const tagBytes = 16

/** A file of the form: magic, IV, tag, and the text encrypted with AES-256-GCM. */
class SealedFormat {
  readonly magic: Buffer
  private readonly authenticatedData: Buffer

  constructor(magic: string, { authenticatesMagic }: { authenticatesMagic: boolean }) {
    this.magic = Buffer.from(magic, 'ascii')
    this.authenticatedData = authenticatesMagic ? this.magic : Buffer.alloc(0)
  }

  hasMagic(bytes: Uint8Array): boolean {
    return this.magic.equals(bytes.subarray(0, this.magic.length))
  }

  seal(key: Uint8Array, text: string): Buffer {
    const iv = randomBytes(ivBytes)
    const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(this.authenticatedData)
    const ciphertext = [cipher.update(text, 'utf8'), cipher.final()]
    return Buffer.concat([this.magic, iv, cipher.getAuthTag(), ...ciphertext])
  }

  /** The same form, a piece at a time. The tag is known last, and is written into the place kept for it. */
  async sealInto(key: Uint8Array, file: FileHandle, pieces: Iterable<string | Uint8Array>): Promise<void> {
    const iv = randomBytes(ivBytes)
    const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(this.authenticatedData)
    await file.writeFile(Buffer.concat([this.magic, iv, Buffer.alloc(tagBytes)]))
    for (const piece of pieces) await file.writeFile(cipher.update(piece))
    await file.writeFile(cipher.final())
    await file.write(cipher.getAuthTag(), 0, tagBytes, this.magic.length + ivBytes)
  }

  /** Does nothing with a file of another form. For an altered one it throws, but only after the last piece. */
  async unsealFrom(key: Uint8Array, file: FileHandle, take: (piece: Buffer) => void): Promise<void> {
    const tagStart = this.magic.length + ivBytes
    const header = Buffer.alloc(tagStart + tagBytes)
    const { bytesRead } = await file.read(header, 0, header.length, 0)
    if (bytesRead < header.length || !this.hasMagic(header)) return
    const decipher = createDecipheriv('aes-256-gcm', key, header.subarray(this.magic.length, tagStart))
    decipher.setAAD(this.authenticatedData).setAuthTag(header.subarray(tagStart))
    // In the stream's own small pieces: for large ones new memory is fetched each time, which takes longer than decrypting.
    for await (const piece of file.createReadStream({ start: header.length, autoClose: false })) {
      take(decipher.update(piece))
    }
    try {
      decipher.final()
    } catch {
      throw unreadableStorage()
    }
  }

  /** Returns nothing for bytes that were cut short, altered, or sealed with another key. */
  unseal(key: Uint8Array, bytes: Uint8Array): string | undefined {
    const tagStart = this.magic.length + ivBytes
    const textStart = tagStart + tagBytes
    if (bytes.length < textStart) return undefined
    const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(this.magic.length, tagStart))
    decipher.setAAD(this.authenticatedData).setAuthTag(bytes.subarray(tagStart, textStart))
    try {
      return Buffer.concat([decipher.update(bytes.subarray(textStart)), decipher.final()]).toString()
    } catch {
      return undefined
    }
  }
}

export const sealedFile = new SealedFormat('VRDLOCAL1', { authenticatesMagic: true })
export const developmentSealedFile = new SealedFormat('VRDDEV1', { authenticatesMagic: false })
