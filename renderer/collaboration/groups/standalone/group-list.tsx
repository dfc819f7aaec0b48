/*
 * Draws the list of research groups and the menu that belongs to one of its rows. Groups, paging
 * and pinning come from the group store, unread marks from the preferences, and the selected group
 * from the messenger. A row reports a context menu request upwards, and the list keeps that one
 * request as its own state, so at most one menu is open. Menu actions go back to the stores, and
 * the rows follow from the state those publish.
 */
import { type MouseEvent, useRef, useState } from 'react'
import type { ResearchGroup } from '../../../../common/collaboration/index.ts'
import { useMinuteClock, useStore } from '../../../base/index.ts'
import { useMessages } from '../../../i18n/index.ts'
import { Button, Icon } from '../../../ui/index.ts'
import { useReadingPlace } from '../../inbox/use-reading-place.ts'
import type { MessengerStore } from '../../page/messenger-store.ts'
import { CollaborationAvatar } from '../../parts/collaboration-avatar.tsx'
import { ConversationTime } from '../../parts/conversation-time.tsx'
import { ConversationMenu, type ConversationMenuRequest } from './conversation-menu.tsx'
import { groupPreviewText } from './group-preview-text.ts'
import { UnreadAvatarBadge } from './unread-avatar-badge.tsx'
import '../../inbox/inbox.css'

export function GroupList({ messenger }: { messenger: MessengerStore }) {
  const { translate } = useMessages('collaboration')
  const { groups: store, preferences, feedback } = messenger
  const { groups, cursor, loading, loadingMore, listFailure, pinning } = useStore(store)
  const { value: marks, ready } = useStore(preferences.group)
  const selectedId = useStore(messenger, state => state.groupId)
  // One clock for the whole list, so that the rows all work out their times from the same moment.
  const now = useMinuteClock()
  const list = useRef<HTMLElement>(null)
  useReadingPlace(list)
  // Undefined while no menu is open.
  const [menu, setMenu] = useState<ConversationMenuRequest>()
  // Looked up anew on each draw, because the request holds just an id. The menu therefore shows
  // the group's present pin state, and it disappears when the group leaves the list.
  const menuGroup = groups.find(group => group.group_id === menu?.id)

  // A row's unread number is the larger of the service's count and 1 for a mark set by hand: a
  // count of 0 with a mark gives 1, 5 with a mark stays 5, and a missing count without a mark
  // gives 0. The text for an empty list waits until loading has ended without a failure, so that
  // it doesn't claim there are no groups too early.
  return (
    <nav ref={list} className="collaboration-list-rows" aria-label={translate('group.conversationListLabel')}>
      {groups.map(group => (
        <GroupRow
          key={group.group_id}
          group={group}
          now={now}
          unread={Math.max(group.unread_count ?? 0, Number(marks.unread.includes(group.group_id)))}
          isSelected={group.group_id === selectedId}
          onSelect={() => messenger.selectGroup(group.group_id)}
          onMenu={setMenu}
        />
      ))}
      {groups.length === 0 && !loading && !listFailure && <p>{translate('group.empty')}</p>}
      {cursor && (
        <Button variant="ghost" size="sm" disabled={loadingMore} onClick={() => store.loadMoreGroups()}>
          {translate(loadingMore ? 'direct.loadingMore' : 'direct.loadMore')}
        </Button>
      )}
      {menu && menuGroup && (
        <ConversationMenu
          menu={menu}
          pinned={menuGroup.pinned === true}
          disabled={!ready || pinning}
          close={() => setMenu(undefined)}
          onPin={() => feedback.attempt(translate('group.pinFailed'), () => store.toggleGroupPin(menuGroup))}
          onUnread={() => preferences.group.markUnread(menu.id, true)}
        />
      )}
    </nav>
  )
}

interface GroupRowProps {
  group: ResearchGroup
  unread: number
  now: number
  isSelected: boolean
  onSelect: () => void
  onMenu: (menu: ConversationMenuRequest) => void
}

function GroupRow({ group, unread, now, isSelected, onSelect, onMenu }: GroupRowProps) {
  const { translate } = useMessages('collaboration')
  const name = group.name?.trim() || translate('group.unnamed')
  const time = group.last_message?.created_at

  // The menu key and Shift+F10 raise this event too, without a button.
  function openMenu(event: MouseEvent<HTMLElement>): void {
    // Keeps the platform's own context menu from opening as well.
    event.preventDefault()
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    // A right click opens the menu at the pointer. Without that button the menu goes to the row's
    // lower edge, 16 pixels in: a row with left 100 and bottom 240 gives the point 116, 240.
    const point = event.button === 2 ? { x: event.clientX, y: event.clientY } : { x: left + 16, y: bottom }
    // `currentTarget` is the row's button even when the event began on the avatar or the text
    // inside it.
    onMenu({ ...point, id: group.group_id, trigger: event.currentTarget })
  }

  return (
    <button
      type="button"
      className="vrd-row"
      data-lines="2"
      aria-current={isSelected}
      onClick={onSelect}
      onContextMenu={openMenu}
    >
      <UnreadAvatarBadge count={unread}>
        <CollaborationAvatar name={name} avatarPath={group.avatar_path} shape="group" />
      </UnreadAvatarBadge>
      <span className="vrd-row-text">
        <span>{name}</span>
        <small>{groupPreviewText(group, translate)}</small>
      </span>
      <span className="vrd-row-value">
        {time && <ConversationTime value={time} now={now} />}
        {group.pinned && (
          <span role="img" aria-label={translate('direct.pinned')}>
            <Icon name="Pin" size={12} />
          </span>
        )}
      </span>
    </button>
  )
}
