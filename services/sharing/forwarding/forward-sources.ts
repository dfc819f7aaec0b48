import type { Accounts } from '../../account/accounts.ts'
import type { Member } from '../../collaboration/conversations/conversations.ts'
import { filesIn } from '../../collaboration/messages/content.ts'
import type { Message, Messages, Origin } from '../../collaboration/messages/messages.ts'
import { isoTime } from '../../store/durations.ts'
import { sha256 } from '../../store/tokens.ts'
import type { Deliveries } from '../deliveries/deliveries.ts'
import { largestFileBytes, largestTotalBytes } from '../limits.ts'
import { refusal, unlessRefused } from '../refusals.ts'

interface ForwardSourcesDependencies {
  accounts: Accounts
  messages: Messages
  deliveries: Deliveries
}

const sizesIn = ({ parts }: Message) => filesIn(parts).map(({ attachment }) => attachment.sizeBytes)

/** Says which messages of a conversation can be handed on. It changes nothing. */
export class ForwardSources {
  constructor(private readonly dependencies: ForwardSourcesDependencies) {}

  /** The client hashes each item's text, so nothing in it may differ between two reads of the same message. */
  sourceJson(reader: Member, ids: string[]) {
    const { forwardable, issues } = this.sort(reader, ids)
    const items = forwardable.map(message => this.itemJson(message))
    const revision = sha256(JSON.stringify([reader.conversation.id, items, issues]))
    return { schema_version: 'vrd.direct-forward-source/v1', revision, items, issues }
  }

  /** The messages, the oldest first, provided that all are as the client has seen them and can be handed on. */
  requireUnchanged(reader: Member, ids: string[], seenRevision: string): Message[] {
    const { revision, issues } = this.sourceJson(reader, ids)
    if (revision !== seenRevision || issues.length > 0) throw refusal('SHARE_SOURCE_CHANGED')
    return this.sort(reader, ids).forwardable
  }

  /** For a later step: the message may have been recalled since, or its share revoked. */
  requireForwardable(reader: Member, id: string): Message {
    const [message] = this.sort(reader, [id]).forwardable
    if (!message) throw refusal('SHARE_SOURCE_CHANGED')
    return message
  }

  originOf({ forwardedFrom, senderId, sentAt }: Message): Origin {
    return forwardedFrom ?? { author: this.dependencies.accounts.read(senderId).nickname, sentAt }
  }

  private sort(reader: Member, ids: string[]) {
    const forwardable: Message[] = []
    const issues: { message_id: string; code: string }[] = []
    for (const id of ids.toSorted()) {
      const message = this.dependencies.messages.find(reader, id)
      const code = message ? this.findIssue(message, forwardable) : 'MESSAGE_NOT_FOUND'
      if (code) issues.push({ message_id: id, code })
      else if (message) forwardable.push(message)
    }
    return { forwardable: forwardable.toSorted((one, other) => one.sequence - other.sequence), issues }
  }

  private findIssue(message: Message, taken: Message[]): string | undefined {
    const { deliveries } = this.dependencies
    const { recalledAt, deliveryId } = message
    if (recalledAt !== null) return 'MESSAGE_RECALLED'
    if (deliveryId) {
      const share = unlessRefused(() => deliveries.requireStanding(deliveries.read(deliveryId)))
      if (!share) return 'SHARE_UNAVAILABLE'
      return share.permissions.includes('forward') ? undefined : 'FORWARD_FORBIDDEN'
    }
    const totalBytes = [...taken, message].flatMap(sizesIn).reduce((sum, size) => sum + size, 0)
    const isTooLarge = sizesIn(message).some(size => size > largestFileBytes) || totalBytes > largestTotalBytes
    return isTooLarge ? 'FILE_TOO_LARGE' : undefined
  }

  /** The body and the name are previews, cut to what the client takes. What is handed on is whole. */
  private itemJson(message: Message) {
    const { id, sequence, form, text } = message
    const { author, sentAt } = this.originOf(message)
    const item = { message_id: id, sequence_no: sequence, author, created_at: isoTime(sentAt) }
    if (form === 'file') {
      return { ...item, message_type: 'file', file_name: text.slice(0, 240), size_bytes: sizesIn(message)[0] }
    }
    return { ...item, message_type: form === 'card' ? 'share_card' : 'text', body: text.trim().slice(0, 4000) }
  }
}
