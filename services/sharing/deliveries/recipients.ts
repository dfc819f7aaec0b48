/*
 * Resolves a recipient id to the conversation that its messages go to, and turns a sent message
 * into a receipt. The id's prefix decides between a group and a friendship. Checking a recipient
 * is kept apart from reaching one, because reaching may open a conversation.
 */
import type { Member } from '../../collaboration/conversations/conversations.ts'
import type { Messenger } from '../../collaboration/messenger.ts'
import { isoTime } from '../../store/durations.ts'

type Records = Pick<Messenger, 'conversations' | 'friendships' | 'messages'>

/**
 * Stored as JSON in the delivery and sent to clients as it is, so renaming a field also affects
 * rows already written.
 */
export interface Receipt {
  message_id: string
  conversation_id: string
  sequence_no: number
  created_at: string
}

/**
 * `group_7` counts as a group; an id without that prefix is looked up as a friendship.
 */
const isGroup = (recipientId: string) => recipientId.startsWith('group_')

/** A recipient is a friendship or a group. Asking changes nothing. */
export function requireRecipient({ conversations, friendships }: Records, senderId: number, recipientId: string): void {
  if (isGroup(recipientId)) conversations.requireMember(recipientId, senderId)
  else friendships.require(recipientId, senderId)
}

/** The sender's place in the recipient's conversation, which is opened if two friends have none. */
export function reach({ conversations, friendships }: Records, senderId: number, recipientId: string): Member {
  // Membership is checked again at the time of sending, since the sender may have left the group
  // after creating the delivery.
  if (isGroup(recipientId)) return conversations.requireMember(recipientId, senderId)
  return conversations.openDirect(friendships.require(recipientId, senderId))
}

export function receiptOf({ messages }: Records, sender: Member, messageId: string): Receipt {
  // Sequence and time are read back from the stored message, so the receipt shows what the
  // conversation holds.
  const { conversation, sequence, sentAt } = messages.read(sender, messageId)
  return { message_id: messageId, conversation_id: conversation.id, sequence_no: sequence, created_at: isoTime(sentAt) }
}
