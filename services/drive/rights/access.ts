import type { Change, ChangeLog } from '../../changes/change-log.ts'
import { isoTime } from '../../store/durations.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { refusal } from '../refusals.ts'
import type { DriveNode, Nodes, Place } from '../tree/nodes.ts'

/** The weakest first. */
export const permissions = ['read', 'write', 'manage'] as const
export type Permission = (typeof permissions)[number]

interface Right {
  permission: Permission
  /** The node itself, or the folder that hands the right down. */
  origin: DriveNode
}

interface AccessDependencies extends RecordDependencies {
  nodes: Nodes
  changes: ChangeLog
}

const rankOf = (permission: Permission) => permissions.indexOf(permission)

/** Who may do what with a node, what each of them sees of it, and who hears when it changes. */
export class Access {
  constructor(private readonly dependencies: AccessDependencies) {}

  /** The strongest right on the node or on a folder around it; of equal ones, the nearest. An owner may manage. */
  findRight(accountId: number, node: DriveNode): Right | undefined {
    const rights = [node, ...this.dependencies.nodes.ancestors(node)].flatMap(origin => {
      const permission = origin.ownerId === accountId ? 'manage' : this.findGranted(accountId, origin.id)
      return permission ? [{ permission, origin }] : []
    })
    return rights.toSorted((one, other) => rankOf(other.permission) - rankOf(one.permission))[0]
  }

  /** A node that the account can't see is refused like one that doesn't exist. */
  require(accountId: number, nodeId: string, needed: Permission, kind?: DriveNode['kind']): DriveNode {
    const { nodes } = this.dependencies
    const node = nodes.read(nodeId)
    const right = this.findRight(accountId, node)
    if (!right || !nodes.isPresent(node)) throw refusal('CLOUD_NODE_NOT_FOUND')
    if (rankOf(right.permission) < rankOf(needed)) throw refusal('CLOUD_PERMISSION_DENIED')
    if (kind && node.kind !== kind) throw refusal(kind === 'file' ? 'CLOUD_NOT_A_FILE' : 'CLOUD_NOT_A_FOLDER')
    return node
  }

  requirePlace(accountId: number, parentId: string | null, needed: Permission = 'write'): Place {
    return { parentId, ownerId: parentId ? this.require(accountId, parentId, needed, 'folder').ownerId : accountId }
  }

  recordOf(accountId: number, node: DriveNode) {
    const lineage = [node, ...this.dependencies.nodes.ancestors(node)]
    return {
      id: node.id,
      name: node.name,
      kind: node.kind,
      parent_id: node.parentId,
      status: node.status,
      size_bytes: node.sizeBytes,
      content_md5: node.contentMd5,
      updated_at: isoTime(node.updatedAt),
      owner: node.ownerId === accountId,
      effective_permission: this.findRight(accountId, node)?.permission ?? 'no_access',
      // A sum, so that it also moves when a right changes on a folder above.
      acl_revision: String(lineage.reduce((sum, { aclRevision }) => sum + aclRevision, 0)),
    }
  }

  /** Makes a change, and puts it in the feed of everyone who could see something of the node before or can after. */
  announcing<Result>(nodeId: string, kind: Change['change_kind'], change: () => Result): Result {
    const before = this.audienceOf(nodeId)
    const result = change()
    this.announce(nodeId, kind, before)
    return result
  }

  announce(nodeId: string, kind: Change['change_kind'] = 'updated', others: number[] = []): void {
    const change = { entity_type: 'node', entity_id: nodeId, change_kind: kind }
    for (const accountId of new Set([...others, ...this.audienceOf(nodeId)])) {
      this.dependencies.changes.publish(accountId, 'drive', change)
    }
  }

  private audienceOf(nodeId: string): number[] {
    const { nodes, database } = this.dependencies
    const node = nodes.read(nodeId)
    const related = [...nodes.ancestors(node), ...(node.kind === 'file' ? [node] : nodes.subtree(nodeId))]
    const grants = database.all<{ user_id: number }>(
      `SELECT user_id FROM drive_grants WHERE status = 'active' AND node_id IN (SELECT value FROM json_each(?))`,
      JSON.stringify(related.map(({ id }) => id)),
    )
    return [...related.map(({ ownerId }) => ownerId), ...grants.map(grant => grant.user_id)]
  }

  private findGranted(accountId: number, nodeId: string): Permission | undefined {
    const sql = `SELECT permission FROM drive_grants WHERE node_id = ? AND user_id = ? AND status = 'active'`
    return this.dependencies.database.find<{ permission: Permission }>(sql, nodeId, accountId)?.permission
  }
}
