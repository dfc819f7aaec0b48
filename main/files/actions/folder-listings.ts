import { once } from 'node:events'
import { opendir, stat } from 'node:fs/promises'
import { Worker } from 'node:worker_threads'
import type { ProjectFileEntry, ProjectFileListPage } from '../../../common/files/index.ts'
import { entryKinds, readSortedFolder } from '../../../lib/files/sorted-folder.ts'
import { dropOldest } from '../../../lib/pure/ring.ts'
import { type GuardedPath, withFolder } from '../guarded-path.ts'

export interface FolderListingsDependencies {
  /** The built `workers/sort-folder.ts`. Without it, every folder is sorted on this thread. */
  sortWorkerPath?: string
}

interface ListRequest {
  path: string
  offset?: number
  hidden?: boolean
}

const pageSize = 200
const smallFolderEntries = 2000
const keptFolders = 4
/** Some disks keep times in steps of two seconds, and a second change within one step leaves no trace. */
const settledAfterMs = 2000

/** Pages of a folder's entries. A large folder is sorted in a worker, and not again while it is unchanged. */
export class FolderListings {
  private readonly kept = new Map<string, { stamp: string; sorted: string[] }>()

  constructor(private readonly dependencies: FolderListingsDependencies) {}

  async page(guarded: GuardedPath, { path, offset, hidden }: ListRequest): Promise<ProjectFileListPage> {
    const sorted = await withFolder(guarded, folder => this.read(guarded.path, folder.child('.')))
    const shown = hidden === true ? sorted : sorted.filter(entry => entry[1] !== '.')
    const start = Math.max(0, Math.floor(Number(offset)) || 0)
    const end = start + pageSize
    const entries = shown.slice(start, end).map(entry => toEntry(path, entry))
    return { entries, nextOffset: end < shown.length ? end : null, total: shown.length }
  }

  private async read(realPath: string, pinnedPath: string): Promise<string[]> {
    const { dev, ino, mtimeMs, ctimeMs } = await stat(pinnedPath)
    const stamp = [dev, ino, mtimeMs, ctimeMs].join(':')
    const kept = this.kept.get(realPath)
    if (kept?.stamp === stamp) return kept.sorted
    this.kept.delete(realPath)

    const isSettled = Date.now() - ctimeMs > settledAfterMs
    if (await isSmall(pinnedPath)) return readSortedFolder(pinnedPath)
    const { sortWorkerPath } = this.dependencies
    const sorted = await (sortWorkerPath ? sortInWorker(sortWorkerPath, pinnedPath) : readSortedFolder(pinnedPath))
    if (isSettled) this.kept.set(realPath, { stamp, sorted })
    dropOldest(this.kept, keptFolders)
    return sorted
  }
}

async function isSmall(path: string): Promise<boolean> {
  let count = 0
  for await (const _ of await opendir(path, { bufferSize: smallFolderEntries + 1 })) {
    if (++count > smallFolderEntries) return false
  }
  return true
}

/** The worker ends by itself. A failure in it arrives here with its code. */
async function sortInWorker(workerPath: string, path: string): Promise<string[]> {
  const [text] = await once(new Worker(workerPath, { workerData: path }), 'message')
  return text ? text.split('/') : []
}

function toEntry(folderPath: string, entry: string): ProjectFileEntry {
  const name = entry.slice(1)
  return {
    name,
    path: folderPath ? `${folderPath}/${name}` : name,
    kind: entryKinds[entry[0] as keyof typeof entryKinds],
  }
}
