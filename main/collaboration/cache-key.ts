import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFileBounded } from '../../lib/files/read-bounded.ts'
import type { Sealer } from '../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../lib/files/write-atomic.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import { KiB } from '../../lib/pure/sizes.ts'
import { unlessMissing } from '../../lib/system-error.ts'

const keyBytes = 32
const ivBytes = 12
const tagBytes = 16
const largestKeyFileBytes = 64 * KiB

export const frameOverheadBytes = ivBytes + tagBytes

/** What stands in a key file beside the key, and must be found there again. */
interface KeyLabel {
  version?: 1
  owner: string
}

/** Makes the key when there is none yet. A key file that can't be read is left as it is. */
export async function loadCacheKey(keyFile: string, label: KeyLabel, sealer: Sealer): Promise<Buffer> {
  const sealed = await unlessMissing(readFileBounded(keyFile, largestKeyFileBytes))
  if (!sealed) {
    const key = randomBytes(keyBytes)
    await writeAtomic(keyFile, await sealer.encrypt(JSON.stringify({ ...label, key: key.toString('base64') })))
    return key
  }
  const stored = fieldsOf(JSON.parse(await sealer.decrypt(sealed)))
  if (stored.owner !== label.owner) throw new Error('Cache owner mismatch')
  const key = Buffer.from(typeof stored.key === 'string' ? stored.key : '', 'base64')
  if (stored.version !== label.version || key.length !== keyBytes) throw new Error('Invalid cache key')
  return key
}

/** IV, AES-256-GCM ciphertext and tag. It opens only with the same `binding`. */
export function sealFrame(key: Buffer, binding: string, plain: Uint8Array): Buffer {
  const iv = randomBytes(ivBytes)
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(Buffer.from(binding))
  return Buffer.concat([iv, cipher.update(plain), cipher.final(), cipher.getAuthTag()])
}

export function openFrame(key: Buffer, binding: string, frame: Buffer): Buffer {
  if (frame.length < frameOverheadBytes) throw new Error('Invalid cache record')
  const decipher = createDecipheriv('aes-256-gcm', key, frame.subarray(0, ivBytes))
  decipher.setAAD(Buffer.from(binding)).setAuthTag(frame.subarray(-tagBytes))
  return Buffer.concat([decipher.update(frame.subarray(ivBytes, -tagBytes)), decipher.final()])
}
