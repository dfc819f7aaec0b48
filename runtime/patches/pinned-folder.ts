import { constants } from 'node:fs'
import { type FileHandle, mkdir, open, realpath, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { hasErrorCode, unlessMissing } from '../../lib/system-error.ts'
import { PatchError } from './parse-patch.ts'

/**
 * A folder held open. Patches are written by the runtime itself, outside the sandbox, while a sandboxed command may
 * be turning a folder on the way into a link; on Linux, names made by `child` lead here whatever it does.
 */
export class PinnedFolder {
  private constructor(
    private readonly handle: FileHandle,
    private readonly anchor: string,
  ) {}

  /** Makes the folder when it is missing, and throws when `realPath` has come to lead through a link. */
  static async open(realPath: string): Promise<PinnedFolder> {
    if (!(await unlessMissing(stat(realPath)))) await PinnedFolder.make(realPath)
    const handle = await open(realPath, constants.O_RDONLY | constants.O_DIRECTORY)
    const folder = new PinnedFolder(handle, process.platform === 'linux' ? `/proc/self/fd/${handle.fd}` : realPath)
    if ((await unlessMissing(realpath(folder.anchor))) === realPath) return folder
    await folder.close()
    throw new PatchError(`${realPath} was moved or replaced by a link while the patch was applied.`)
  }

  private static async make(realPath: string): Promise<void> {
    const parent = await PinnedFolder.open(dirname(realPath))
    try {
      await mkdir(parent.child(basename(realPath)))
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) throw error
    } finally {
      await parent.close()
    }
  }

  child(name: string): string {
    return join(this.anchor, name)
  }

  close(): Promise<void> {
    return this.handle.close()
  }
}

/** The system's errors quote the names that `child` made, which mean nothing to a reader. */
export const withoutAnchors = (message: string) => message.replace(/\/proc\/self\/fd\/\d+\//g, '')
