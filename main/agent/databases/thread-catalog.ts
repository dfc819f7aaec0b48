import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import * as v from 'valibot'
import { isDraftSessionId } from '../../../common/workbench/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'
import { type Query, readDatabase, stateDatabase } from './read-database.ts'

export interface ThreadArchiveState {
  archived: boolean
  projectId: string | null
}

export interface ThreadCatalogEntry extends ThreadArchiveState {
  id: string
  name: string
  projectName: string
  projectArchived: boolean
}

// Ids and rows cross as one JSON text each: for thousands of threads, row by row would hold the main thread too long.
const ofIds = 'WHERE t.id IN (SELECT value FROM json_each(?))'
const archiveQuery = `
  SELECT json_group_array(json_object('id', t.id, 'archived', t.archived, 'project_id', t.project_id)) AS rows
  FROM threads t ${ofIds}`
const catalogQuery = `
  SELECT json_group_array(json_object(
    'id', t.id, 'name', t.name, 'title', t.title, 'project_id', t.project_id, 'archived', t.archived,
    'archived_at', t.archived_at, 'project_name', p.name, 'metadata', p.metadata
  )) AS rows
  FROM threads t LEFT JOIN projects p ON p.id = t.project_id ${ofIds}`

/** The rest of the main thread gets its turn in between. */
const idsAtOnce = 200

const thread = { id: v.string(), archived: v.picklist([0, 1]) }
const text = v.fallback(v.nullable(v.string()), null)
const archiveRow = v.object({ ...thread, project_id: v.nullable(v.string()) })
const catalogRow = v.object({
  ...thread,
  name: text,
  title: text,
  project_id: text,
  archived_at: v.unknown(),
  project_name: text,
  metadata: text,
})

type ArchiveStates = ReadonlyMap<string, ThreadArchiveState>

/** They are asked for before each of the window's requests, between which mostly nothing has happened to them. */
const knownStates = new Map<string, ArchiveStates>()
const maxKnownStates = 4

/** What can't be read is absent. */
export async function readThreadArchiveStates(home: string, ids: readonly string[]): Promise<ArchiveStates> {
  const threadIds = ids.filter(id => !isDraftSessionId(id))
  if (threadIds.length === 0) return new Map()
  return readDatabase(join(home, stateDatabase), async (query, version) => {
    const key = [version, ...threadIds].join()
    const states = knownStates.get(key) ?? archiveStatesOf(await readThreads(query, archiveQuery, threadIds))
    keepNewest(knownStates, key, states, maxKnownStates)
    return states
  }).catch(() => new Map())
}

function archiveStatesOf(rows: unknown[]): ArchiveStates {
  const valid = rows.filter(row => v.is(archiveRow, row))
  return new Map(valid.map(row => [row.id, { archived: row.archived === 1, projectId: row.project_id }]))
}

/** All or nothing: without it the caller falls back on its own records. */
export async function readThreadCatalog(
  home: string,
  ids: readonly string[],
): Promise<Map<string, ThreadCatalogEntry> | undefined> {
  if (ids.length === 0) return new Map()
  try {
    const rows = await readDatabase(join(home, stateDatabase), query => readThreads(query, catalogQuery, ids))
    return new Map(rows.map(catalogEntryOf).map(entry => [entry.id, entry]))
  } catch {
    return undefined
  }
}

function catalogEntryOf(stored: unknown): ThreadCatalogEntry {
  const row = v.parse(catalogRow, stored)
  return {
    id: row.id,
    name: row.name || row.title || '未命名任务',
    projectId: row.project_id,
    projectName: row.project_name || '本地项目',
    archived: row.archived === 1 || row.archived_at !== null,
    projectArchived: fieldsOf(JSON.parse(row.metadata ?? '{}'))['vrd.archived'] === 'true',
  }
}

async function readThreads(query: Query, sql: string, ids: readonly string[]): Promise<unknown[]> {
  // In order, so that each turn reads other pages of the file.
  const sorted = [...new Set(ids)].sort()
  const rows: unknown[] = []
  for (let start = 0; start < sorted.length; start += idsAtOnce) {
    if (start > 0) await setImmediate()
    const [result] = query(sql, JSON.stringify(sorted.slice(start, start + idsAtOnce)))
    rows.push(...JSON.parse(String(result?.rows)))
  }
  return rows
}
