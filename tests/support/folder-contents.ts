import { readFile } from 'node:fs/promises'
import { walkInside } from '../../lib/walk-inside.ts'

/** Every file below a folder by its relative path, a byte to a character, so that two moments can be compared. */
export async function folderContents(folder: string): Promise<Record<string, string>> {
  const contents: Record<string, string> = {}
  for await (const { path, relativePath, dirent } of walkInside(folder)) {
    if (dirent.isFile()) contents[relativePath] = await readFile(path, 'latin1')
  }
  return contents
}

/** What the copies hold that were kept of files that couldn't be read. */
export async function unreadableCopies(folder: string): Promise<string[]> {
  const files = Object.entries(await folderContents(folder))
  return files.filter(([path]) => path.includes('.unreadable')).map(([, content]) => content)
}
