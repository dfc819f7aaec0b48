import { readFile } from 'node:fs/promises'
import { walkInside } from '../../lib/files/walk-inside.ts'
import { unlessMissing } from '../../lib/system-error.ts'

/** Every file below a folder by its relative path, a byte to a character, so that two moments can be compared. */
export async function folderContents(folder: string): Promise<Record<string, string>> {
  const contents: Record<string, string> = {}
  for await (const { path, relativePath, dirent } of walkInside(folder)) {
    // A running application renames its temporary files meanwhile.
    const content = dirent.isFile() ? await unlessMissing(readFile(path, 'latin1')) : undefined
    if (content !== undefined) contents[relativePath] = content
  }
  return contents
}

/** What the copies hold that were kept of files that couldn't be read. */
export async function unreadableCopies(folder: string): Promise<string[]> {
  const files = Object.entries(await folderContents(folder))
  return files.filter(([path]) => path.includes('.unreadable')).map(([, content]) => content)
}
