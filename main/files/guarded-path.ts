import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { DesktopError } from '../../common/errors/index.ts'
import { FolderMovedError, type PinnedFolder, withPinnedFolder } from '../../lib/files/pinned-folder.ts'
import { isInside } from '../../lib/files/walk-inside.ts'

/** Real at the moment of the check. Use it through `withEntry` or `withFolder`, never by name. */
export interface GuardedPath {
  root: string
  path: string
}

const linkError = () => new DesktopError('LINK', '请直接选择真实目录中的文件。')
export const notRegularFileError = () => new DesktopError('FORMAT', '请选择普通文件。')
export const rootUnavailableError = () =>
  new DesktopError('PROJECT_ROOT_UNAVAILABLE', '项目根目录不可用，可能已删除、移动或没有访问权限。')

export async function resolveInside(rootName: string, relativePath: string, forCreate: boolean): Promise<GuardedPath> {
  const root = await realpath(rootName)
  // `resolve` drops a trailing slash, with which `lstat` would follow a link.
  const target = resolve(join(root, relativePath))
  const path = forCreate ? join(await realpath(dirname(target)), basename(target)) : await realpath(target)
  if (!isInside(root, path)) throw new DesktopError('INVALID_PATH', '文件位于项目目录之外。')
  if (!forCreate && (await lstat(target)).isSymbolicLink()) throw linkError()
  return { root, path }
}

/** Holds a checked folder open while `use` runs. `folder.child('.')` lists it. */
export async function withFolder<T>(
  { path }: Pick<GuardedPath, 'path'>,
  use: (folder: PinnedFolder) => Promise<T>,
): Promise<T> {
  try {
    return await withPinnedFolder(path, use)
  } catch (error) {
    throw error instanceof FolderMovedError ? linkError() : error
  }
}

/** Gives `use` a path that stays in the checked folder. Its last name may have become a link: don't follow it. */
export function withEntry<T>({ path }: Pick<GuardedPath, 'path'>, use: (pinnedPath: string) => Promise<T>): Promise<T> {
  return withFolder({ path: dirname(path) }, folder => use(folder.child(basename(path))))
}
