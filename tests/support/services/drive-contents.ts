import type { BackOffice } from '../../../services/back-office.ts'
import { type DriveNode, keyOf } from '../../../services/drive/tree/nodes.ts'

/** An account's drive as the services have it, by path: a file's MD5, `folder`, or `pending` for an unfinished upload. */
export function driveContents({ drive }: BackOffice, accountId: number): Record<string, string | null> {
  const nodes = drive.nodes.subtree(keyOf({ parentId: null, ownerId: accountId }))
  const byId = new Map(nodes.map(node => [node.id, node]))
  function pathOf({ parentId, name }: DriveNode): string {
    const parent = byId.get(parentId ?? '')
    return parent ? `${pathOf(parent)}/${name}` : name
  }
  const contentOf = ({ kind, status, contentMd5 }: DriveNode) =>
    status === 'pending' ? status : kind === 'folder' ? kind : contentMd5
  return Object.fromEntries(nodes.map(node => [pathOf(node), contentOf(node)]))
}
