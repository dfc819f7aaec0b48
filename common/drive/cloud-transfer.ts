export type CloudTaskPhase =
  'scanning' | 'preflight' | 'queued' | 'transferring' | 'paused' | 'completed' | 'partial' | 'cancelled'

export function isRunningPhase(phase: CloudTaskPhase): boolean {
  return phase === 'scanning' || phase === 'preflight' || phase === 'queued' || phase === 'transferring'
}

export const transferTasksPageSize = 30
export const transferItemsPageSize = 50

/** The phases of an entry that count as failed. */
export const failurePhases = ['failed', 'conflict', 'source-changed', 'quota', 'parent-waiting'] as const

export type CloudEntryPhase =
  'queued' | 'hashing' | 'uploading' | 'confirming' | 'completed' | 'skipped' | (typeof failurePhases)[number]

export const cloudTransferControls = [
  'pause',
  'resume',
  'cancel',
  'retry',
  'skip',
  'keep-both',
  'merge',
  'version',
  'reselect',
] as const
export type CloudTransferControl = (typeof cloudTransferControls)[number]

/** One upload task. Skipped entries count in neither `bytes` nor `sent`. */
export interface CloudTransferSummary {
  id: string
  name: string
  destinationName?: string
  phase: CloudTaskPhase
  createdAt: number
  message?: string
  /** It is cancelled, and the service may still hold space for it. */
  cleanupPending?: boolean
  requiredBytes?: number
  availableBytes?: number
  shortfallBytes?: number
  total: number
  files: number
  folders: number
  bytes: number
  done: number
  sent: number
  failed: number
  skipped: number
}

/** One file or folder of a task. */
export interface CloudTransferItem {
  seq: number
  name: string
  path: string
  /** `special`: what the scan refused, such as a link or a pipe. */
  kind: 'file' | 'folder' | 'special'
  size: number
  sent: number
  phase: CloudEntryPhase
  message?: string
  code?: string
  canMerge: boolean
  canVersion: boolean
}

export type CloudTransferRequest =
  | { kind: 'list'; offset?: number }
  | { kind: 'items'; taskId: string; offset?: number; failuresOnly?: boolean }
  | { kind: 'control'; taskId: string; action: CloudTransferControl; seq?: number; all?: boolean }

export interface CloudTransferAnswers {
  list: { tasks: CloudTransferSummary[] }
  items: { total: number; items: CloudTransferItem[] }
  control: Record<string, never>
}

export interface StartedTransferTask {
  kind: 'transfer-task'
  taskId: string
}

/** What a folder save that runs to its end, outside any task, answers. */
export interface FolderSaveResult {
  kind: 'folder-save'
  total: number
  completed: number
  failures: { path: string; code: string; message: string }[]
}

/** The user closed the file dialog. */
interface Cancelled {
  cancelled: true
}

export interface SaveLocalAction {
  kind: 'save-local'
  projectId: string
  sourcePath: string
  parentId: string | null
  destinationName?: string
  /** The file becomes a new version of this one, */
  versionNodeId?: string
  /** unless this is no longer its current version. */
  expectedVersionId?: string
}

export type CloudDriveAction =
  | { kind: 'upload'; parentId: string | null }
  | { kind: 'upload-folder'; parentId: string | null }
  | { kind: 'download'; nodeId: string }
  | SaveLocalAction

export interface CloudDriveAnswers {
  upload: StartedTransferTask | Cancelled
  'upload-folder': StartedTransferTask | Cancelled
  download: { saved: true; cache_hit?: boolean } | Cancelled
  'save-local': StartedTransferTask | FolderSaveResult
}

/** The steps by which the bridge hands over the paths of dropped files. */
export type CloudDropRequest =
  | { kind: 'begin'; parentId: string | null }
  | { kind: 'append'; id: string; paths: string[] }
  | { kind: 'finish'; id: string }

export interface CloudDropAnswers {
  begin: { id: string }
  append: Record<string, never>
  finish: StartedTransferTask
}
