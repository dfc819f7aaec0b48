/*
 * Creates, renames, moves, recycles, restores and deletes nodes. Each action checks rights through
 * Access, changes rows through Nodes and announces the change to the accounts concerned. Rename
 * and move meet in put, which holds the rules for a new place and a free name. Deletion is
 * possible only from the recycle bin, so recycle has to come first.
 */
import { randomUUID } from 'node:crypto'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { refusal } from '../refusals.ts'
import type { Access } from '../rights/access.ts'
import type { Grant, Grants } from '../rights/grants.ts'
import type { Creations } from '../uploads/creations.ts'
import type { Versions } from '../uploads/versions.ts'
import type { DriveNode, Nodes } from './nodes.ts'

interface NewFolder {
  name: string
  parentId?: string | null
  operationId?: string
  grants?: Grant[]
}

interface FoldersDependencies extends RecordDependencies {
  nodes: Nodes
  access: Access
  grants: Grants
  versions: Versions
  creations: Creations
}

/** Makes folders and arranges what lies in them: names, places and the recycle bin. */
export class Folders {
  constructor(private readonly dependencies: FoldersDependencies) {}

  /**
   * The new folder belongs to the owner of the folder around it, not necessarily to its creator.
   * Giving rights takes manage, so an editor who passes grants inside someone else's folder is
   * refused.
   */
  create(accountId: number, { name, parentId = null, operationId = randomUUID(), grants = [] }: NewFolder): DriveNode {
    const { nodes, access, creations, noteEffect } = this.dependencies
    const { nodeId } = creations.once(accountId, operationId, ['folder', parentId, name, grants], () => {
      const { id } = nodes.create(access.requirePlace(accountId, parentId), { name, kind: 'folder', status: 'active' })
      // No expected revision is passed, because each grant raises the revision itself: three
      // grants raise it by 3.
      for (const grant of grants) this.dependencies.grants.change(accountId, id, grant)
      // Needed even without grants, so that those who can see the parent folder learn of the new
      // one.
      access.announce(id)
      noteEffect({ name: 'drive-folder.created', accountId, detail: { nodeId: id, name } })
      return { nodeId: id, versionId: null }
    })
    // Read afresh, because the grants have raised the revision since the row was made.
    return nodes.read(nodeId)
  }

  rename(accountId: number, nodeId: string, name: string, parentId: string | null): DriveNode {
    const node = this.dependencies.access.require(accountId, nodeId, 'write')
    return this.put(accountId, node, parentId, name)
  }

  /** Moves all of them or none. */
  move(accountId: number, nodeIds: string[], parentId: string | null): void {
    const { nodes, access, database } = this.dependencies
    const moved = nodeIds.map(id => access.require(accountId, id, 'write'))
    // A folder and something inside it can't travel together: both would land side by side in the
    // target and the folder would lose its content.
    if (moved.some(node => nodes.ancestors(node).some(({ id }) => nodeIds.includes(id)))) {
      throw refusal('CLOUD_BATCH_NESTED')
    }
    // If the third name is taken in the target, the first two moves are undone.
    database.transaction(() => {
      for (const node of moved) this.put(accountId, node, parentId, node.name)
    })
  }

  /** Into the bin of the node's owner. Its space stays taken, and its name is free. */
  recycle(accountId: number, nodeId: string): void {
    const { nodes, access } = this.dependencies
    access.require(accountId, nodeId, 'manage')
    nodes.update(nodeId, { status: 'recycled' })
    // Announced afterwards without harm: parents and grants are unchanged, so the audience is the
    // same.
    access.announce(nodeId, 'removed')
  }

  /** Back to its folder, or to the top level when that folder is out of reach. */
  restore(accountId: number, nodeId: string): void {
    const { nodes, access } = this.dependencies
    const node = this.requireRecycled(accountId, nodeId)
    const [parent] = nodes.ancestors(node)
    // A node keeps its owner when it moves into another person's folder, so the owner may have
    // lost sight of that folder since.
    const parentId = parent && nodes.isPresent(parent) && access.findRight(accountId, parent) ? parent.id : null
    // A recycled node doesn't hold its name, so another may have taken it in the meantime.
    nodes.requireFreeName({ parentId, ownerId: accountId }, node.name)
    nodes.update(nodeId, { status: 'active', parentId })
    access.announce(nodeId)
  }

  delete(accountId: number, nodeId: string): void {
    const { nodes, access, versions } = this.dependencies
    this.requireRecycled(accountId, nodeId)
    // Comes before the loop, while the nodes below still have their old status.
    access.announce(nodeId, 'removed')
    for (const { id } of nodes.subtree(nodeId)) {
      versions.discardAllOf(id)
      nodes.update(id, { status: 'deleted' })
    }
  }

  private put(accountId: number, node: DriveNode, parentId: string | null, name: string): DriveNode {
    const { nodes, access, now } = this.dependencies
    const moves = parentId !== node.parentId
    if (moves) this.requireMove(accountId, node, parentId)
    // The node's own id is left out of the search, so keeping its present name is no conflict.
    nodes.requireFreeName({ parentId, ownerId: node.ownerId }, name, node.id)
    // A move changes which rights are inherited, so it raises the revision, say from 4 to 5; a
    // mere rename leaves it at 4.
    const patch = { parentId, name, updatedAt: now(), aclRevision: node.aclRevision + Number(moves) }
    return access.announcing(node.id, 'updated', () => nodes.update(node.id, patch))
  }

  private requireMove(accountId: number, node: DriveNode, parentId: string | null): void {
    const { nodes, access } = this.dependencies
    // The top level belongs to the node's owner, so nobody else may put it there.
    if (parentId === null && node.ownerId !== accountId) throw refusal('CLOUD_MOVE_ROOT_OWNER')
    const place = access.requirePlace(accountId, parentId)
    // The ancestors of the place begin with the target folder, which catches a move into the node
    // itself as well as into a folder below it.
    if (nodes.ancestors(place).some(({ id }) => id === node.id)) throw refusal('CLOUD_FOLDER_CYCLE')
    // The new folder's owner comes to manage the node, which an editor mustn't be able to arrange.
    if (place.ownerId !== node.ownerId) access.require(accountId, node.id, 'manage')
  }

  private requireRecycled(accountId: number, nodeId: string): DriveNode {
    const node = this.dependencies.nodes.read(nodeId)
    // Others get the same answer as for an unknown id, whatever right they had on the node.
    if (node.ownerId !== accountId || node.status !== 'recycled') throw refusal('CLOUD_NODE_NOT_FOUND')
    return node
  }
}
