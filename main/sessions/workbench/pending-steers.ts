/*
 * Turns stored message records into list items for the steers of the active turn. `activeTurnId`
 * picks that turn, and records that belong elsewhere, are internal, were interrupted or already
 * show are left out.
 */
import {
  type ConversationState,
  isActiveStatus,
  isRecovering,
  type PendingSteerItem,
  type UserMessageRecord,
} from '../../../common/conversation/index.ts'
import { isInternalControl } from '../../agent/index.ts'

/** The messages sent into the running turn that the conversation doesn't show yet, oldest first. */
export function pendingSteerItems(
  records: Record<string, UserMessageRecord>,
  state: ConversationState,
): PendingSteerItem[] {
  // Null when no turn is active, and then no steer matches.
  const turnId = activeTurnId(state)
  const steers = Object.entries(records).flatMap(([clientId, record]) => {
    const { text, attachments, pendingSteer } = record
    if (!pendingSteer || pendingSteer.turnId !== turnId || isInternalControl(record)) return []
    const { status, images, sentAt } = pendingSteer
    // The record's key is the client id the message was sent under, which is how its copy in the
    // conversation is recognised.
    const isShown = state.items.some(item => item.type === 'userMessage' && item.clientId === clientId)
    if (isShown || status === 'interrupted') return []
    const id = `pending-steer:${clientId}`
    const item = { id, clientId, type: 'userMessage', status: '', text, attachments, images, sentAt } as const
    return { item, status }
  })
  return steers.sort((a, b) => a.item.sentAt - b.item.sentAt)
}

/**
 * During a recovery that resumes execution, the turn being recovered still counts as active,
 * although the status itself doesn't say so.
 */
function activeTurnId({ status, turnId, recovery }: ConversationState): string | null {
  if (isActiveStatus(status)) return turnId
  return isRecovering(recovery) && recovery?.resumeExecution ? recovery.turnId : null
}
