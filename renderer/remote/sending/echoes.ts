import { type RemoteComposer, type RemoteItem, remoteMessageId } from '../../../common/remote/index.ts'
import { cloudTargetKey, taskSubmissionStatusTexts } from '../client/index.ts'
import type { CloudMessage } from '../drafts/draft-rules.ts'
import { type CloudPendingOperation, isTaskSubmissionPath } from '../operations/pending-operation.ts'
import { pendingOperationTarget } from './operation-forms.ts'

const arrivesWithinMs = 60_000

/** A message as it is shown between being sent and turning up in its session. */
export interface Echo extends CloudMessage {
  operationId: string
  targetKey: string
  sentAt: number
  phase: 'sending' | 'accepted' | 'failed' | 'uncertain'
  // These two only of a task submission.
  taskStatus?: string
  clientMessageId?: string
}

export function echoOf(operation: CloudPendingOperation, message: CloudMessage): Echo {
  return {
    ...message,
    operationId: operation.body.operation_id,
    targetKey: cloudTargetKey(pendingOperationTarget(operation)),
    sentAt: operation.preview?.sentAt ?? Date.now(),
    phase: 'sending',
    ...(isTaskSubmissionPath(operation) && { taskStatus: 'accepted' }),
  }
}

/** One that waits in a paused queue has arrived too. Its echo would keep the session from sending for good. */
export function hasArrived(echo: Echo, items: readonly RemoteItem[], queue?: RemoteComposer): boolean {
  const id = echo.clientMessageId || remoteMessageId(echo.operationId)
  return items.some(({ clientId }) => clientId === id) || Boolean(queue?.items.some(it => it.document.id === id))
}

/** It would be on a page that was read just now, unless more than a page has come since. */
export function isLongAccepted({ phase, sentAt }: Echo): boolean {
  return phase === 'accepted' && Date.now() - sentAt > arrivesWithinMs
}

export function echoStatusText({ phase, taskStatus = '' }: Echo): string | undefined {
  if (phase === 'failed') return '发送未完成，内容已保留'
  if (phase === 'uncertain') return '发送结果待确认，请先核对原会话'
  return taskSubmissionStatusTexts[taskStatus]
}
