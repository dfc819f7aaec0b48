/*
 * Defines the requests about sharing and the answer that belongs to each. The `kind` of an action
 * decides which other fields it has and is also the key of its answer in ShareAnswers. The types
 * cover preparing a source, sending a draft, following its job, opening received files and copying
 * a share.
 */
import type { PreviewFile } from '../files/index.ts'
import type { ShareDraft } from './share-draft.ts'
import type { ShareCopyTask, ShareJobSummary, ShareReceipt } from './share-job.ts'
import type { AnswerSelection, ShareSource } from './share-source.ts'

/**
 * `literature` occurs in both groups, so its kind alone doesn't tell which one is meant; whether
 * the id is a string or a number does.
 */
export type LibraryObject =
  | { kind: 'cloud_file' | 'cloud_folder' | 'literature'; id: string }
  | { kind: 'asset' | 'placement' | 'folder' | 'literature'; id: number }

export interface FileShareTarget {
  projectId: string
  path: string
  /** Whether names that begin with a dot are offered. */
  hidden: boolean
}

/**
 * Kinds in one member take the same fields. Checking `kind` narrows a request to the fields that
 * go with it.
 */
export type ShareAction =
  | { kind: 'source'; sessionId: string; answer?: AnswerSelection; cloudComputerId?: string }
  | { kind: 'direct-source'; threadId: string; messageIds: string[] }
  | { kind: 'library-source'; objects: LibraryObject[] }
  | { kind: 'file-source'; target: FileShareTarget; requestId?: string }
  | { kind: 'enqueue' | 'send'; draft: ShareDraft }
  | { kind: 'cancel-preparation' | 'enqueue-resume' | 'resume' | 'cancel' | 'reconcile'; id: string }
  | { kind: 'jobs' | 'copy-jobs' }
  | { kind: 'revoke-delivery'; deliveryId: string }
  | { kind: 'preview-file' | 'download-file'; deliveryId: string; artifactId: string; nestedPath?: string }
  | { kind: 'copy-start'; id: string; deliveryId: string; nestedPath?: string; title: string }
  | { kind: 'copy-resume' | 'copy-cancel' | 'copy-status'; id: string }

/** With the revision of the account that the user was working in. */
export type ShareRequest = ShareAction & { revision: number }

/**
 * Carries the job's state together with the receipt, which reports on each recipient.
 */
export interface ShareResult {
  job: ShareJobSummary
  receipt: ShareReceipt
}

/**
 * Every kind of ShareAction has a key here. Nothing in these types enforces that, so a new kind
 * needs its answer added by hand.
 */
export interface ShareAnswers {
  source: { source: ShareSource }
  'direct-source': { source: ShareSource }
  'library-source': { source: ShareSource }
  'file-source': { source: ShareSource }
  'cancel-preparation': Record<string, never>
  /**
   * Enqueueing answers with the job alone, whereas `send`, `resume` and `reconcile` also bring a
   * receipt.
   */
  enqueue: { job: ShareJobSummary }
  'enqueue-resume': { job: ShareJobSummary }
  jobs: { jobs: ShareJobSummary[] }
  send: ShareResult
  resume: ShareResult
  reconcile: ShareResult
  cancel: { job: ShareJobSummary }
  'revoke-delivery': { revoked: true }
  'preview-file': { file: PreviewFile }
  'download-file': { saved: boolean }
  'copy-jobs': { copies: ShareCopyTask[] }
  'copy-start': { copy: ShareCopyTask }
  'copy-resume': { copy: ShareCopyTask }
  'copy-cancel': { copy: ShareCopyTask }
  'copy-status': { copy: ShareCopyTask }
}
