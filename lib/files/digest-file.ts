import { createHash, type Hash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { MiB } from '../pure/sizes.ts'

export async function digestFile(path: string): Promise<{ size: number; sha256: string }> {
  const hash = createHash('sha256')
  return { size: await hashFile(path, hash), sha256: hash.digest('hex') }
}

/**
 * Feeds the file to the hash, and returns its size. It reads through one buffer: a stream's fresh chunks would leave
 * the whole file's size behind as garbage.
 */
export async function hashFile(path: string, hash: Hash): Promise<number> {
  const buffer = Buffer.allocUnsafe(MiB / 4)
  const file = await open(path)
  try {
    let size = 0
    while (true) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length)
      if (bytesRead === 0) return size
      hash.update(buffer.subarray(0, bytesRead))
      size += bytesRead
    }
  } finally {
    await file.close()
  }
}
