import type { ConversationRef } from '../../../common/account/index.ts'
import type { CollaborationMessage } from '../../../common/collaboration/index.ts'
import type { SendUnit } from '../composer/sending/send-unit.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { sendComposedMessage } from '../service/send-composed-message.ts'

interface SendOptions {
  key: string
  /** Stores the unit with its upload receipts. */
  save: () => Promise<void>
  signal: AbortSignal
  allowForward?: boolean
}

/** The conversation is named by the caller, never looked up: a unit must not follow the user to another one. */
export function sendUnit(
  conversation: ConversationRef,
  unit: SendUnit,
  { key, save, signal, allowForward }: SendOptions,
): Promise<CollaborationMessage> {
  if (unit.kind === 'composition') return sendComposedMessage(conversation, unit, key, save, signal)
  const { kind, id } = conversation
  const options = { key, revision: unit.accountRevision, replyTo: unit.replyTo, signal }
  if (unit.kind === 'text') {
    const { body, mentionedPrincipalIds } = unit
    return kind === 'direct'
      ? CollaborationApi.sendDirectMessage(id, body, options)
      : CollaborationApi.sendResearchGroupMessage(id, body, { ...options, mentionedPrincipalIds })
  }
  return kind === 'direct'
    ? CollaborationApi.uploadDirectFile(id, unit.file, { ...options, allowForward })
    : CollaborationApi.uploadResearchGroupFile(id, unit.file, options)
}
