/*
 * Keeps the list of rights given directly on a node and guards it with a revision number. A change
 * checks the caller, the revision and the user in turn, then writes the row and raises the
 * revision inside Access.announcing, so that people who lose a right hear of it too. Reading the
 * list takes less than changing it.
 */
import type { Accounts } from '../../account/accounts.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { refusal } from '../refusals.ts'
import type { Nodes } from '../tree/nodes.ts'
import type { Access, Permission } from './access.ts'

export interface Grant {
  userId: number
  /** Null revokes. */
  permission: Permission | null
}

interface GrantsDependencies extends RecordDependencies {
  accounts: Accounts
  nodes: Nodes
  access: Access
}

/** The rights that were given on a node itself. A revoked one stays in the list. */
export class Grants {
  constructor(private readonly dependencies: GrantsDependencies) {}

  /**
   * Read is enough to learn one's own right, but the items stay empty for anyone below manage.
   */
  list(accountId: number, nodeId: string) {
    const { access, database } = this.dependencies
    const node = access.require(accountId, nodeId, 'read')
    const right = access.findRight(accountId, node)
    const isOwner = node.ownerId === accountId
    // The strongest right wins, so write from a folder above beats read given here, and counts as
    // inherited. For an owner the origin is the node itself.
    const isInherited = right?.origin.id !== nodeId
    const sql = 'SELECT user_id, permission, status FROM drive_grants WHERE node_id = ? ORDER BY user_id'
    return {
      items: right?.permission === 'manage' ? database.all(sql, nodeId) : [],
      node: {
        effective_permission: isOwner ? 'owner' : right?.permission,
        permission_source: isInherited ? 'inherited' : isOwner ? 'owner' : 'direct',
        inherited_from: isInherited ? right?.origin.name : null,
      },
      acl_revision: node.aclRevision,
    }
  }

  /** Returns the list's new revision. */
  change(accountId: number, nodeId: string, { userId, permission }: Grant, expectedRevision?: number): number {
    const { access, accounts, nodes, database, noteEffect } = this.dependencies
    const { ownerId, aclRevision } = access.require(accountId, nodeId, 'manage')
    // Compared with the node's own revision, as list returns it, and not with the sum in recordOf.
    // If two devices both saw 4, the first change makes it 5 and the second is refused. Without an
    // expected revision the check passes.
    if ((expectedRevision ?? aclRevision) !== aclRevision) throw refusal('CLOUD_ACL_REVISION_CONFLICT')
    if (!accounts.find(userId)) throw refusal('CLOUD_USER_NOT_FOUND')
    // Ownership already gives manage, so a row for the owner could not alter anything.
    if (userId === ownerId) throw refusal('CLOUD_OWNER_ACL')
    return access.announcing(nodeId, 'permission', () => {
      // The key is node and user, so replacing also revives a revoked row or swaps one permission
      // for another.
      if (permission === null) this.revoke(nodeId, userId)
      else database.run(`INSERT OR REPLACE INTO drive_grants VALUES (?, ?, ?, 'active')`, nodeId, userId, permission)
      noteEffect({ name: 'drive-right.changed', accountId, detail: { nodeId, userId, permission } })
      return nodes.update(nodeId, { aclRevision: aclRevision + 1 }).aclRevision
    })
  }

  private revoke(nodeId: string, userId: number): void {
    // The row stays, so a second revoke still finds it. A user who never had a row is refused
    // before the revision moves.
    const sql = `UPDATE drive_grants SET status = 'revoked' WHERE node_id = ? AND user_id = ?`
    if (!this.dependencies.database.run(sql, nodeId, userId)) throw refusal('CLOUD_USER_NOT_FOUND')
  }
}
