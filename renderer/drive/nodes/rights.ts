import { allowsWriting, type DriveNode, type DriveScope } from '../../../common/drive/index.ts'
import { type DrivePath, folderIdOf } from './drive-path.ts'

// These decide what is offered. The service checks every request itself.

export function mayEdit(scope: DriveScope, node: DriveNode): boolean {
  return mayManage(scope, node) || node.effective_permission === 'write'
}

export function mayManage(scope: DriveScope, node: DriveNode): boolean {
  return scope === 'owned' || mayGrant(node)
}

export function mayGrant(node: DriveNode): boolean {
  return node.owner === true || node.effective_permission === 'manage'
}

/** The shared root is no folder, so nothing can be put there. */
export function mayAddTo(scope: DriveScope, path: DrivePath): boolean {
  return scope === 'owned' || allowsWriting(path.at(-1)?.permission)
}

export function mayShareNewFolderIn(scope: DriveScope, path: DrivePath): boolean {
  return scope === 'owned' || path.at(-1)?.permission === 'manage'
}

export function mayMoveTo(scope: DriveScope, path: DrivePath, nodes: readonly DriveNode[]): boolean {
  if (path.length > 0) return allowsWriting(path.at(-1)?.permission)
  return scope === 'owned' && nodes.every(node => node.owner !== false)
}

/** Whether the move would be allowed, would change something, and wouldn't put a folder into itself. */
export function isMovePossible(scope: DriveScope, path: DrivePath, nodes: readonly DriveNode[]): boolean {
  const changesPlace = nodes.some(node => node.parent_id !== folderIdOf(path))
  const leadsThroughItself = path.some(entry => nodes.some(({ id }) => id === entry.id))
  return mayMoveTo(scope, path, nodes) && changesPlace && !leadsThroughItself
}
