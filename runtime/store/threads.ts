/*
 * Keeps the catalogue of threads: a row for each with its folder, name and settings, and the tools
 * its client gave it. Whole threads are read through one SELECT and threadOf, which turns stored
 * numbers and JSON back into a StoredThread. Changes to a single row go through update, which
 * refuses an unknown id. Turns report here through noteActivity, and from that come the preview
 * and the place in the list. The class caches no rows, so another process's changes show at the
 * next read.
 */
import { type CheckedParams, type DynamicFunction, type Page, threadNotFoundText } from '../../common/runtime/index.ts'
import type { Clock } from '../../lib/pure/clock.ts'
import type { ResolvedRoots } from '../sandbox/roots.ts'
import type { Permissions, ToolNamespace } from '../tools/tool.ts'
import { RpcError } from '../wire/rpc-error.ts'
import type { Database } from './database.ts'
import { mapPage, pageOf, pageSizeOf, positionOf } from './paging.ts'
import type { Rollouts } from './rollouts.ts'
import { tablesOfThread } from './schema.ts'
import { toSeconds } from './seconds.ts'

const previewLength = 500

/** Stored with each turn too, so that a recovered turn goes on as it began. */
export interface TurnSettings {
  model: string | null
  effort: string | null
  permissions: Permissions
}

export interface Delegation {
  maxChildren: number
  hint: string | null
}

/**
 * Stored whole as JSON in one column, so a field added here needs no new column, but older rows
 * will lack it.
 */
export interface ThreadSettings extends TurnSettings {
  baseInstructions: string | null
  developerInstructions: string | null
  reportsRawItems: boolean
  /** Null when the thread may start no sub-agents. */
  delegation: Delegation | null
  /** Missing in a thread that an earlier version stored, until it is resumed. */
  roots?: ResolvedRoots
}

/**
 * A tool carries its namespace with it, so the tools of a thread form one flat list, and a
 * namespace has no row of its own.
 */
export type ClientTool = DynamicFunction & { namespace?: ToolNamespace }

export interface NewThread {
  id: string
  projectId: string | null
  cwd: string
  name: string | null
  parentThreadId: string | null
  agentPath: string | null
  forkedFromId: string | null
  settings: ThreadSettings
}

/**
 * What the store adds to a new thread. Both times are in milliseconds, and of the methods here
 * only create and noteActivity set updatedAtMs: renaming or archiving does not move a thread in
 * the list.
 */
export interface StoredThread extends NewThread {
  preview: string
  archived: boolean
  createdAtMs: number
  updatedAtMs: number
}

/**
 * SQLite has neither booleans nor objects, so archived comes as 0 or 1 and the settings as JSON
 * text.
 */
type ThreadRow = Omit<StoredThread, 'settings' | 'archived'> & { settings: string; archived: number }

/**
 * The aliases give the columns the field names of StoredThread, which lets threadOf copy a row as
 * it is.
 */
const selectThreads = `
  SELECT id, project_id AS projectId, cwd, name, first_user_message AS preview, archived, settings,
    parent_thread_id AS parentThreadId, agent_path AS agentPath, forked_from_id AS forkedFromId,
    created_at_ms AS createdAtMs, updated_at_ms AS updatedAtMs
  FROM threads`

/** One query for both would use no index of the project's. */
const listThreads = (isOfProject: boolean) => `${selectThreads}
  WHERE parent_thread_id IS :ancestorThreadId AND archived = :archived AND (updated_at_ms, id) < (:beforeMs, :beforeId)
    AND ${isOfProject ? 'project_id = :projectId' : ':projectId IS NULL'}
    AND (:cwd IS NULL OR cwd = :cwd)
    AND (:search IS NULL OR instr(lower_case(name), lower_case(:search)) OR EXISTS (
      SELECT 1 FROM thread_items
      WHERE thread_id = threads.id AND user_text IS NOT NULL AND instr(lower_case(user_text), lower_case(:search))))
  ORDER BY updated_at_ms DESC, id DESC LIMIT :rows`

export class Threads {
  constructor(
    private readonly database: Database,
    private readonly rollouts: Rollouts,
    private readonly clock: Clock,
    private readonly originator: string,
  ) {}

  create(thread: NewThread, tools: ClientTool[]): StoredThread {
    const { id, projectId, cwd, name, parentThreadId, agentPath, forkedFromId } = thread
    // Comes before the rows, so that no thread is stored when this throws.
    this.rollouts.create(
      id,
      tools.map(tool => tool.name),
    )
    this.database.transaction(() => {
      this.database.run(
        `INSERT INTO threads (id, project_id, cwd, name, parent_thread_id, agent_path, forked_from_id, settings,
           originator, created_at_ms, updated_at_ms)
         VALUES (:id, :projectId, :cwd, :name, :parentThreadId, :agentPath, :forkedFromId, :settings,
           :originator, :now, :now)`,
        {
          id,
          projectId,
          cwd,
          name,
          parentThreadId,
          agentPath,
          forkedFromId,
          settings: JSON.stringify(thread.settings),
          originator: this.originator,
          now: this.clock.now(),
        },
      )
      // The position keeps the client's order for toolsOf. The INSERT names no columns, so its
      // four values must stay in the order of the table.
      for (const [position, tool] of tools.entries()) {
        this.database.run('INSERT INTO thread_dynamic_tools VALUES (:id, :position, :name, :definition)', {
          id,
          position,
          name: tool.name,
          definition: JSON.stringify(tool),
        })
      }
    })
    // Read back instead of put together here, because the preview and the archived flag are left
    // to the defaults of their columns.
    return this.read(id)
  }

  /**
   * Throws for an unknown id, so callers also use it to check that a thread exists before they go
   * on.
   */
  read(id: string): StoredThread {
    const row = this.database.get<ThreadRow>(`${selectThreads} WHERE id = :id`, { id })
    if (!row) throw new RpcError(threadNotFoundText + id)
    return threadOf(row)
  }

  /** Sub-agents are listed only under their root. */
  list(request: CheckedParams<'thread/list'>): Page<StoredThread> {
    // The query asks for one row more than this, which shows whether another page follows.
    const size = pageSizeOf(request)
    // A cursor is the time and id of the last row seen, such as "1700000000000/abc", and the page
    // goes on strictly below that pair. The id decides between threads of the same millisecond.
    // Without a cursor the bound is the largest exact integer, which lies above every real time.
    const [time = '', beforeId = ''] = request.cursor?.split('/') ?? []
    // Null lists the threads of all projects, not those without one.
    const projectId = request.projectId ?? null
    const rows = this.database.all<ThreadRow>(listThreads(projectId !== null), {
      ancestorThreadId: request.ancestorThreadId ?? null,
      archived: Number(request.archived ?? false),
      projectId,
      cwd: request.cwd ?? null,
      search: request.searchTerm || null,
      beforeMs: request.cursor ? positionOf(time) : Number.MAX_SAFE_INTEGER,
      beforeId,
      rows: size + 1,
    })
    return mapPage(
      pageOf(rows, size, row => `${row.updatedAtMs}/${row.id}`),
      threadOf,
    )
  }

  /**
   * Direct children only, archived ones included. An unknown id gives an empty list, not an error.
   */
  childrenOf(id: string): StoredThread[] {
    return this.database
      .all<ThreadRow>(`${selectThreads} WHERE parent_thread_id = :id ORDER BY id`, { id })
      .map(threadOf)
  }

  /** The root threads that have a turn and none running, the latest first. */
  atRest(): Pick<StoredThread, 'id' | 'cwd' | 'updatedAtMs'>[] {
    // has_user_event is set by noteActivity, so a thread that was created but never had a turn
    // stays out.
    return this.database.all(
      `SELECT id, cwd, updated_at_ms AS updatedAtMs FROM threads
       WHERE parent_thread_id IS NULL AND has_user_event
         AND id NOT IN (SELECT thread_id FROM thread_turns WHERE status = 'inProgress')
       ORDER BY updated_at_ms DESC`,
    )
  }

  toolsOf(id: string): ClientTool[] {
    return this.database
      .all<{ definition: string }>(
        'SELECT definition FROM thread_dynamic_tools WHERE thread_id = :id ORDER BY position',
        { id },
      )
      .map(row => JSON.parse(row.definition))
  }

  /**
   * Replaces the settings as a whole: a field the caller leaves out is gone afterwards.
   */
  configure(id: string, cwd: string, settings: ThreadSettings): void {
    this.update(id, 'cwd = :cwd, settings = :settings', { cwd, settings: JSON.stringify(settings) })
  }

  rename(id: string, name: string): void {
    // An empty name is stored as null, so that a thread without a name has one form in the table.
    this.update(id, 'name = :name', { name: name || null })
  }

  setArchived(id: string, isArchived: boolean): void {
    // This column counts in seconds, unlike those ending in _ms: 1700000000999 is stored as
    // 1700000000. Unarchiving clears it.
    const at = isArchived ? toSeconds(this.clock.now()) : null
    this.update(id, 'archived = :archived, archived_at = :at', { archived: Number(isArchived), at })
  }

  /**
   * The sum is made in SQL, so two processes that add at the same time both count.
   */
  addTokens(id: string, tokens: number): void {
    this.update(id, 'tokens_used = tokens_used + :tokens', { tokens })
  }

  /** After every change of a turn. It takes the preview from the history, so it also mends what a crash left out. */
  noteActivity(id: string): void {
    // The text of the first item that has a user text, cut to 500 characters. The :id in it is
    // bound by update.
    const preview = `substr((SELECT user_text FROM thread_items
      WHERE thread_id = :id AND user_text IS NOT NULL ORDER BY ordinal LIMIT 1), 1, ${previewLength})`
    // Without any user text the subquery gives NULL, which first_user_message keeps as '' and
    // title as NULL.
    this.update(
      id,
      `has_user_event = 1, updated_at_ms = :now, first_user_message = coalesce(${preview}, ''), title = nullif(${preview}, '')`,
      { now: this.clock.now() },
    )
  }

  /** The rows only. Its folder goes once they are gone for certain. */
  remove(id: string): void {
    // The rows of the other tables and the thread's own go together, so a failure halfway leaves
    // no thread without its history.
    this.database.transaction(() => {
      // A table name cannot be a bound parameter, so it is put into the text. It comes from the
      // list in the schema, not from a request.
      for (const table of tablesOfThread) this.database.run(`DELETE FROM ${table} WHERE thread_id = :id`, { id })
      this.database.run('DELETE FROM threads WHERE id = :id', { id })
    })
  }

  /**
   * The assignments go into the SQL as they stand, so they must be fixed text, with everything
   * from outside in the values. A value named id would replace the one that picks the row.
   */
  private update(id: string, assignments: string, values: Record<string, string | number | null>): void {
    // SQLite counts a matched row even when its values stay the same, so zero means that there is
    // no such thread.
    const changed = this.database.run(`UPDATE threads SET ${assignments} WHERE id = :id`, { id, ...values })
    if (changed === 0) throw new RpcError(threadNotFoundText + id)
  }
}

function threadOf(row: ThreadRow): StoredThread {
  return { ...row, archived: row.archived === 1, settings: JSON.parse(row.settings) }
}
