import type { DriveNode, DriveScope } from '../../../common/drive/index.ts'

export interface DrivePathEntry {
  id: string
  name: string
  /** The user's right when they entered the folder. */
  permission?: DriveNode['effective_permission']
}

/** The folders from a scope's root downwards. The root itself has no entry. */
export type DrivePath = readonly DrivePathEntry[]

export const scopeNames: Record<DriveScope, string> = { owned: '我的文件', shared: '共享文件' }
export const rootNames: Record<DriveScope, string> = { owned: '全部文件', shared: '共享根目录' }
export const scopes = (['owned', 'shared'] as const).map(value => ({ value, label: scopeNames[value] }))

export function pathInto(path: DrivePath, { id, name, effective_permission }: DriveNode): DrivePath {
  return [...path, { id, name, permission: effective_permission }]
}

/** Null at the root. */
export function folderIdOf(path: DrivePath): string | null {
  return path.at(-1)?.id ?? null
}

/** How the agent is told of a node. `path` may already end with it. */
export function referencePath(scope: DriveScope, path: DrivePath, node: DriveNode): string {
  const steps = folderIdOf(path) === node.id ? path : [...path, node]
  return [scopeNames[scope], ...steps.map(({ name }) => name)].join('/')
}

export function foldersFirst(nodes: readonly DriveNode[]): DriveNode[] {
  return nodes.toSorted((one, other) => Number(other.kind === 'folder') - Number(one.kind === 'folder'))
}
