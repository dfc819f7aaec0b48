import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { MiB } from './pure/sizes.ts'

/** Reads through one buffer: a stream's fresh chunks would leave the whole file's size behind as garbage. */
export async function digestFile(path: string): Promise<{ size: number; sha256: string }> {
  const hash = createHash('sha256')
  const buffer = Buffer.allocUnsafe(MiB / 4)
  const file = await open(path)
  try {
    let size = 0
    while (true) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length)
      if (bytesRead === 0) return { size, sha256: hash.digest('hex') }
      hash.update(buffer.subarray(0, bytesRead))
      size += bytesRead
    }
  } finally {
    await file.close()
  }
}
