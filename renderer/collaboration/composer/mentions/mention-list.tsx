/*
 * Shows the members found for a mention as a list box, with lines for loading, failure and no
 * match. The focus stays in the editor throughout, so the active option is marked from the store's
 * index and not by focus. The pointer moves that same index, and a click hands the member to
 * onChoose.
 */
import { groupMemberAvatarPath } from '../../../../common/collaboration/index.ts'
import { useStore } from '../../../base/index.ts'
import { Button } from '../../../ui/index.ts'
import { CollaborationAvatar } from '../../parts/collaboration-avatar.tsx'
import type { MentionMember, MentionStore } from './mention-store.ts'

interface MentionListProps {
  store: MentionStore
  groupId: string
  onChoose: (member: MentionMember) => void
}

/**
 * Defined once, outside the component, so React calls it when an option becomes active and not on
 * each render. A new function each time would pull the list back while someone scrolls it. React
 * passes null when the option stops being active.
 */
const scrollIntoView = (option: HTMLElement | null) => option?.scrollIntoView({ block: 'nearest' })

export function MentionList({ store, groupId, onChoose }: MentionListProps) {
  // Members and status are shown independently: while a further page loads, or after it fails,
  // those already found stay listed. Retrying starts the search over from its first page.
  const { query, members, activeIndex, cursor, status } = useStore(store)
  // The query is an object, so a bare "@" with empty text still opens the list.
  if (!query) return null
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the focus in the editor
    <div className="collaboration-mentions" onMouseDown={event => event.preventDefault()}>
      <div role="listbox" aria-label="选择提及成员">
        {members.map((member, index) => (
          <button
            key={member.principal_id}
            ref={index === activeIndex ? scrollIntoView : undefined}
            type="button"
            role="option"
            className="vrd-menu-item"
            tabIndex={-1}
            title={member.display_name}
            aria-selected={index === activeIndex}
            onMouseMove={() => store.activate(index)}
            onClick={() => onChoose(member)}
          >
            <CollaborationAvatar
              name={member.display_name}
              avatarPath={member.avatar_path || groupMemberAvatarPath(member.principal_id, groupId)}
              size={24}
            />
            <span>{member.display_name}</span>
          </button>
        ))}
      </div>
      {status === 'loading' && <p role="status">加载成员…</p>}
      {status === 'failed' && (
        <p role="alert">
          成员加载失败，请重试
          <Button size="sm" onClick={() => store.search()}>
            重试
          </Button>
        </p>
      )}
      {status === 'loaded' && members.length === 0 && <p role="status">没有匹配的成员</p>}
      {cursor && (
        <Button variant="ghost" size="sm" disabled={status === 'loading'} onClick={() => void store.loadMore()}>
          加载更多成员
        </Button>
      )}
    </div>
  )
}
