import { access, constants, lstat, rename } from 'node:fs/promises'
import { dirname } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { hasErrorCode, unlessMissing } from '../../../lib/system-error.ts'
import { type GuardedPath, withEntry } from '../guarded-path.ts'
import { renameByLink } from '../rename-by-link.ts'

export const targetExistsError = () => new DesktopError('FILE_EXISTS', '目标已经存在，未覆盖。')

/** What a disk without hard links says, or a system that allows none to another user's file. */
const noHardLinkCodes = ['EPERM', 'ENOTSUP', 'ENOSYS', 'EMLINK', 'EISDIR']

export async function checkTarget(source: GuardedPath, target: GuardedPath): Promise<void> {
  if (await withEntry(target, path => unlessMissing(lstat(path)))) throw targetExistsError()
  if (isInside(source.path, target.path)) throw new DesktopError('INVALID_PATH', '不能移动或复制到自身目录。')
}

/**
 * A disk that ignores case finds the old name under the new one, so that `a.txt` could never become `A.txt`. Returns
 * false for any other move.
 */
export async function respellEntry(source: GuardedPath, target: GuardedPath): Promise<boolean> {
  if (source.path === target.path || source.path.toLowerCase() !== target.path.toLowerCase()) return false
  return withEntry(source, from =>
    withEntry(target, async to => {
      const [old, found] = await Promise.all([from, to].map(path => unlessMissing(lstat(path, { bigint: true }))))
      if (!old || old.dev !== found?.dev || old.ino !== found.ino) return false
      await rename(from, to)
      return true
    }),
  )
}

export async function moveEntry(source: GuardedPath, target: GuardedPath): Promise<void> {
  try {
    await withEntry(source, from => withEntry(target, to => move(from, to)))
  } catch (error) {
    if (hasErrorCode(error, 'FILE_EXISTS', 'EEXIST', 'ENOTEMPTY')) throw targetExistsError()
    if (hasErrorCode(error, 'EXDEV'))
      throw new DesktopError('CROSS_VOLUME', '跨磁盘移动请使用系统文件管理器；原文件保留。')
    throw error
  }
}

async function move(source: string, destination: string): Promise<void> {
  const status = await lstat(source, { bigint: true })
  if (!status.isFile()) return rename(source, destination)
  // Out of a read-only folder the new name could be made, and the old one not removed.
  const check = () => access(dirname(source), constants.W_OK)
  try {
    await renameByLink({ source, destination, status, check })
  } catch (error) {
    // A refused link is already put into words, and they hide the system's code.
    const refusal = error instanceof DesktopError ? (error.cause ?? error) : error
    if (!hasErrorCode(refusal, ...noHardLinkCodes)) throw refusal
    await rename(source, destination)
  }
}
