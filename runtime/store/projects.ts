/*
 * Keeps the projects in the catalogue, in an order that the user can change. Positions count up
 * from 0: a new project goes to the end, and a move numbers all of them anew. Methods that check
 * before they write do so in one transaction or by `read`, which throws for an unknown id. Rows
 * hold roots and metadata as JSON text, which is parsed on the way out.
 */
import type { CheckedParams, Page, ProjectRecord } from '../../common/runtime/index.ts'
import type { Clock } from '../../lib/pure/clock.ts'
import { timeOrderedId } from '../time-ordered-id.ts'
import { RpcError } from '../wire/rpc-error.ts'
import type { Database } from './database.ts'
import { mapPage, type PageRequest, pageOf, pageSizeOf, positionOf } from './paging.ts'
import { toSeconds } from './seconds.ts'

interface ProjectRow {
  id: string
  name: string
  roots: string
  metadata: string
  position: number
  updated_at_ms: number
}

export class Projects {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  read(id: string): ProjectRecord {
    const row = this.database.get<ProjectRow>('SELECT * FROM projects WHERE id = :id', { id })
    if (!row) throw new RpcError(`project not found: ${id}`)
    return recordOf(row)
  }

  list(request: PageRequest): Page<ProjectRecord> {
    const size = pageSizeOf(request)
    // Positions begin at 0, so the first page starts after -1. The extra row tells whether another
    // page follows.
    const rows = this.database.all<ProjectRow>(
      'SELECT * FROM projects WHERE position > :after ORDER BY position LIMIT :rows',
      { after: request.cursor ? positionOf(request.cursor) : -1, rows: size + 1 },
    )
    return mapPage(
      pageOf(rows, size, row => row.position),
      recordOf,
    )
  }

  /** A known key returns its project and changes nothing. */
  create({ name, roots, idempotencyKey }: CheckedParams<'project/create'>, threadIds: string[] = []): ProjectRecord {
    // Lookup and insert share one write lock, so two processes with the same key can't both find
    // it unknown.
    return this.database.transaction(() => {
      const known = this.database.get<ProjectRow>('SELECT * FROM projects WHERE idempotency_key = :idempotencyKey', {
        idempotencyKey,
      })
      if (known) return recordOf(known)
      const now = this.clock.now()
      const id = timeOrderedId(now)
      // With three projects at 0 to 2, the count gives the new one position 3.
      this.database.run(
        `INSERT INTO projects (id, name, roots, position, idempotency_key, updated_at_ms)
         VALUES (:id, :name, :roots, (SELECT count(*) FROM projects), :idempotencyKey, :now)`,
        { id, name, roots: JSON.stringify(roots), idempotencyKey, now },
      )
      for (const threadId of threadIds) {
        // Takes along the threads whose parent is this one. An id that matches no thread changes
        // nothing.
        this.database.run('UPDATE threads SET project_id = :id WHERE :threadId IN (id, parent_thread_id)', {
          id,
          threadId,
        })
      }
      return this.read(id)
    })
  }

  update({ projectId, name, metadata }: CheckedParams<'project/update'>): void {
    this.read(projectId)
    // Null leaves a column as it is. Given metadata replaces the old as a whole and isn't merged.
    this.database.run(
      `UPDATE projects SET name = coalesce(:name, name), metadata = coalesce(:metadata, metadata), updated_at_ms = :now
       WHERE id = :projectId`,
      { projectId, name: name ?? null, metadata: metadata ? JSON.stringify(metadata) : null, now: this.clock.now() },
    )
  }

  move({ projectId, beforeProjectId }: CheckedParams<'project/move'>): void {
    this.database.transaction(() => {
      this.read(projectId)
      if (beforeProjectId) this.read(beforeProjectId)
      // The query below leaves out the moved project, so its own index would be -1 and it would
      // land before the last one.
      if (beforeProjectId === projectId) return
      const order = this.database
        .all<{ id: string }>('SELECT id FROM projects WHERE id != :projectId ORDER BY position', { projectId })
        .map(row => row.id)
      // Moving D before B in A, B, C, D inserts it at index 1 of A, B, C, which gives A, D, B, C.
      order.splice(beforeProjectId ? order.indexOf(beforeProjectId) : order.length, 0, projectId)
      for (const [position, id] of order.entries()) {
        this.database.run('UPDATE projects SET position = :position WHERE id = :id', { id, position })
      }
    })
  }
}

function recordOf({ id, name, roots, metadata, position, updated_at_ms }: ProjectRow): ProjectRecord {
  return {
    id,
    name,
    roots: JSON.parse(roots),
    metadata: JSON.parse(metadata),
    position,
    updatedAt: toSeconds(updated_at_ms),
  }
}
