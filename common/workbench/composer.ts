import type { StagedAttachment } from '../files/index.ts'
import { type AgentEffort, type ExecutionPermission, normalizeAgentEffort } from '../settings/index.ts'

/** What the user is writing. */
export interface DraftContent {
  text: string
  attachments: StagedAttachment[]
}

export interface SessionDraft extends DraftContent {
  /** Which blocks of the timeline the user has unfolded or folded, by the timeline's own keys. */
  expanded: Record<string, boolean>
}

export type MessagePart = { type: 'text'; text: string } | { type: 'attachment'; attachment: StagedAttachment }

export interface MessageDocument {
  /** The `clientUserMessageId` under which it is sent. An edited message gets a new one. */
  id: string
  /** Attachments first. */
  parts: MessagePart[]
}

/** `uncertain`: it may have reached the runtime, so it isn't sent again until a receipt says that it didn't. */
export type QueueItemStatus = 'queued' | 'editing' | 'sending' | 'uncertain' | 'failed'

export interface QueueItem {
  id: string
  document: MessageDocument
  /** Filled in when sending, if the queue had none. */
  model?: string
  effort: AgentEffort
  permissionRevision: number
  status: QueueItemStatus
  /** Set when sending starts. While it is `preparing`, nothing has left yet. `startedAt` is in milliseconds. */
  submission?: { phase: 'preparing' | 'dispatching'; startedAt: number; permission: ExecutionPermission }
  error?: string
}

/** A session's outgoing messages, and the settings with which the next ones go. */
export interface ComposerQueue {
  /** A `composer` request names the one that it saw. */
  revision: number
  permission: ExecutionPermission
  permissionRevision: number
  model?: string
  effort: AgentEffort
  /** In sending order. */
  items: QueueItem[]
  /** Why nothing is sent by itself, in words for the user. */
  paused: string | null
  /** The item that is in the composer now. */
  editingId?: string
  /** The draft, model and effort from before the edit, which return when it ends. */
  backup?: DraftContent
  backupModel?: string
  backupEffort?: AgentEffort
  /** The item removed last. It can be put back until `expires`, in milliseconds since the epoch. */
  removed?: { item: QueueItem; index: number; expires: number }
}

export type ComposerOperation =
  | { type: 'enqueue' }
  | { type: 'sendNow' }
  | { type: 'sendEditedNow' }
  | { type: 'dispatch'; id: string }
  /** To the end when `beforeId` is null. */
  | { type: 'move'; id: string; beforeId: string | null }
  | { type: 'remove'; id: string }
  | { type: 'undo' }
  | { type: 'edit'; id: string }
  | { type: 'saveEdit' }
  | { type: 'cancelEdit' }
  /** The edited item leaves the queue, and its content stays in the draft. */
  | { type: 'detachEdit' }
  | { type: 'restoreDraft' }
  | { type: 'model'; value: string }
  | { type: 'effort'; value: AgentEffort }
  | { type: 'permission'; value: ExecutionPermission; confirmed?: boolean }
  | { type: 'confirmPermission'; id: string }
  | { type: 'pause' }
  | { type: 'resume' }
  /** Asks the runtime whether it took an `uncertain` item. */
  | { type: 'resolveAccepted'; id: string }

export function emptySessionDraft(): SessionDraft {
  return { text: '', attachments: [], expanded: {} }
}

export function newComposerQueue(
  permission: ExecutionPermission = 'workspace',
  effort?: unknown,
  model?: string | null,
): ComposerQueue {
  return {
    revision: 0,
    permission,
    permissionRevision: 0,
    ...(model && { model }),
    effort: normalizeAgentEffort(effort),
    items: [],
    paused: null,
  }
}

export function draftToDocument({ text, attachments }: DraftContent, id: string): MessageDocument {
  const parts: MessagePart[] = attachments.map(attachment => ({ type: 'attachment', attachment }))
  return { id, parts: text ? [...parts, { type: 'text', text }] : parts }
}

export function documentToDraft({ parts }: MessageDocument): DraftContent {
  return {
    text: parts.flatMap(part => (part.type === 'text' ? part.text : [])).join('\n'),
    attachments: parts.flatMap(part => (part.type === 'attachment' ? part.attachment : [])),
  }
}

/** It has left or may have, so nothing but a receipt may change it. */
export function isQueueItemLocked({ status }: Pick<QueueItem, 'status'>): boolean {
  return status === 'sending' || status === 'uncertain'
}

/** For an item that the runtime's receipt says it never took. */
export function markNotSent(item: QueueItem): void {
  item.status = 'failed'
  item.error = '已确认未发送，可重试或返回输入框编辑。'
  if (item.submission) item.submission.phase = 'preparing'
}
