import { homedir } from 'node:os'
import { basename, dirname, isAbsolute } from 'node:path'
import { cutFileName } from '../../lib/pure/text/cut-file-name.ts'
import { kindOf } from './folder-listing.ts'

/** Of most file systems on Linux. Others count characters, so a name from there may be three times as long. */
const maxNameBytes = 255

/** Where a dialog begins: a folder that exists, and a file name to propose that can be saved. */
export async function startingPoint(defaultPath = ''): Promise<{ folder: string; name: string }> {
  const name = cutFileName(basename(defaultPath), maxNameBytes)
  if (!isAbsolute(defaultPath)) return { folder: homedir(), name }
  if ((await kindOf(defaultPath)) === 'folder') return { folder: defaultPath, name: '' }
  const folder = dirname(defaultPath)
  return { folder: (await kindOf(folder)) === 'folder' ? folder : homedir(), name }
}
