/*
 * Draws the inbox pane: search field, menu for new conversations, rows, contacts and the trigger
 * for the next page. Each render builds the entries anew from the props, and a row is drawn again
 * only if its data differs. A click reports kind and id through `onSelect`; a context menu stores
 * the entry in `menu`, from which `EntryMenu` calls `onPin` or `onUnread`. Only the open menu and
 * the switch for all contacts are state of this component; search, selection and paging belong to
 * the parent.
 */
import { Bell, BellOff } from 'lucide-react'
import { type MouseEvent, memo, useRef, useState } from 'react'
import type { CollaborationFriend } from '../../../common/collaboration/index.ts'
import {
  menuPointOf,
  PagedListSentinel,
  type Point,
  PointMenu,
  PointMenuItem,
  useMinuteClock,
  useStableCallback,
} from '../../base/index.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Icon,
  IconButton,
  type IconSource,
  InlineError,
  openMenuByKey,
  SearchInput,
} from '../../ui/index.ts'
import { CollaborationAvatar } from '../parts/collaboration-avatar.tsx'
import { ConversationTime } from '../parts/conversation-time.tsx'
import { formatUnreadBadge } from '../sync/unread-total.ts'
import { type InboxEntry, type InboxSources, inboxEntries } from './inbox-entries.ts'
import { useReadingPlace } from './use-reading-place.ts'
import './inbox.css'

interface UnifiedInboxProps extends InboxSources {
  /** The key of an entry. */
  selected: string
  hasMore: boolean
  loading: boolean
  error: string
  /** Changes with the cursors and the search. */
  pageKey: string
  onMore: () => Promise<unknown>
  onSearch: (text: string) => void
  /**
   * For a direct conversation the id is the friendship, not the thread, so a contact without a
   * thread can be selected in the same way.
   */
  onSelect: (kind: InboxEntry['kind'], id: string) => void
  onPin: (kind: 'direct' | 'group', pinId: string) => void
  onUnread: (kind: 'direct' | 'group', id: string) => void
  onAddFriend: () => void
  /** Absent where the service has no groups. */
  onCreateGroup?: () => void
}

interface RowMenu {
  /**
   * A snapshot from the moment the menu opened. Later changes to the list don't reach it, so the
   * pin label in an open menu stays as it was.
   */
  entry: InboxEntry
  at: Point
  /**
   * The menu is anchored to this element.
   */
  row: HTMLElement
}

/** Friends, groups and the notifications in one list. It owns no data. */
export function UnifiedInbox(props: UnifiedInboxProps) {
  const { search, direct, friends, error, hasMore, loading } = props
  const list = useRef<HTMLElement>(null)
  const now = useMinuteClock()
  const [menu, setMenu] = useState<RowMenu>()
  const [showsAllContacts, setShowsAllContacts] = useState(false)
  // Rows don't notice a new callback, because their comparison leaves functions out. This one
  // keeps its identity, so a row that wasn't drawn again still has a working handler.
  const onSelect = useStableCallback(props.onSelect)
  // Must be called here, where the rows are rendered: its layout effect runs after each render and
  // corrects the scroll position before the browser paints. It looks only at direct children of
  // the list with the class `vrd-row`, so a wrapper around the rows would switch it off.
  useReadingPlace(list)

  const withConversation = new Set(direct.map(conversation => conversation.friendship_id))
  // While searching, only friends without a listed conversation are offered, since the others
  // already have a row above. The names aren't compared with the text here: `friends` is taken as
  // it comes.
  const isOffered = (friend: CollaborationFriend) => search.trim() !== '' && !withConversation.has(friend.friendship_id)
  // The switch shows all the given friends, including those who already have a conversation.
  const contacts = showsAllContacts ? friends : friends.filter(isOffered)

  return (
    <section className="vrd-pane collaboration-list">
      <header className="vrd-bar">
        <SearchInput
          aria-label="搜索会话和联系人"
          placeholder="搜索好友、群聊或消息"
          value={search}
          onChange={event => props.onSearch(event.target.value)}
        />
        <DropdownMenu>
          <DropdownMenuTrigger render={<IconButton icon="Plus" label="新建会话" />} />
          <DropdownMenuContent aria-label="添加会话" align="end">
            <DropdownMenuItem onClick={() => setShowsAllContacts(true)}>发起私聊</DropdownMenuItem>
            <DropdownMenuItem onClick={props.onAddFriend}>添加好友</DropdownMenuItem>
            {props.onCreateGroup && <DropdownMenuItem onClick={props.onCreateGroup}>创建研究群</DropdownMenuItem>}
          </DropdownMenuContent>
        </DropdownMenu>
      </header>
      <nav ref={list} className="collaboration-list-rows" aria-label="全部会话" tabIndex={-1}>
        {inboxEntries(props).map(entry => (
          <EntryRow
            key={entry.key}
            entry={entry}
            now={now}
            isSelected={entry.key === props.selected}
            isWaiting={entry.kind === 'notifications' && props.notifications.pending}
            onSelect={onSelect}
            onMenu={setMenu}
          />
        ))}
        {contacts.map(friend => (
          <ContactRow
            key={friend.friendship_id}
            friend={friend}
            onChoose={() => {
              // Closes the full contact list first, so that the chosen conversation isn't left
              // above a long list of people.
              setShowsAllContacts(false)
              onSelect('direct', friend.friendship_id)
            }}
          />
        ))}
        {showsAllContacts && (
          <Button variant="ghost" size="sm" onClick={() => setShowsAllContacts(false)}>
            收起联系人
          </Button>
        )}
        {error && <InlineError>{error}</InlineError>}
        {hasMore && (
          <PagedListSentinel
            viewport={list}
            resource={props.pageKey}
            offset={0}
            enabled
            busy={loading}
            load={props.onMore}
          >
            {loading ? '正在加载…' : error && '继续向下滚动重试'}
          </PagedListSentinel>
        )}
      </nav>
      {menu && <EntryMenu {...props} menu={menu} onClose={() => setMenu(undefined)} />}
    </section>
  )
}

interface EntryRowProps extends Pick<UnifiedInboxProps, 'onSelect'> {
  entry: InboxEntry
  now: number
  isSelected: boolean
  /** A friend request waits behind it. */
  isWaiting: boolean
  onMenu: (menu: RowMenu) => void
}

/**
 * Compared by content, since `inboxEntries` makes new objects each time and the usual comparison
 * by identity would never match. `JSON.stringify` drops functions, so `onSelect` and `onMenu` have
 * to be stable. `now` is part of the comparison: when the clock moves on, the rows are drawn again
 * and their times stay current.
 */
const EntryRow = memo(
  function EntryRow({ entry, now, isSelected, isWaiting, onSelect, onMenu }: EntryRowProps) {
    const { kind, title, unread } = entry
    function openMenu(event: MouseEvent<HTMLElement>) {
      // Comes before the test of the kind, so the notifications row shows neither this menu nor
      // the browser's own.
      event.preventDefault()
      // Read while the event is handled, because React resets `currentTarget` afterwards.
      const row = event.currentTarget
      if (kind !== 'notifications') onMenu({ entry, row, at: menuPointOf(event, row, 20) })
    }
    return (
      <button
        type="button"
        className="vrd-row"
        data-lines="2"
        data-unread={unread > 0 || undefined}
        aria-current={isSelected}
        onClick={() => onSelect(kind, entry.id)}
        onContextMenu={openMenu}
        onKeyDown={openMenuByKey}
      >
        {kind === 'notifications' ? (
          <span className="collaboration-bell">
            <Icon name={Bell} />
          </span>
        ) : (
          <CollaborationAvatar name={title} avatarPath={entry.avatar} shape={kind === 'group' ? 'group' : 'person'} />
        )}
        <span className="vrd-row-text">
          <span>{title}</span>
          <small>{entry.preview}</small>
        </span>
        <span className="vrd-row-value">
          {entry.time && <ConversationTime value={entry.time} now={now} />}
          <Marks entry={entry} isWaiting={isWaiting} />
        </span>
      </button>
    )
  },
  (before, after) => JSON.stringify(before) === JSON.stringify(after),
)

/**
 * The dot for a waiting friend request is separate from the count, because the notifications entry
 * always has 0 unread. A muted conversation still shows its count, only marked as muted for the
 * styles.
 */
function Marks({ entry: { kind, muted, pinned, unread }, isWaiting }: Pick<EntryRowProps, 'entry' | 'isWaiting'>) {
  const mark = (label: string, icon: IconSource) => (
    <span role="img" aria-label={label}>
      <Icon name={icon} size={12} />
    </span>
  )
  return (
    <span className="collaboration-list-marks">
      {kind === 'group' && mark('群聊', 'Users')}
      {muted && mark('消息免打扰', BellOff)}
      {pinned && mark('已置顶', 'Pin')}
      {unread > 0 && (
        <span role="img" className="vrd-count" data-muted={muted || undefined} aria-label={`${unread} 条未读消息`}>
          {formatUnreadBadge(unread)}
        </span>
      )}
      {isWaiting && (
        <span role="img" className="vrd-count" aria-label="有待处理好友申请">
          •
        </span>
      )}
    </span>
  )
}

function ContactRow({ friend, onChoose }: { friend: CollaborationFriend; onChoose: () => void }) {
  // The user's own name for the friend goes first; an empty one falls back to the display name.
  const name = friend.remark || friend.display_name
  return (
    <button type="button" className="vrd-row" data-lines="2" onClick={onChoose}>
      <CollaborationAvatar name={name} avatarPath={friend.avatar_path} />
      <span className="vrd-row-text">
        <span>{name}</span>
        <small>联系人 · 发起私聊</small>
      </span>
    </button>
  )
}

function EntryMenu({ menu, onPin, onUnread, onClose }: UnifiedInboxProps & { menu: RowMenu; onClose: () => void }) {
  // Pinning and marking take different ids. For a direct conversation `pinId` is the thread and
  // `id` the friendship; for a group both are the group.
  const { kind, id, pinId, pinned } = menu.entry
  // Also narrows the type, as `onPin` and `onUnread` accept only direct conversations and groups.
  if (kind === 'notifications') return null
  return (
    <PointMenu label="会话操作" at={menu.at} anchor={menu.row} onClose={onClose}>
      <PointMenuItem onClick={() => onPin(kind, pinId)}>{pinned ? '取消置顶' : '置顶会话'}</PointMenuItem>
      <PointMenuItem onClick={() => onUnread(kind, id)}>标为未读</PointMenuItem>
      <PointMenuItem onClick={onClose}>关闭</PointMenuItem>
    </PointMenu>
  )
}
