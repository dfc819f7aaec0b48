/*
 * Turns direct conversations, groups and notification activity into the one sorted list that the
 * inbox draws. `inboxEntries` gives both conversation types the same shape, adds the notifications
 * row if the search allows it, and sorts the result. The conversation lists are taken as given:
 * the search is compared only with the words for the notifications row. Nothing is kept between
 * calls, so each call returns new objects even for equal data.
 */
import {
  type CollaborationFriend,
  type DirectConversation,
  friendAvatarPath,
  type ResearchGroup,
} from '../../../common/collaboration/index.ts'
import { stripStickerMarkers } from '../history/quotes.ts'
import { firstValidIso } from '../parts/times.ts'
import { compareText, listedTime } from './list-rules.ts'

/** What the notifications page reports for its row in the list. */
export interface NotificationActivity {
  time: string
  preview: string
  /** A friend request waits. */
  pending: boolean
}

export interface InboxEntry {
  /**
   * Unique over all kinds through its prefix. It serves as the React key, the last sort criterion
   * and the value that marks the selected row.
   */
  key: string
  kind: 'direct' | 'group' | 'notifications'
  /** What selects it: a friendship, a group, or `inbox`. */
  id: string
  /** What pins it: a thread or a group. */
  pinId: string
  title: string
  preview: string
  time: string
  unread: number
  muted: boolean
  pinned: boolean
  avatar?: string | null
}

export interface InboxSources {
  direct: DirectConversation[]
  groups: ResearchGroup[]
  friends: CollaborationFriend[]
  notifications: NotificationActivity
  /** The friendships and groups that the user has marked unread. */
  markedUnread: string[]
  search: string
}

const notificationWords = ['消息', '通知', '系统提醒', '好友申请']

export function inboxEntries({
  direct,
  groups,
  friends,
  notifications,
  markedUnread,
  search,
}: InboxSources): InboxEntry[] {
  // By friendship, as a second source for a picture when the conversation itself brings none.
  const avatars = new Map(friends.map(friend => [friend.friendship_id, friend.avatar_path]))
  const listed = (id: string, entry: DirectConversation | ResearchGroup) => ({
    id,
    time: listedTime(entry),
    unread: Math.max(entry.unread_count ?? 0, Number(markedUnread.includes(id))),
    muted: entry.muted === true,
    pinned: entry.pinned === true,
  })
  const entries: InboxEntry[] = [
    ...direct.map(entry => ({
      ...listed(entry.friendship_id, entry),
      key: `direct:${entry.thread_id}`,
      kind: 'direct' as const,
      pinId: entry.thread_id,
      title: entry.remark || entry.peer_display_name,
      preview: directPreview(entry),
      avatar:
        entry.peer_avatar_path ||
        avatars.get(entry.friendship_id) ||
        friendAvatarPath(entry.peer_principal_id, entry.friendship_id),
    })),
    ...groups.map(entry => ({
      ...listed(entry.group_id, entry),
      key: `group:${entry.group_id}`,
      kind: 'group' as const,
      pinId: entry.group_id,
      title: entry.remark || entry.name || '未命名研究群',
      preview: groupPreview(entry),
      avatar: entry.avatar_path,
    })),
  ]
  // The search is looked for inside each word, so `申请` finds `好友申请`. An empty search is part of
  // every word and keeps the row.
  if (notificationWords.some(word => word.includes(search.trim().toLowerCase())))
    entries.push(notificationEntry(notifications))
  // Pinned first, then the latest time. The key settles equal times, so that such rows don't swap
  // places between calls.
  return entries.sort(
    (a, b) => Number(b.pinned) - Number(a.pinned) || compareText(b.time, a.time) || compareText(a.key, b.key),
  )
}

function notificationEntry({ time, preview }: NotificationActivity): InboxEntry {
  const texts = { title: '消息', preview: preview || '消息通知和系统提醒', time: firstValidIso(time) }
  return {
    key: 'notifications:inbox',
    kind: 'notifications',
    id: 'inbox',
    pinId: '',
    unread: 0,
    muted: false,
    pinned: false,
    ...texts,
  }
}

function directPreview({ last_message: last }: DirectConversation): string {
  // Tested before the body: `withoutRecalled` empties the body, and the thread would otherwise
  // look as if nobody had written yet.
  if (last?.message_type === 'recalled') return '消息已撤回'
  return last?.message_type === 'file'
    ? `[文件] ${last.file_name ?? ''}`
    : stripStickerMarkers(last?.body) || '开始对话'
}

function groupPreview({ last_message: last }: ResearchGroup): string {
  const wordless: Record<string, string> = { image: '[图片]', file: '[文件]', recalled: '消息已撤回' }
  // Text wins over the type, so a picture with a caption shows the caption.
  return stripStickerMarkers(last?.body) || wordless[last?.message_type ?? ''] || '暂无消息'
}
