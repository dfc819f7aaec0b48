import { lstat, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { toDesktopError } from '../../../common/errors/index.ts'
import {
  directoryError,
  type RemoteWorkspaceOperation,
  validateRemoteProjectName,
} from '../../../common/remote/index.ts'
import { cutToUtf8Size } from '../../../lib/pure/text/utf8-size.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import type { RemoteDirectoryBrowser } from './directory-browser.ts'

/** A project's name may have 300 bytes. A folder's may have 255, the suffix included. */
const maxNameBytes = 246

/** Returns the folder of a new project. One that has to be made is written down first, by `noteChoice`. */
export async function prepareProjectFolder(
  browser: RemoteDirectoryBrowser,
  { operation_id, name, directory_ref, directory_path, create_directory }: RemoteWorkspaceOperation,
  noteChoice: (folder: string | undefined) => Promise<void>,
): Promise<string> {
  const parent = await browser.resolve(directory_ref, directory_path)
  const plain = join(parent, cutToUtf8Size(validateRemoteProjectName(name), maxNameBytes))
  if (create_directory === false) return parent

  const folder = (await unlessMissing(lstat(plain))) ? `${plain}-${sha256Hex(operation_id).slice(0, 8)}` : plain
  await noteChoice(folder)
  if ((await browser.resolve(undefined, parent)) !== parent) throw directoryError('文件夹位置已变化，请重新选择。')
  await mkdir(folder).catch(async failure => {
    // Nothing was made, as in a folder that may not be written to, so this is a refusal and no cause for doubt.
    await noteChoice(undefined)
    throw toDesktopError(failure)
  })
  return folder
}
