import { join } from 'node:path'
import type { CloudEntryPhase, CloudTransferItem, CloudTransferSummary } from '../../../../common/drive/index.ts'

export interface TaskRoot {
  /** Absolute, with its parent folder resolved. */
  path: string
  /** In the drive. */
  name: string
}

/** An upload that is to be a new version of a file. */
export interface Succession {
  versionNodeId?: string
  expectedVersionId?: string
}

export interface NewTask extends Succession {
  name: string
  roots: TaskRoot[]
  /** Null for the top level of the user's own drive. */
  parentId: string | null
}

export type TaskTotals = Pick<
  CloudTransferSummary,
  'total' | 'files' | 'folders' | 'bytes' | 'done' | 'sent' | 'failed' | 'skipped'
>

export interface CloudTransferTask extends NewTask, Omit<CloudTransferSummary, keyof TaskTotals> {
  /** The account key. */
  owner: string
  /** Its list of entries is complete. */
  scanned: boolean
  /** The local paths that the user took out before it was: the scan that follows starts over. */
  takenOut?: string[]
  resumeCount?: number
}

export interface CloudTransferEntry extends Succession, Omit<CloudTransferItem, 'path' | 'canMerge' | 'canVersion'> {
  /** An index into the task's roots. */
  root: number
  /** Below the root; empty for the root itself. */
  relative: string
  /** The `seq` of its folder, which is always lower than its own. */
  parent: number | null
  stamp: string
  /** A folder has been listed, or has failed to be. */
  scanned: boolean
  /** A folder whose listing failed: what it holds has no entries. */
  unlisted?: boolean
  /** Names its creation at the service, which answers a repeat with the same upload. */
  operationId: string
  /** The creation may have reached the service. Stored before it is sent. */
  attempted?: boolean
  nodeId?: string
  versionId?: string
  /** The MD5 in base64. */
  digest?: string
  /** Absent for an upload in one request. */
  partSize?: number
  protocol?: number
  /** What has its name in the drive already. */
  existingKind?: string
  existingId?: string
}

/** A member that is `undefined` is removed from the record. */
export type EntryPatch = Partial<CloudTransferEntry>

export const withoutFailure = { message: undefined, code: undefined } satisfies EntryPatch
export const withoutUpload = { nodeId: undefined, versionId: undefined, attempted: undefined } satisfies EntryPatch

/** What a run takes up. All others are done, or wait for the user's decision. */
export const openPhases: CloudEntryPhase[] = ['queued', 'hashing', 'uploading', 'confirming', 'quota', 'parent-waiting']

export function entrySourcePath(roots: TaskRoot[], { root, relative }: Pick<CloudTransferEntry, 'root' | 'relative'>) {
  return join(rootAt(roots, root).path, relative)
}

export const canMerge = ({ phase, kind, existingKind }: CloudTransferEntry) =>
  phase === 'conflict' && kind === 'folder' && existingKind === 'folder'

export const canVersion = ({ phase, kind, existingKind }: CloudTransferEntry) =>
  phase === 'conflict' && kind === 'file' && existingKind === 'file'

export function itemOf(roots: TaskRoot[], entry: CloudTransferEntry): CloudTransferItem {
  const { seq, name, kind, size, sent, phase, message, code } = entry
  const path = join(rootAt(roots, entry.root).name, entry.relative)
  return {
    seq,
    name,
    path,
    kind,
    size,
    sent,
    phase,
    message,
    code,
    canMerge: canMerge(entry),
    canVersion: canVersion(entry),
  }
}

function rootAt(roots: TaskRoot[], index: number): TaskRoot {
  const root = roots[index]
  if (!root) throw new Error('Missing cloud task root')
  return root
}
