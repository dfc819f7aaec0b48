import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import type { ProjectFileEntry, ProjectFileListPage } from '../../../common/files/index.ts'
import { type GuardedPath, withFolder } from '../guarded-path.ts'

type Entry = Omit<ProjectFileEntry, 'path'>

interface ListRequest {
  path: string
  offset?: number
  hidden?: boolean
}

const pageSize = 200

export class FolderListings {
  async page(guarded: GuardedPath, { path, offset, hidden }: ListRequest): Promise<ProjectFileListPage> {
    const all = await withFolder(guarded, folder => readSorted(folder.child('.')))
    const shown = hidden === true ? all : all.filter(({ name }) => !name.startsWith('.'))
    const start = Math.max(0, Math.floor(Number(offset)) || 0)
    const end = start + pageSize
    const entries = shown
      .slice(start, end)
      .map(({ name, kind }) => ({ name, path: path ? `${path}/${name}` : name, kind }))
    return { entries, nextOffset: end < shown.length ? end : null, total: shown.length }
  }
}

async function readSorted(path: string): Promise<Entry[]> {
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  const entries = (await readdir(path, { withFileTypes: true })).map(entry => ({
    name: entry.name,
    kind: kindOf(entry),
  }))
  return entries.sort(
    (a, b) => Number(b.kind === 'directory') - Number(a.kind === 'directory') || compare(a.name, b.name),
  )
}

function kindOf(entry: Dirent): Entry['kind'] {
  if (entry.isSymbolicLink()) return 'link'
  return entry.isDirectory() ? 'directory' : 'file'
}
