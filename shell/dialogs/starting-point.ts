import { homedir } from 'node:os'
import { basename, dirname, isAbsolute } from 'node:path'
import { kindOf } from './folder-listing.ts'

/** Where a dialog begins: a folder that exists, and the file name to propose. */
export async function startingPoint(defaultPath = ''): Promise<{ folder: string; name: string }> {
  if (!isAbsolute(defaultPath)) return { folder: homedir(), name: basename(defaultPath) }
  if ((await kindOf(defaultPath)) === 'folder') return { folder: defaultPath, name: '' }
  const folder = dirname(defaultPath)
  return { folder: (await kindOf(folder)) === 'folder' ? folder : homedir(), name: basename(defaultPath) }
}
