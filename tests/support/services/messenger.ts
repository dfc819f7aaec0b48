import type { Capability } from '../../../services/collaboration/capabilities.ts'
import type { Conversation, Member } from '../../../services/collaboration/conversations/conversations.ts'
import type { Part } from '../../../services/collaboration/messages/content.ts'
import type { NewMessage } from '../../../services/collaboration/messages/messages.ts'
import type { StickerName } from '../../../services/collaboration/stickers/sticker-pack.ts'
import type { UploadedFile } from '../../../services/http/body.ts'
import type { TestServices } from '../services.ts'

export * as sampleFiles from '../../../services/collaboration/samples/sample-files.ts'
export type { Conversation }

interface Person {
  id: number
}

type Piece = string | UploadedFile | { sticker: StickerName }

/** A text, a lone file, or a list of pieces for a composed message. */
export type Said = string | UploadedFile | Piece[]

interface SendOptions {
  replyTo?: string
  mention?: Person[]
  sentAt?: number
}

const fillStepMs = 10_000

/** What the other people do in the messenger, from the services' side: at once, and by the same rules. */
export class TestMessenger {
  constructor(private readonly services: TestServices) {}

  /** Returns the id of the friendship. The two have no conversation yet. */
  befriend(one: Person, other: Person): string {
    return this.records.friendships.begin(one.id, other.id).id
  }

  unfriend(one: Person, other: Person): void {
    const { friendships } = this.records
    friendships.end(friendships.begin(one.id, other.id))
  }

  /** Returns the id of the request. */
  askToBeFriends(sender: Person, recipient: Person): string {
    return this.records.friendRequests.send(sender.id, recipient.id).id
  }

  /** Answers all requests that wait for this person. */
  acceptRequests({ id }: Person): void {
    const { friendRequests } = this.records
    const waiting = friendRequests.of(id, 'incoming').filter(({ status }) => status === 'pending')
    for (const request of waiting) friendRequests.answer(request.id, id, 'accepted')
  }

  /** The conversation of the two, who become friends if they aren't. */
  direct(one: Person, other: Person): Conversation {
    const { conversations, friendships } = this.records
    return conversations.openDirect(friendships.begin(one.id, other.id)).conversation
  }

  group(name: string | null, owner: Person, ...members: Person[]): Conversation {
    const memberIds = members.map(({ id }) => id)
    return this.records.groups.create(owner.id, name, memberIds).conversation
  }

  removeFrom(group: Conversation, owner: Person, person: Person): void {
    this.records.groups.remove(this.member(group, owner), this.member(group, person).id)
  }

  /** Returns the id of the message. */
  send(conversation: Conversation, sender: Person, said: Said, { mention = [], ...options }: SendOptions = {}): string {
    const member = this.member(conversation, sender)
    const mentionedIds = mention.map(({ id }) => id)
    return this.records.messages.send(member, { ...this.contentOf(member, said), ...options, mentionedIds })
  }

  /**
   * Gives a conversation a past that ends now and that everybody has read, without any change in the feed. The
   * members take turns, and the messages are numbered from 1. Returns their ids.
   */
  fill(conversation: Conversation, count: number, saidAt = (number: number): Said => `消息 ${number}`): string[] {
    const { conversations, messages, readMarks } = this.records
    const members = conversations.membersOf(conversation)
    const start = Date.now() - count * fillStepMs
    const past = Array.from({ length: count }, (_, index): [Member, NewMessage] => {
      const sender = members[index % members.length] as Member
      return [sender, { ...this.contentOf(sender, saidAt(index + 1)), sentAt: start + index * fillStepMs }]
    })
    const ids = messages.import(past)
    for (const member of members) readMarks.advance(member, conversations.details(conversation).latestSequence)
    return ids
  }

  recall(conversation: Conversation, sender: Person, messageId: string): void {
    this.records.messages.recall(this.member(conversation, sender), messageId)
  }

  pin(conversation: Conversation, person: Person, messageId: string, pinned = true): void {
    const { messages, messagePins } = this.records
    const member = this.member(conversation, person)
    const message = messages.readStanding(member, messageId)
    messagePins.set(member, message, pinned, messagePins.of(message).revision)
  }

  /** Returns the id of the comment. */
  comment(group: Conversation, author: Person, messageId: string, text: string): string {
    const member = this.member(group, author)
    return this.records.comments.post(member, this.records.messages.readStanding(member, messageId), { text })
  }

  /** The text of each message, the oldest first: the name for a file, and null for one that was recalled. */
  texts(conversation: Conversation, reader: Person = this.services.trial): (string | null)[] {
    const all = this.records.messages.after(this.member(conversation, reader), 0, Number.MAX_SAFE_INTEGER)
    return all.map(({ text, recalledAt }) => (recalledAt === null ? text : null))
  }

  unreadCount(conversation: Conversation, reader: Person = this.services.trial): number {
    return this.records.readMarks.of(this.member(conversation, reader)).unread_count
  }

  turnOff(...names: Capability[]): void {
    for (const name of names) this.records.capabilities.set(name, false)
  }

  /** For all else: `services.office.messenger` takes these. */
  member({ id }: Conversation, person: Person): Member {
    return this.records.conversations.requireMember(id, person.id)
  }

  // Asked for each time, since a restart of the services makes them anew.
  private get records() {
    return this.services.office.messenger
  }

  private contentOf(sender: Member, said: Said): NewMessage {
    if (typeof said === 'string') return { text: said }
    if (Array.isArray(said)) return { parts: said.map(piece => this.partOf(sender, piece)) }
    return { file: this.records.attachments.store(sender, said) }
  }

  private partOf(sender: Member, piece: Piece): Part {
    if (typeof piece === 'string') return { kind: 'text', text: piece }
    if ('sticker' in piece) return { kind: 'sticker', sticker: this.records.stickerPack.named(piece.sticker) }
    const kind = piece.type.startsWith('image/') ? 'image' : 'file'
    return { kind, attachment: this.records.attachments.store(sender, piece) }
  }
}
