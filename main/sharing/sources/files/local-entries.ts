/*
 * Goes through a list of share entries and throws at the first broken rule, returning nothing when
 * the list passes. Ids and portable names are collected along the way, while parent folders and
 * the common root are judged against the whole list.
 */
import {
  folderShareLimits,
  hasParentFolder,
  haveOneRoot,
  isServiceId,
  isSha256,
  portableShareName,
} from '../../../../common/sharing/index.ts'
import { isIntegerBetween } from '../../../../lib/pure/records.ts'
import type { LocalEntry } from '../../outbox/payloads.ts'

const { maxEntries, maxFileBytes, maxTotalBytes } = folderShareLimits

/** What a recipient would refuse is never frozen. */
export function checkLocalFilesEntries(entries: readonly LocalEntry[]): void {
  if (!isIntegerBetween(entries.length, 1, maxEntries)) throw new Error('每次最多分享 100 个文件和目录。')
  const ids = new Set<string>()
  const names = new Set<string>()
  for (const entry of entries) {
    const { id, kind, size_bytes, content_sha256 } = entry
    const name = portableShareName(entry.path)
    // Portable names are compared, not paths as written, so d/Report.txt and d/report.txt clash.
    if (!isServiceId('entry', id) || ids.has(id) || names.has(name))
      throw new Error('分享中存在重复或跨平台冲突的名称。')
    ids.add(id)
    names.add(name)
    if (!isIntegerBetween(size_bytes, 0, maxFileBytes)) throw new Error('单文件最多 100 MiB。')
    // A file must have its digest by now; a folder must have zero bytes and a null digest.
    const isProven = kind === 'file' ? isSha256(content_sha256) : size_bytes === 0 && content_sha256 === null
    if (!isProven) throw new Error('分享文件摘要无效。')
    if (!hasParentFolder(entry, entries)) throw new Error('分享目录不完整。')
  }
  if (!haveOneRoot(entries)) throw new Error('请选择同一来源目录。')
  if (entries.reduce((sum, entry) => sum + entry.size_bytes, 0) > maxTotalBytes) {
    throw new Error('一次分享总量最多 1 GiB（1024 MiB）。')
  }
}
