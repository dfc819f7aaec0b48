import type { MessageAttachment, MessageImage } from '../files/index.ts'
import type { AsyncQuestion, FileChange, ItemType } from '../runtime/index.ts'

/** The card of a command, a tool call or a sub-agent's activity. */
export interface ToolDisplay {
  title: string
  state: 'unknown' | 'running' | 'completed' | 'failed' | 'interrupted' | 'waiting'
  /** The text beside the title. */
  status: string
  fields: { label: string; value: string }[]
}

export interface FileChangeSet {
  changes: FileChange[]
  /** Something was cut or dropped. */
  truncated?: boolean
}

export interface Deliverable {
  /** Absolute. */
  path: string
  name: string
}

export interface CollabPayload {
  /** Indented JSON. */
  text: string
  truncated: boolean
  /** `recorded` by the runtime, or a `summary` made of the call's other fields. */
  source: 'recorded' | 'summary' | 'missing'
}

/** A call with which an agent starts, addresses or waits for its sub-agents. */
export interface CollabToolCall {
  tool: string
  input: CollabPayload
  output: CollabPayload
  pending: boolean
  receiverThreadIds: string[]
  /** The threads whose state the call reports. */
  respondingThreadIds: string[]
  /** Milliseconds since the epoch; only on a pending `wait`. */
  waitDeadlineAt?: number
}

export interface SubAgentActivity {
  /** `started`, `interacted`, `interrupted` or `completed`; empty when the runtime gave none. */
  kind: string
  agentThreadId: string
  agentPath: string
}

/** `hitl` is the call of a question tool. A type that we don't know passes through. */
export type DisplayItemType = ItemType | 'hitl' | (string & {})

/** One entry of the timeline. It is replaced, never changed in place: an unchanged item is the same object. */
export interface DisplayItem {
  /** `<turnId>:<itemId>` */
  id: string
  type: DisplayItemType
  /** The message, or the name of the tool. */
  text: string
  /** The runtime's word (`inProgress`, `completed`, `failed`, `declined`, `interrupted`); empty when it gave none. */
  status: string
  /** What unfolds: a command's output, a call's JSON. */
  detail?: string
  toolDisplay?: ToolDisplay

  // User messages
  /** The id under which the desktop sent it. */
  clientId?: string
  /** Milliseconds since the epoch. */
  sentAt?: number
  attachments?: MessageAttachment[]
  /** In a copy for sharing, also the picture of an `imageView` item. */
  images?: MessageImage[]

  // Agent messages
  phase?: 'commentary' | 'final_answer'
  /** The message asks questions, and the agent goes on without waiting for the answers. */
  delivery?: 'async'
  /** Absent when the runtime's list was malformed. */
  questions?: AsyncQuestion[]

  // Other types
  reasoning?: { content: string[]; summary: string[] }
  fileChange?: FileChangeSet
  /** `path` is empty for a capture of the browser; `show` asks for the picture in the timeline itself. */
  imageView?: { path: string; name: string; show: boolean }
  /** Of a completed `report_deliverables` call. */
  deliverables?: Deliverable[]
  /** Of a completed download of a sandbox artifact. */
  files?: { path: string; diff: string }[]
  collabToolCall?: CollabToolCall
  subAgentActivity?: SubAgentActivity
}

/** An id without a colon is a turn of its own. */
export function turnIdOf(itemId: string): string {
  const colon = itemId.indexOf(':')
  return colon < 0 ? itemId : itemId.slice(0, colon)
}
