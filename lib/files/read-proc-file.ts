import { open } from 'node:fs/promises'
import { KiB } from '../pure/sizes.ts'

/** Files in `/proc` don't tell their size, and `readFile` would take 64 KB for each of a machine's hundreds. */
export async function readProcFile(path: string): Promise<string> {
  const file = await open(path)
  try {
    const buffer = Buffer.allocUnsafe(4 * KiB)
    let text = ''
    while (true) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length)
      if (bytesRead === 0) return text
      text += buffer.toString('latin1', 0, bytesRead)
    }
  } finally {
    await file.close()
  }
}
