/*
 * Builds one SQL query for a page of nodes and turns the rows into records for the account. The
 * selection decides where to look: the bin, one level, or everything below that level. Filters for
 * kind, text and cursor narrow it down. Every part is a condition that carries its own values, and
 * page joins them with AND, so values and placeholders stay in the same order.
 */
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { refusal } from '../refusals.ts'
import type { Access } from '../rights/access.ts'
import { type DriveNode, keyOf, type Nodes, selectNodes } from './nodes.ts'

export interface ListingQuery {
  parent_id?: string
  status: 'active' | 'recycled'
  /** Matters only at the top level. */
  scope: 'owned' | 'shared' | 'all'
  kind?: DriveNode['kind']
  q?: string
  recursive: boolean
  /** The id of the previous page's last node. */
  before?: string
  limit: number
}

type Condition = [sql: string, ...values: (string | number)[]]

interface ListingsDependencies extends RecordDependencies {
  nodes: Nodes
  access: Access
}

/** Pages of nodes: folders first, then by name. A page of a folder costs the same however large the folder is. */
export class Listings {
  constructor(private readonly dependencies: ListingsDependencies) {}

  page(accountId: number, query: ListingQuery) {
    const { database, access } = this.dependencies
    const conditions = [this.selection(accountId, query), ...this.filters(query)]
    // One row more than asked for tells whether another page follows: with a limit of 50 it reads
    // 51 and returns 50. The order has to match the comparison in the cursor filter.
    const rows = database.all<DriveNode>(
      `${selectNodes} WHERE ${conditions.map(([sql]) => sql).join(' AND ')} ORDER BY is_file, name, id LIMIT ?`,
      ...conditions.flatMap(([, ...values]) => values),
      query.limit + 1,
    )
    const items = rows.slice(0, query.limit).map(node => access.recordOf(accountId, node))
    const has_more = rows.length > query.limit
    return { items, has_more, next_cursor: has_more ? items.at(-1)?.id : null }
  }

  private selection(accountId: number, query: ListingQuery): Condition {
    // The bin is flat and belongs to the owner, so parent_id, scope and recursive have no effect
    // here.
    if (query.status === 'recycled') return [`owner_id = ? AND status = 'recycled'`, accountId]
    const level = this.level(accountId, query)
    if (!query.recursive) return level
    const [sql, ...values] = level
    // Starts from the nodes of the level and adds the active ones below. The filters apply to the
    // result and not to the walk, so a search also finds a match inside a folder whose own name
    // doesn't match.
    const walk = `WITH RECURSIVE below(node) AS (
      SELECT id FROM drive_nodes WHERE ${sql}
      UNION SELECT id FROM drive_nodes JOIN below ON place = node WHERE status = 'active')`
    return [`id IN (${walk} SELECT node FROM below)`, ...values]
  }

  private level(accountId: number, { parent_id, scope }: ListingQuery): Condition {
    const inPlace = `place = ? AND status = 'active'`
    const listed = 'id IN (SELECT value FROM json_each(?))'
    // Also the check of rights: a folder that the account can't read, or an id that is a file, is
    // refused here.
    const place = keyOf(this.dependencies.access.requirePlace(accountId, parent_id ?? null, 'read'))
    if (parent_id || scope === 'owned') return [inPlace, place]
    const shared = JSON.stringify(this.sharedWith(accountId))
    // The brackets matter, since page appends further conditions with AND, which binds tighter
    // than OR.
    return scope === 'shared' ? [listed, shared] : [`(${inPlace} OR ${listed})`, place, shared]
  }

  /** The nodes on which the account was given a right, unless it already sees the folder around them. */
  private sharedWith(accountId: number): string[] {
    const { database, nodes, access } = this.dependencies
    const granted = `SELECT node_id FROM drive_grants WHERE user_id = ? AND status = 'active'`
    // With rights on a folder and on a file in it, only the folder is listed; the file is reached
    // through it.
    const isOutermost = ({ parentId }: DriveNode) => !parentId || !access.findRight(accountId, nodes.read(parentId))
    return database
      .all<DriveNode>(`${selectNodes} WHERE id IN (${granted})`, accountId)
      .filter(node => nodes.isPresent(node) && isOutermost(node))
      .map(({ id }) => id)
  }

  private filters({ kind, q, before }: ListingQuery): Condition[] {
    const filters: Condition[] = []
    if (kind) filters.push(['is_file = ?', Number(kind === 'file')])
    // instr takes % and _ literally, which LIKE would not. SQLite's own lower folds only ASCII
    // letters.
    if (q) filters.push(['instr(lower(name), lower(?))', q])
    if (before) {
      const last = this.dependencies.nodes.find(before)
      if (!last) throw refusal('CLOUD_CURSOR_INVALID')
      // Compares the three sort columns as one value. After a folder 'b' come folders with later
      // names, then the files, even one called 'a', because 1 is greater than 0.
      filters.push(['(is_file, name, id) > (?, ?, ?)', Number(last.kind === 'file'), last.name, last.id])
    }
    return filters
  }
}
