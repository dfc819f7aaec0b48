import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newHexId } from '../../store/tokens.ts'
import { refusal } from '../refusals.ts'

/** A folder, or with `parentId` null the top level of the owner's drive. */
export interface Place {
  parentId: string | null
  /** Who owns what is made here, and pays for its space. */
  ownerId: number
}

export interface DriveNode extends Place {
  id: string
  name: string
  kind: 'file' | 'folder'
  /** What lies beneath a recycled folder keeps its own status. */
  status: 'pending' | 'active' | 'recycled' | 'deleted' | 'expired'
  versionId: string | null
  sizeBytes: number
  contentMd5: string | null
  aclRevision: number
  updatedAt: number
}

type NewNode = Pick<DriveNode, 'name' | 'kind' | 'status'> & Partial<Pick<DriveNode, 'sizeBytes' | 'contentMd5'>>

export const selectNodes = `
  SELECT id, owner_id AS ownerId, parent_id AS parentId, name, kind, status, version_id AS versionId,
    size_bytes AS sizeBytes, content_md5 AS contentMd5, acl_revision AS aclRevision, updated_at AS updatedAt
  FROM drive_nodes`

const holdsName = `status IN ('active', 'pending')`

/** The value of the column `place`. */
export function keyOf({ parentId, ownerId }: Place): string {
  return parentId ?? String(ownerId)
}

/** The tree itself. It checks names, and no rights. */
export class Nodes {
  constructor(private readonly dependencies: RecordDependencies) {}

  find(id: string): DriveNode | undefined {
    return this.dependencies.database.find(`${selectNodes} WHERE id = ?`, id)
  }

  read(id: string): DriveNode {
    const node = this.find(id)
    if (!node) throw refusal('CLOUD_NODE_NOT_FOUND')
    return node
  }

  findNamed(place: Place, name: string): DriveNode | undefined {
    const sql = `${selectNodes} WHERE place = ? AND name = ? AND ${holdsName}`
    return this.dependencies.database.find(sql, keyOf(place), name)
  }

  /** The folders around a node, the nearest first. */
  ancestors({ parentId }: Pick<Place, 'parentId'>): DriveNode[] {
    if (parentId === null) return []
    const parent = this.read(parentId)
    return [parent, ...this.ancestors(parent)]
  }

  /** The node and all beneath it, without what was recycled on its own. */
  subtree(id: string): DriveNode[] {
    return this.dependencies.database.all(
      `WITH RECURSIVE below(node) AS (
         SELECT ? UNION ALL SELECT id FROM drive_nodes JOIN below ON place = node WHERE ${holdsName})
       ${selectNodes} WHERE id IN below`,
      id,
    )
  }

  /** Whether the node is complete and neither in the recycle bin nor beneath something that is. */
  isPresent(node: DriveNode): boolean {
    return [node, ...this.ancestors(node)].every(({ status }) => status === 'active')
  }

  requireFreeName(place: Place, name: string, forId?: string): void {
    const holder = this.findNamed(place, name)
    if (!holder || holder.id === forId) return
    // An upload on its way holds the name, but nothing can be merged into it or follow it.
    if (holder.status === 'pending') throw refusal('CLOUD_NAME_EXISTS')
    const { id, kind, versionId } = holder
    const detail = { existing_node_id: id, existing_kind: kind, expected_version_id: versionId }
    throw refusal('CLOUD_NAME_EXISTS', { detail })
  }

  create(place: Place, { name, kind, status, sizeBytes = 0, contentMd5 = null }: NewNode): DriveNode {
    this.requireFreeName(place, name)
    const { database, now } = this.dependencies
    const id = newHexId()
    const row = [id, place.ownerId, place.parentId, name, kind, status, sizeBytes, contentMd5, now()]
    database.run('INSERT INTO drive_nodes VALUES (?, ?, ?, ?, ?, ?, NULL, ?, ?, 1, ?)', ...row)
    return this.read(id)
  }

  update(id: string, patch: Partial<Omit<DriveNode, 'id' | 'ownerId' | 'kind'>>): DriveNode {
    const node = { ...this.read(id), ...patch }
    const { parentId, name, status, versionId, sizeBytes, contentMd5, aclRevision, updatedAt } = node
    this.dependencies.database.run(
      `UPDATE drive_nodes SET parent_id = ?, name = ?, status = ?, version_id = ?, size_bytes = ?, content_md5 = ?,
         acl_revision = ?, updated_at = ? WHERE id = ?`,
      ...[parentId, name, status, versionId, sizeBytes, contentMd5, aclRevision, updatedAt, id],
    )
    return node
  }
}
