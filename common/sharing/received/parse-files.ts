/*
 * Checks the files of a received share, the tree that places them and the literature that refers
 * to them. The files are parsed first, because parseEntries and parseLiteratures resolve artifact
 * ids against the parsed list. In a tree each file must be placed exactly once. Every failure
 * throws, so a caller gets a complete list or none.
 */
import { fieldsOf, isIntegerBetween, isTextBetween } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { jsonSize } from '../../../lib/pure/text/utf8-size.ts'
import { checkBibliography } from '../bibliography.ts'
import { hasParentFolder, haveOneRoot, portableShareName } from '../portable-share-name.ts'
import { areDistinct } from '../selection.ts'
import { isServiceId, isSha256 } from '../share-ids.ts'
import { folderShareLimits } from '../share-limits.ts'
import {
  hasHashedFiles,
  type ReceivedEntry,
  type ReceivedFile,
  type ReceivedLiterature,
  type ReceivedSourceKind,
} from './received-share.ts'

const { maxEntries, maxFileBytes, maxTotalBytes } = folderShareLimits

export function parseFile(file: unknown, kind: ReceivedSourceKind | undefined): ReceivedFile {
  const { artifact_id, file_name, mime_type, size_bytes, content_sha256 } = fieldsOf(file)
  if (
    !isServiceId('artifact', artifact_id) ||
    !isTextBetween(file_name, 0, 255) ||
    typeof mime_type !== 'string' ||
    !isIntegerBetween(size_bytes, 0)
  ) {
    throw new Error('分享文件信息无效')
  }
  // For a kind without hashed files the digest is left out of the result, even if one was
  // received, and the size limit per file isn't applied.
  if (!hasHashedFiles(kind)) return { artifact_id, file_name, mime_type, size_bytes }
  if (!isSha256(content_sha256) || size_bytes > maxFileBytes) throw new Error('分享文件摘要或大小无效')
  return { artifact_id, file_name, mime_type, size_bytes, content_sha256 }
}

/**
 * Two files with one id fail here, which lets later code use the artifact id as a key. An empty
 * list passes.
 */
export const fitInOneShare = (files: readonly ReceivedFile[]): boolean =>
  areDistinct(files.map(file => file.artifact_id)) &&
  files.reduce((total, file) => total + file.size_bytes, 0) <= maxTotalBytes

export function parseEntries(received: unknown, files: readonly ReceivedFile[], isFolder: boolean): ReceivedEntry[] {
  // A folder share needs at least one entry. Library objects may have none, because
  // parseLiteratures counts both lists together.
  if (
    !Array.isArray(received) ||
    !isIntegerBetween(received.length, isFolder ? 1 : 0, maxEntries) ||
    !fitInOneShare(files)
  ) {
    throw new Error('分享目录无效')
  }
  const names = new Set<string>()
  // parseEntry removes a file from this map when an entry claims it, so whatever remains
  // afterwards was never placed in the tree.
  const unused = new Map<unknown, ReceivedFile>(files.map(file => [file.artifact_id, file]))
  const entries = received.map(entry => parseEntry(entry, names, unused))
  // The parents are checked only once all entries are parsed, so a child may be listed before its
  // directory.
  if (
    unused.size > 0 ||
    (isFolder && !haveOneRoot(entries)) ||
    !entries.every(entry => hasParentFolder(entry, entries))
  ) {
    throw new Error('分享目录不完整')
  }
  return entries
}

function parseEntry(entry: unknown, names: Set<string>, unused: Map<unknown, ReceivedFile>): ReceivedEntry {
  const { path, kind, artifact_id } = fieldsOf(entry)
  if (typeof path !== 'string' || (kind !== 'file' && kind !== 'directory')) throw new Error('分享路径无效')
  // Comparing keys rather than paths refuses `Notes.txt` beside `notes.txt`, which would overwrite
  // each other where case doesn't count.
  const name = portableShareName(path)
  if (names.has(name)) throw new Error('分享存在重复名称')
  names.add(name)
  if (kind === 'directory') {
    if (artifact_id) throw new Error('分享目录引用无效')
    return { kind, path }
  }
  const file = unused.get(artifact_id)
  // The last segment must equal the file's own name exactly. A file that an earlier entry claimed
  // is no longer in the map, so a second reference fails here too.
  if (!file || file.file_name !== path.split('/').at(-1)) throw new Error('分享文件引用无效')
  unused.delete(artifact_id)
  return { kind, path, artifact_id: file.artifact_id }
}

export function parseLiteratures(
  received: unknown,
  entryCount: number,
  files: readonly ReceivedFile[],
): ReceivedLiterature[] {
  // The limit covers both lists: with 40 entries there may be up to 60 literatures, and with no
  // entries there must be at least one.
  if (!Array.isArray(received) || !isIntegerBetween(received.length + entryCount, 1, maxEntries)) {
    throw new Error('分享文献清单无效')
  }
  const seen = new Set<string>()
  const isAttached = (id: unknown) => files.some(file => file.artifact_id === id)
  const literatures = received.map(literature => {
    const { id, artifact_ids: attached } = fieldsOf(literature)
    // An empty attachment list is valid. One file may be attached to several literatures, but not
    // twice to the same one.
    const hasAttachments = Array.isArray(attached) && areDistinct(attached) && attached.every(isAttached)
    if (!isServiceId('entry', id) || seen.has(id) || !hasAttachments) throw new Error('文献附件引用无效')
    seen.add(id)
    // checkBibliography returns only the citation fields, so the id and the attachments, checked
    // above, are added back.
    return { ...checkBibliography(literature), id, artifact_ids: [...attached] }
  })
  // One citation may take up to 128 KiB, so this total limit is what stops a list of many large
  // ones.
  if (jsonSize(literatures) > 2 * MiB) throw new Error('文献题录超出读取范围')
  return literatures
}
