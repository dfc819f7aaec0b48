/*
 * Decides whether paths can be stored on different systems, and whether a list of entries forms a
 * proper tree. The key from portableShareName is for comparing names, while the tree checks
 * compare the paths as written.
 */
import { isDeviceName } from '../../lib/pure/text/device-name.ts'
import { utf8Size } from '../../lib/pure/text/utf8-size.ts'
import { folderShareLimits } from './share-limits.ts'

const forbiddenCharacter = /[\u0000-\u001f\u007f\\:*?"<>|]/

const isPortableSegment = (segment: string) =>
  segment !== '' &&
  utf8Size(segment) <= 255 &&
  !/[. ]$/.test(segment) &&
  !forbiddenCharacter.test(segment) &&
  !isDeviceName(segment)

/** Refuses a path that some system can't store. Two paths with the same returned key are one file on some system. */
export function portableShareName(path: string): string {
  const segments = path.split('/')
  if (segments.length > folderShareLimits.maxDepth || utf8Size(path) > 1024 || !segments.every(isPortableSegment)) {
    throw new Error('文件名称或目录层级不支持跨平台分享。')
  }
  // Case is folded both ways because one way misses some letters: `Straße` becomes `STRASSE` and
  // then `strasse`, the same key as for `STRASSE`.
  return path.normalize('NFC').toUpperCase().toLowerCase()
}

interface TreeEntry {
  path: string
  kind: string
}

export function hasParentFolder({ path }: TreeEntry, entries: readonly TreeEntry[]): boolean {
  // A path without a slash needs no parent. `a/b/c.txt` needs a directory entry spelled exactly
  // `a/b`.
  const end = path.lastIndexOf('/')
  return end < 0 || entries.some(entry => entry.kind === 'directory' && entry.path === path.slice(0, end))
}

export const haveOneRoot = (entries: readonly TreeEntry[]): boolean =>
  new Set(entries.map(({ path }) => path.split('/')[0])).size <= 1
