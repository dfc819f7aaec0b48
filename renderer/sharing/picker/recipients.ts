/*
 * Loads the people and groups that a share can go to, and narrows that list for display.
 * loadShareRecipients reads all pages of each kind through the reader it is given, and recipientOf
 * turns raw items into typed recipients. The answers are treated as unknown data: one bad item or
 * page fails the whole load, so a partial list is never returned. The recent and the matching
 * recipients are then picked from a loaded list without changing it.
 */
import { recipientKey, type ShareJobSummary, type ShareRecipient } from '../../../common/sharing/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'

export interface NamedRecipient extends ShareRecipient {
  name: string
  avatarPath?: string
}

export type ReadRecipientPage = (kind: ShareRecipient['kind'], cursor: string | undefined) => Promise<unknown>

const maxPages = 20
const maxRecent = 20
const collator = new Intl.Collator('zh-CN')

/**
 * Settles ties between equal names or times, so that the order does not depend on how the entries
 * arrived.
 */
function compareKeys(one: ShareRecipient, other: ShareRecipient): number {
  return recipientKey(one) < recipientKey(other) ? -1 : 1
}

/** All friends and groups, sorted by name. */
export async function loadShareRecipients(
  groupsEnabled: boolean,
  readPage: ReadRecipientPage,
  signal: AbortSignal,
): Promise<NamedRecipient[]> {
  // Groups are requested only after the friends have loaded, and a failure in either rejects the
  // whole call.
  const friends = await loadKind('friend', readPage, signal)
  const groups = groupsEnabled ? await loadKind('group', readPage, signal) : []
  return [...friends, ...groups].sort((one, other) => collator.compare(one.name, other.name) || compareKeys(one, other))
}

async function loadKind(kind: ShareRecipient['kind'], readPage: ReadRecipientPage, signal: AbortSignal) {
  // Keyed by id: a recipient who turns up on two pages is kept once, with the data of the later
  // page.
  const found = new Map<string, NamedRecipient>()
  // Holds the cursors received so far. The last one asks for the next page, and the first page is
  // asked for with undefined.
  const cursors: string[] = []
  while (cursors.length < maxPages) {
    signal.throwIfAborted()
    const { items, has_more, next_cursor } = fieldsOf(await readPage(kind, cursors.at(-1)))
    // Checked again because the signal may have been aborted while the page was being read.
    signal.throwIfAborted()
    if (!Array.isArray(items) || typeof has_more !== 'boolean') throw new Error('接收方列表暂不可用。')
    for (const recipient of items.map(item => recipientOf(kind, fieldsOf(item)))) found.set(recipient.id, recipient)
    if (!has_more) return [...found.values()]
    // A missing or repeated cursor would fetch the same pages over and over.
    if (!isFilled(next_cursor) || cursors.includes(next_cursor)) throw new Error('接收方分页异常，请重新打开分享。')
    cursors.push(next_cursor)
  }
  // Reached when the 20th page still announces more, since that page adds the 20th cursor and ends
  // the loop.
  throw new Error('接收方数量超过当前加载范围。')
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== ''

function recipientOf(kind: ShareRecipient['kind'], item: Record<string, unknown>): NamedRecipient {
  const { friendship_id, display_name, avatar_path, group_id, name } = item
  if (kind === 'friend' && isFilled(friendship_id) && typeof display_name === 'string') {
    return { kind, id: friendship_id, name: display_name, ...(isFilled(avatar_path) && { avatarPath: avatar_path }) }
  }
  // A group may have no name and then gets a general label, whereas a friend without a text name
  // is refused.
  if (kind === 'group' && isFilled(group_id) && (typeof name === 'string' || name === null)) {
    return { kind, id: group_id, name: name || '研究群' }
  }
  throw new Error('接收方列表包含无效条目，请重试。')
}

/** Those whom a share has reached, the latest first. */
export function recentShareRecipients(
  recipients: readonly NamedRecipient[],
  jobs: readonly ShareJobSummary[],
): NamedRecipient[] {
  const reachedAt = new Map<string, number>()
  for (const { targets, createdAt } of jobs) {
    // A target counts only if it is confirmed and has at least one message.
    for (const target of targets.filter(({ status, messageIds }) => status === 'confirmed' && messageIds.length > 0)) {
      const key = recipientKey(target)
      // Several jobs may have reached the same recipient; the latest time is kept, whatever the
      // order of the jobs.
      reachedAt.set(key, Math.max(reachedAt.get(key) ?? 0, Date.parse(target.confirmedAt ?? createdAt)))
    }
  }
  const timeOf = (recipient: ShareRecipient) => reachedAt.get(recipientKey(recipient)) ?? 0
  // Recipients who are no longer in the list drop out. The filter also makes a new array, so the
  // sort leaves the caller's list as it was.
  return recipients
    .filter(recipient => reachedAt.has(recipientKey(recipient)))
    .sort((one, other) => timeOf(other) - timeOf(one) || compareKeys(one, other))
    .slice(0, maxRecent)
}

export function matchingRecipients(recipients: readonly NamedRecipient[], search: string): NamedRecipient[] {
  // A blank search becomes the empty string, which every name includes, so the whole list is
  // returned.
  const wanted = search.trim().toLocaleLowerCase()
  return recipients.filter(({ name }) => name.toLocaleLowerCase().includes(wanted))
}
