/*
 * Walks from a node through its folders and fetches the files it meets, one after another, into a
 * flat list with relative paths. The limits on files and bytes are shared by the whole walk, while
 * depth is counted along each path. Each fetched file is leased through `cacheNode`, which also
 * holds those that end up unlisted.
 */
import type { CachedDriveFile } from '../cache/cache-entry.ts'
import type { DriveReader, ReadNode } from './drive-reader.ts'
import type { MaterializeArguments } from './tool-arguments.ts'

interface MaterializeDependencies {
  reader: DriveReader
  /** Fetches a file and keeps it for the turn. */
  cacheNode(node: ReadNode): Promise<CachedDriveFile>
}

/** What the model is told of a cached file. */
export function describeCached(node: ReadNode, { cacheKey, path, hit, sizeBytes }: CachedDriveFile) {
  return {
    node_id: node.id,
    name: node.name,
    cache_key: cacheKey,
    cache_path: path,
    cache_hit: hit,
    size_bytes: sizeBytes,
  }
}

/** Fetches a file, or a folder's files depth first, until a limit is reached. */
export async function materialize(
  start: ReadNode,
  limits: MaterializeArguments,
  { reader, cacheNode }: MaterializeDependencies,
) {
  const files: object[] = []
  let fetchedBytes = 0
  let hasUnreadPages = false
  // Asked before each node, so once a limit is reached the remaining siblings and folders are
  // passed over without a request.
  const isFull = () => files.length >= limits.file_count || fetchedBytes >= limits.total_bytes

  // `path` holds the names below the start, and its length is the depth: the start has none, so
  // depth 1 reads its direct files and no subfolder. A start that is a file is fetched at any
  // depth.
  async function visit(node: ReadNode, path: string[]): Promise<void> {
    reader.check()
    if (isFull()) return
    if (node.kind === 'file') {
      const file = await cacheNode(node)
      fetchedBytes += file.sizeBytes
      // The size is known for certain only after the fetch. A file that goes over the limit stays
      // in the byte count but is not listed, and `isFull` then ends the walk.
      if (fetchedBytes > limits.total_bytes) return
      files.push({ ...describeCached(node, file), relative_path: path.join('/') || node.name })
    } else if (path.length < limits.depth) {
      const { items, complete } = await reader.listPage({ parent_id: node.id })
      // Only the first page of a folder is read, so the flag records that there is more.
      hasUnreadPages ||= !complete
      for (const child of items) await visit(child, [...path, child.name])
    }
  }

  await visit(start, [])
  const { id: node_id, name, kind } = start
  // `truncated` also holds when a limit was met exactly. Folders left out by depth alone don't set
  // it.
  return {
    node_id,
    name,
    kind,
    files,
    file_count: files.length,
    total_bytes: fetchedBytes,
    truncated: isFull() || hasUnreadPages,
  }
}
