import { constants } from 'node:fs'
import { type FileHandle, mkdir, open, readlink, realpath } from 'node:fs/promises'
import { basename, dirname, sep } from 'node:path'
import { hasErrorCode, unlessMissing } from '../system-error.ts'

const isLinux = process.platform === 'linux'

/** `O_PATH`, which Node doesn't name. It also opens a folder that may be entered but not listed. */
const pathOnly = 0o10000000

export class FolderMovedError extends Error {
  override readonly name = 'FolderMovedError'

  constructor(realPath: string) {
    super(`${realPath} was moved or replaced by a link.`)
  }
}

/**
 * A folder held open. Between the check of a path and its use, another process may turn a folder on the way into a
 * link; on Linux, names made by `child` lead here whatever it does. Elsewhere they are only checked when it is opened.
 */
export class PinnedFolder {
  private constructor(
    private readonly handle: FileHandle,
    private readonly anchor: string,
  ) {}

  /** Throws `FolderMovedError` when `realPath` has come to lead through a link. */
  static async open(realPath: string): Promise<PinnedFolder> {
    const handle = await open(realPath, (isLinux ? pathOnly : constants.O_RDONLY) | constants.O_DIRECTORY)
    const anchor = isLinux ? `/proc/self/fd/${handle.fd}` : realPath
    try {
      if ((await (isLinux ? readlink(anchor) : realpath(anchor))) !== realPath) throw new FolderMovedError(realPath)
      return new PinnedFolder(handle, anchor)
    } catch (error) {
      await handle.close()
      throw error
    }
  }

  /** Like `open`, but first makes the folders that are missing. */
  static async make(realPath: string): Promise<PinnedFolder> {
    const existing = await unlessMissing(PinnedFolder.open(realPath))
    if (existing) return existing
    const parent = await PinnedFolder.make(dirname(realPath))
    try {
      await mkdir(parent.child(basename(realPath)))
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) throw error
    } finally {
      await parent.close()
    }
    return PinnedFolder.open(realPath)
  }

  /** A path for one name in this folder, or with "." for the folder. The entry may be a link: don't follow it. */
  child(name: string): string {
    if (name === '..' || name !== basename(name)) throw new Error(`Not a name in a folder: ${name}`)
    return this.anchor + sep + name
  }

  close(): Promise<void> {
    return this.handle.close()
  }
}

/** Holds the folder open while `use` runs. Afterwards the names that it made lead nowhere, or somewhere else. */
export async function withPinnedFolder<T>(realPath: string, use: (folder: PinnedFolder) => Promise<T>): Promise<T> {
  const folder = await PinnedFolder.open(realPath)
  try {
    return await use(folder)
  } finally {
    await folder.close()
  }
}

/** The same for one entry, of which only the folder must exist and be a real path. */
export function withPinnedEntry<T>(path: string, use: (pinnedPath: string) => Promise<T>): Promise<T> {
  return withPinnedFolder(dirname(path), folder => use(folder.child(basename(path))))
}

/** The system's errors quote the names that `child` made, which mean nothing to a reader. */
export const withoutAnchors = (message: string) => message.replace(/\/proc\/self\/fd\/\d+\//g, '')
