/*
 * Types the one-way messages from the runtime to its client. `Notifications` ties each method name
 * to its params, and `RuntimeNotification` derives a union of method and params from that table,
 * so a switch on `method` also settles the type of `params`.
 */
import type { TurnError } from './errors.ts'
import type { FileChange, RuntimeItem } from './items.ts'
import type { PlanStep, RuntimeThread, RuntimeTurn, TokenUsage } from './records.ts'

export interface OfTurn {
  threadId: string
  turnId: string
}

/**
 * One piece of text for one item; the three ids say which item of which turn it belongs to.
 */
type Delta = OfTurn & { itemId: string; delta: string }

/** What the runtime tells its client without waiting for an answer. */
export interface Notifications {
  'thread/started': { threadId: string; thread: RuntimeThread }
  'thread/closed': { threadId: string }
  'thread/tokenUsage/updated': OfTurn & { tokenUsage: TokenUsage }
  'turn/started': { threadId: string; turn: RuntimeTurn }
  'turn/completed': { threadId: string; turn: RuntimeTurn }
  'turn/plan/updated': OfTurn & { plan: PlanStep[]; explanation: string | null }
  'item/started': OfTurn & { item: RuntimeItem }
  'item/completed': OfTurn & { item: RuntimeItem }
  'item/agentMessage/delta': Delta
  'item/plan/delta': Delta
  'item/commandExecution/outputDelta': Delta
  'item/reasoning/summaryTextDelta': Delta & { summaryIndex: number }
  'item/reasoning/textDelta': Delta & { contentIndex: number }
  'item/fileChange/patchUpdated': OfTurn & { itemId: string; changes: FileChange[] }
  'rawResponseItem/completed': OfTurn & { item: Record<string, unknown> }
  'serverRequest/resolved': { threadId: string; requestId: number | string }
  'skills/changed': Record<string, never>
  error: OfTurn & { error: TurnError; willRetry: boolean }
}

export type NotificationMethod = keyof Notifications

/**
 * `RuntimeNotification<'thread/closed'>` is just that message, while leaving out the argument
 * gives the union of them all.
 */
export type RuntimeNotification<Method extends NotificationMethod = NotificationMethod> = {
  [Each in Method]: { method: Each; params: Notifications[Each] }
}[Method]
