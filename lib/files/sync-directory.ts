import { open } from 'node:fs/promises'

/** Makes a new or renamed entry survive a power cut. Windows can't open a folder for that, and needs no such step. */
export async function syncDirectory(path: string): Promise<void> {
  if (process.platform === 'win32') return
  const folder = await open(path, 'r')
  try {
    await folder.sync()
  } finally {
    await folder.close()
  }
}
