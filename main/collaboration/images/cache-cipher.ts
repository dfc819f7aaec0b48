import { createCipheriv, createDecipheriv, createHmac, randomBytes } from 'node:crypto'
import * as v from 'valibot'
import { KiB } from '../../../lib/pure/sizes.ts'
import { readFileBounded } from '../../../lib/read-bounded.ts'
import type { Sealer } from '../../../lib/sealed-store.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { writeAtomic } from '../../../lib/write-atomic.ts'

const magic = Buffer.from('VLCI1', 'ascii')
const keyBytes = 32
const ivBytes = 12
const tagBytes = 16
const largestKeyFileBytes = 64 * KiB

export const recordOverheadBytes = magic.length + ivBytes + tagBytes

/**
 * One owner's cache key. A record is magic, IV, AES-256-GCM ciphertext and tag, and is bound to its owner and its id:
 * moved to another name or folder, it doesn't open.
 */
export class CacheCipher {
  private constructor(
    private readonly owner: string,
    private readonly key: Buffer,
  ) {}

  /** Makes the key when there is none yet. A key file that can't be read is left as it is. */
  static async load(keyFile: string, owner: string, sealer: Sealer): Promise<CacheCipher> {
    const sealed = await unlessMissing(readFileBounded(keyFile, largestKeyFileBytes))
    if (!sealed) {
      const key = randomBytes(keyBytes)
      await writeAtomic(
        keyFile,
        await sealer.encrypt(JSON.stringify({ version: 1, owner, key: key.toString('base64') })),
      )
      return new CacheCipher(owner, key)
    }
    const schema = v.object({ version: v.literal(1), owner: v.literal(owner), key: v.string() })
    const key = Buffer.from(v.parse(schema, JSON.parse(await sealer.decrypt(sealed))).key, 'base64')
    if (key.length !== keyBytes) throw new Error('Invalid cache key')
    return new CacheCipher(owner, key)
  }

  /** Keyed, so that the names in the folder don't tell whose pictures were seen. */
  entryId(path: string): string {
    return createHmac('sha256', this.key).update(path).digest('hex')
  }

  seal(recordId: string, plain: Uint8Array): Buffer {
    const iv = randomBytes(ivBytes)
    const cipher = createCipheriv('aes-256-gcm', this.key, iv).setAAD(this.binding(recordId))
    return Buffer.concat([magic, iv, cipher.update(plain), cipher.final(), cipher.getAuthTag()])
  }

  open(recordId: string, record: Buffer): Buffer {
    const isRecord = record.length >= recordOverheadBytes && magic.equals(record.subarray(0, magic.length))
    if (!isRecord) throw new Error('Invalid cache record')
    const textStart = magic.length + ivBytes
    const decipher = createDecipheriv('aes-256-gcm', this.key, record.subarray(magic.length, textStart))
    decipher.setAAD(this.binding(recordId)).setAuthTag(record.subarray(-tagBytes))
    return Buffer.concat([decipher.update(record.subarray(textStart, -tagBytes)), decipher.final()])
  }

  forget(): void {
    this.key.fill(0)
  }

  private binding(recordId: string): Buffer {
    return Buffer.from(`${this.owner}\n${recordId}`)
  }
}
