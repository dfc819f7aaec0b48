import type { ConversationState, GatewayCancelTarget } from '../../../common/conversation/index.ts'
import type { TurnReceipt } from '../../../common/runtime/index.ts'
import type { ComposerQueue, QueueItem } from '../../../common/workbench/index.ts'
import type { ReconcileRequest } from '../connection/threads/thread-opener.ts'

/** What a recovery uses of an agent connection. */
export interface RecoverableConnection {
  readonly state: Pick<ConversationState, 'threadId' | 'turnId' | 'interactions' | 'recovery'>
  readonly events: { on(name: 'recovery-needed', listener: () => void): () => void }
  /** How many are parked. */
  readonly recoveringModelStreams: number
  readonly recoveryModelRequests: GatewayCancelTarget[]
  recoverModelStreams(signal: AbortSignal): Promise<unknown>
  confirmModelCancellation(requests: GatewayCancelTarget[], signal: AbortSignal): Promise<boolean>
  reconcileTask(request: ReconcileRequest): Promise<{ state: string; reason?: string }>
  messageReceipt(clientUserMessageId: string): Promise<TurnReceipt>
  hasUserMessage(clientUserMessageId: string): Promise<boolean>
  fenceRecovery(): Promise<unknown>
  stop(confirm: boolean): Promise<unknown>
}

/** What it uses of the session that the connection serves. */
export interface RecoverableSession {
  /** The account, its state and the connection are still those for which the recovery was attached. */
  isCurrent(): boolean
  composer(): ComposerQueue
  persist(): Promise<void>
  /** For an item in doubt that turned out to have arrived, and has left the queue. */
  onAccepted(item: QueueItem): void
  /** For one that never arrived. It stays in the queue, marked as not sent. */
  onRejected(item: QueueItem): void
  retry(item: QueueItem): Promise<void>
}
