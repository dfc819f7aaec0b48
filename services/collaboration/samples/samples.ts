/*
 * Fills a new trial account with people and talk by calling the messenger's own operations, with
 * times set back into the past. Accounts come first, then friendships, then the conversations that
 * need them, and the friend request last. Both kinds of conversation go through play, which sends
 * scripted lines one after another, and read marks are set once the messages exist.
 */
import { type ColleagueDependencies, colleague, ensureColleague } from '../../account/sample-colleague.ts'
import { dayMs, hourMs, minuteMs } from '../../store/durations.ts'
import type { Member } from '../conversations/conversations.ts'
import type { Content, Part } from '../messages/content.ts'
import type { Messenger } from '../messenger.ts'
import { groupStory, type Line, type Speaker } from './group-story.ts'

interface SampleDependencies extends ColleagueDependencies {
  messenger: Messenger
  now(): number
}

/**
 * Account ids by the names that the script uses for its speakers.
 */
type Cast = Record<Speaker, number>

/** Registered, and nobody's friend. */
export const stranger = { phone: '13800000095', nickname: '何帆', avatarId: 'lab-v1-30' }

export const chen = { phone: '13800000094', nickname: '陈思', avatarId: 'lab-v1-14' }
const xu = { phone: '13800000097', nickname: '许嘉', avatarId: 'lab-v1-21' }
const applicant = { phone: '13800000096', nickname: '孟秋', avatarId: 'lab-v1-26' }

const lineGapMs = 2 * minuteMs
/**
 * Counted in sequence numbers from the end of the group, so the recalled message takes up one of
 * the four.
 */
const unreadInGroup = 4

/** Three friends, two conversations, a group and a friend request. All these people have the trial password. */
export function addCollaborationSamples(dependencies: SampleDependencies, accountId: number): void {
  const { messenger, now } = dependencies
  const idOf = (person: typeof colleague) => ensureColleague(dependencies, person).id
  const cast = { me: accountId, zhou: idOf(colleague), chen: idOf(chen), xu: idOf(xu) }
  // Only the account is made; the person gets no friendship and no conversation.
  idOf(stranger)
  for (const friendId of [cast.zhou, cast.chen, cast.xu]) messenger.friendships.begin(accountId, friendId)
  addDirectConversations(messenger, cast, now())
  addGroup(messenger, cast, now())
  messenger.friendRequests.send(idOf(applicant), accountId)
}

function addDirectConversations(messenger: Messenger, cast: Cast, now: number): void {
  const { conversations, friendships, readMarks } = messenger
  // The pair are friends already; begin is called again for the friendship that openDirect takes.
  const withZhou = conversations.openDirect(friendships.begin(cast.me, cast.zhou))
  play(messenger, withZhou, cast, now - dayMs, [
    { by: 'zhou', text: '生长曲线测完了，OD600 的表放在项目文件夹里。' },
    { by: 'me', text: '收到，我先画张图看看。' },
  ])
  // Everything from this friend is read, while the conversation below gets no such call and keeps
  // its messages unread.
  readMarks.advance(withZhou, conversations.details(withZhou.conversation).latestSequence)
  const withChen = conversations.openDirect(friendships.begin(cast.me, cast.chen))
  play(messenger, withChen, cast, now - 3 * hourMs, [
    { by: 'chen', text: '回补用的引物到了，放在你的冰盒里。' },
    { by: 'chen', sticker: 'done' },
  ])
}

function addGroup(messenger: Messenger, cast: Cast, now: number): void {
  const { conversations, groups, messages, readMarks } = messenger
  const owner = groups.create(cast.me, '氧化应激课题组', [cast.zhou, cast.chen, cast.xu])
  const days = groupStory()
  for (const [day, lines] of days.entries()) {
    // The last day starts an hour ago and each earlier one a day before the next, so the first of
    // 26 starts 25 days and an hour ago. At two minutes a line, a last day of more than 30 lines
    // would reach past the present.
    play(messenger, owner, cast, now - hourMs - (days.length - 1 - day) * dayMs, lines)
  }
  // This one is sent now, since even a sample can only be recalled within ten minutes.
  const mistaken = conversations.requireMember(owner.conversation.id, cast.xu)
  messages.recall(mistaken, messages.send(mistaken, { text: '发错群了' }))
  messages.send(mistaken, { text: '显微镜明天上午空着，要拍照的同学跟我说。' })
  // Read after the last send, since the marks below count back from it.
  const { latestSequence } = conversations.details(owner.conversation)
  for (const member of conversations.membersOf(owner.conversation)) {
    readMarks.advance(member, latestSequence - unreadInGroup)
  }
}

/**
 * Sends the lines in order, two minutes apart from start. Whoever speaks must be a member of the
 * conversation, or requireMember refuses.
 */
function play(messenger: Messenger, { conversation }: Member, cast: Cast, start: number, lines: Line[]): void {
  const { conversations, messages, messagePins, comments } = messenger
  const memberOf = (speaker: Speaker) => conversations.requireMember(conversation.id, cast[speaker])
  // Lives for one call, so a quote can't reach back into an earlier day.
  let previousId: string | undefined
  for (const [index, line] of lines.entries()) {
    const sender = memberOf(line.by)
    const sentAt = start + index * lineGapMs
    const replyTo = line.quotesPrevious && previousId
    const mentionedIds = line.mentions && [cast[line.mentions]]
    previousId = messages.send(sender, { ...contentOf(messenger, sender, line), replyTo, mentionedIds, sentAt })
    // Pins and comments take the stored message, not its id, so it is read back first.
    const message = messages.read(sender, previousId)
    if (line.pinned) messagePins.set(sender, message, true, 0)
    for (const [turn, [speaker, text]] of (line.comments ?? []).entries()) {
      // Comments follow their message at one, two and three minutes, and may be later than the
      // next line.
      comments.post(memberOf(speaker), message, { text, createdAt: sentAt + (turn + 1) * minuteMs })
    }
  }
}

/**
 * Picks the form of a message in order: a sticker, then text alone, then one file alone, then text
 * with its files. Files beside a text all become image parts, so a script should put only pictures
 * there.
 */
function contentOf({ attachments, stickerPack }: Messenger, sender: Member, line: Line): Content {
  const { text = '', files = [], sticker } = line
  if (sticker) return { parts: [{ kind: 'sticker', sticker: stickerPack.named(sticker) }] }
  const stored = files.map(file => attachments.store(sender, file))
  if (!stored[0]) return { text }
  if (!text) return { file: stored[0] }
  return { parts: [{ kind: 'text', text }, ...stored.map((attachment): Part => ({ kind: 'image', attachment }))] }
}
