import { fieldsOf, isRecord } from '../../lib/pure/records.ts'

export interface ConversationRef {
  kind: 'direct' | 'group'
  id: string
}

export interface NoticeFriend {
  friendship_id: string
  principal_id: string
  display_name: string
  origin: 'notification'
  avatar_path?: string | null
}

/** Says that a message arrived, and never what is in it. */
export interface DesktopNotice {
  /** The account revision. */
  revision: number
  conversation: ConversationRef
  messageId: string
  title: string
  /** Added when the notice of a direct conversation is opened. */
  friend?: NoticeFriend
}

export interface ViewingRequest {
  revision?: number
  conversation: ConversationRef | null
}

export function isConversationRef(value: unknown): value is ConversationRef {
  if (!isRecord(value) || typeof value.id !== 'string') return false
  if (value.kind === 'direct') return /^direct_thread_[a-f0-9]{32}$/.test(value.id)
  return value.kind === 'group' && /^group_[a-f0-9]{32}$/.test(value.id)
}

export function isMessageId(value: unknown): value is string {
  return typeof value === 'string' && /^(?:direct_)?message_[a-f0-9]{32}$/.test(value)
}

/** `friend` isn't looked at: whoever opens the notice finds it anew. */
export function isDesktopNotice(value: unknown): value is Omit<DesktopNotice, 'friend'> {
  const { revision, conversation, messageId, title } = fieldsOf(value)
  return (
    typeof revision === 'number' &&
    isConversationRef(conversation) &&
    isMessageId(messageId) &&
    typeof title === 'string'
  )
}

export function conversationKey({ kind, id }: ConversationRef): string {
  return `${kind}:${id}`
}
