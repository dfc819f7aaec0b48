import type { FileChange } from '../runtime/index.ts'
import type { DisplayItem, FileChangeSet } from './display-item.ts'

export interface FileChangeOperation {
  item: DisplayItem
  change: FileChange
  /** The item's position among the given items, from 1. */
  index: number
}

/** All that a turn did to one file, oldest first. */
export interface FileChangeGroup {
  path: string
  operations: [FileChangeOperation, ...FileChangeOperation[]]
}

export const truncatedChangesText = '内容达到显示上限，差异不完整。'

/** Of items with one id, the last counts, in the place of the first. */
export function collectFileChanges(items: readonly DisplayItem[]): FileChangeGroup[] {
  const distinct = [...new Map(items.map(item => [item.id, item])).values()]
  const groups = new Map<string, FileChangeGroup>()
  for (const [position, item] of distinct.entries()) {
    for (const change of item.fileChange?.changes ?? []) {
      const operation = { item, change, index: position + 1 }
      const group = groups.get(change.path)
      if (group) group.operations.push(operation)
      else groups.set(change.path, { path: change.path, operations: [operation] })
    }
  }
  return [...groups.values()]
}

/** What the operations come to. While one of them is in doubt, only the last can be told. */
export function summarizeFileChange({ operations }: FileChangeGroup): FileChange['kind'] {
  const first = operations[0].change.kind
  const last = operations.at(-1)?.change.kind ?? first
  if (last.type === 'delete' || operations.some(({ item }) => item.status !== 'completed')) return last
  if (first.type === 'add') return { type: 'add' }
  return last.type === 'add' ? { type: 'update' } : last
}

export function moveTargetOf({ kind }: Pick<FileChange, 'kind'>): string | undefined {
  return (kind.type === 'update' && kind.move_path) || undefined
}

/** Where the file is after the change. */
export function fileChangePath(change: Pick<FileChange, 'kind' | 'path'>): string | undefined {
  return change.kind.type === 'delete' ? undefined : (moveTargetOf(change) ?? change.path)
}

export function fileChangeLabel(change: Pick<FileChange, 'kind'>): string {
  if (change.kind.type === 'add') return '新增'
  if (change.kind.type === 'delete') return '删除'
  return moveTargetOf(change) ? '重命名' : '修改'
}

const outcomeLabels = new Map([
  ['completed', '已修改'],
  ['failed', '修改失败'],
  ['declined', '已拒绝'],
])

export function hasFileChangeOutcome(status: string): boolean {
  return outcomeLabels.has(status)
}

export function fileChangeStatusLabel(status: string, running = false): string {
  return outcomeLabels.get(status) ?? (running ? '正在修改' : '结果未确认')
}

/** For the clipboard, and for the approval of the change. */
export function fileChangeText({ changes, truncated }: FileChangeSet): string {
  const blocks = changes.map(change => {
    const target = moveTargetOf(change)
    return `${fileChangeLabel(change)} ${change.path}${target ? ` → ${target}` : ''}\n${change.diff}`
  })
  return blocks.join('\n\n') + (truncated ? `\n${truncatedChangesText}` : '')
}
