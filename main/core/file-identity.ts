import { lstat } from 'node:fs/promises'
import { DesktopError } from '../../common/errors/index.ts'

/** A stamp that differs once the file at this path has been changed or exchanged. */
export async function fileIdentity(path: string): Promise<string> {
  const stats = await lstat(path)
  if (!stats.isFile()) throw new DesktopError('FILE_UNAVAILABLE', '请选择有效的普通文件。')
  return [stats.dev, stats.ino, stats.size, stats.mtimeMs].join(':')
}
