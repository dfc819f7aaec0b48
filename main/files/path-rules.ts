/*
 * Judges paths by their text alone and never looks at the disk, so links are left to whoever opens
 * the path. The reading and sharing checks answer with a boolean, while the rename check returns
 * the message to show. Values typed `unknown` are tested for being strings before anything else.
 */
import { isAbsolute, posix } from 'node:path'
import { isDeviceName } from '../../lib/pure/text/device-name.ts'

export function isProjectPath(path: unknown): path is string {
  if (typeof path !== 'string' || path.length > 4096) return false
  // Splitting at both separators refuses `docs\..\a` on every system. A `..` is refused even where
  // it would lead back inside, as in `docs/../docs/a`.
  return !isAbsolute(path) && !path.includes('\0') && !path.split(/[/\\]/).includes('..')
}

/** What leaves the project must mean the same on every system. */
export function isSharingRequest(projectId: unknown, path: unknown): boolean {
  if (typeof projectId !== 'string' || projectId.length === 0 || projectId.length > 512) return false
  return typeof path === 'string' && !/\\|^[a-z]:/i.test(path)
}

/** Returns why a file can't be renamed so, or nothing when it can. */
export function validateRenameTarget(from: string, to: string): string | undefined {
  if (!isPlainPath(from) || !isPlainPath(to)) return '需要项目内的相对文件路径。'
  if (posix.dirname(from) !== posix.dirname(to)) return '重命名不能更改文件目录。'
  return isPortableName(posix.basename(to)) ? undefined : '文件名无效，请使用不超过 255 字节的名称。'
}

function isPlainPath(path: unknown): boolean {
  if (typeof path !== 'string' || path.length > 2048 || /[\\:\x00-\x1f\x7f]/.test(path)) return false
  return path.split('/').every(segment => !['', '.', '..'].includes(segment))
}

function isPortableName(name: string): boolean {
  // The limit counts UTF-8 bytes and not characters: 86 times `样` is 258 bytes, and so too long.
  return Buffer.byteLength(name) <= 255 && name === name.trim() && !/[<>"|?*]|\.$/.test(name) && !isDeviceName(name)
}
