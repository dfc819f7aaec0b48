/*
 * Gathers chosen messages of a conversation into one snapshot. `begin` stores a plan of message
 * ids, and each `step` has `snapshots.step` hand one planned message to a callback, which checks
 * it again and appends it to the content. Attached files are stored as artifacts, while a shared
 * card becomes a reference to its delivery.
 */
import type { Member } from '../../collaboration/conversations/conversations.ts'
import { filesIn, type Part, wordsFor } from '../../collaboration/messages/content.ts'
import type { Message } from '../../collaboration/messages/messages.ts'
import type { Messenger } from '../../collaboration/messenger.ts'
import { isoTime } from '../../store/durations.ts'
import { largestPictureBytes, mostItems, pictureTypes } from '../limits.ts'
import { refusal } from '../refusals.ts'
import type { Artifacts } from '../snapshots/artifacts.ts'
import type { Content, SharedPart } from '../snapshots/content.ts'
import type { Snapshot, Snapshots } from '../snapshots/snapshots.ts'
import type { ForwardSources } from './forward-sources.ts'

interface RecordRequest {
  message_ids: string[]
  revision: string
  title: string
  note: string
}

interface PlannedMessage {
  conversationId: string
  id: string
}

interface MergedRecordsDependencies extends Pick<Messenger, 'conversations' | 'attachments'> {
  snapshots: Snapshots
  artifacts: Artifacts
  forwardSources: ForwardSources
}

/** Copies messages into one snapshot, one a step. */
export class MergedRecords {
  constructor(private readonly dependencies: MergedRecordsDependencies) {}

  begin(reader: Member, { message_ids, revision, title, note }: RecordRequest): string {
    const { forwardSources, snapshots } = this.dependencies
    const messages = forwardSources.requireUnchanged(reader, message_ids, revision)
    // Counts files, not messages: three messages of 40 files each make 120, over the limit of 100.
    if (messages.flatMap(({ parts }) => filesIn(parts)).length > mostItems) throw refusal('SHARE_TOO_LARGE')
    const plan = messages.map(({ id }): PlannedMessage => ({ conversationId: reader.conversation.id, id }))
    return snapshots.create(reader.accountId, { kind: 'direct_record', title, note, plan })
  }

  step(ownerId: number, id: string, expectedIndex: number): Snapshot {
    const { snapshots, forwardSources, conversations } = this.dependencies
    const snapshot = snapshots.readOwn<PlannedMessage>(ownerId, id, 'direct_record')
    return snapshots.step(snapshot, expectedIndex, (planned, content) => {
      // Membership and the message are checked when the step runs, not just in `begin`, and before
      // anything is added to `content`.
      const reader = conversations.requireMember(planned.conversationId, ownerId)
      const message = forwardSources.requireForwardable(reader, planned.id)
      const { author, sentAt } = forwardSources.originOf(message)
      const parts = this.copyParts(message, content)
      content.messages.push({ role: 'user', text: message.text, author, created_at: isoTime(sentAt), parts })
    })
  }

  private copyParts({ form, text, parts, deliveryId }: Message, content: Content): SharedPart[] {
    // `push` returns the new length, so with two nested deliveries already there it gives 3 and
    // the part points to index 2. Only the id is kept, so the nested share can still end by
    // itself.
    if (deliveryId) return [{ kind: 'record', index: content.nested.push(deliveryId) - 1, title: text }]
    return form === 'text' ? [{ kind: 'text', text }] : parts.map(part => this.copyPart(part, content))
  }

  private copyPart(part: Part, content: Content): SharedPart {
    const { artifacts, attachments } = this.dependencies
    if (part.kind === 'text') return part
    // A sticker is kept as its words, with no artifact stored.
    if (part.kind === 'sticker') return { kind: 'text', text: wordsFor(part) }
    const file = artifacts.store(attachments.read(part.attachment), part.attachment.sha256)
    content.files.push(file)
    // A picture of exactly 8 MiB is still an image; a larger one, or one of an unlisted type, is
    // shown as a file.
    const isPicture = pictureTypes.includes(file.mime_type) && file.size_bytes <= largestPictureBytes
    return { kind: isPicture ? 'image' : 'file', artifact_id: file.artifact_id }
  }
}
