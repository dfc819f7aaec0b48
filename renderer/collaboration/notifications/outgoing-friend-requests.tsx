/*
 * Lists the friend requests that the user has sent, with the state of each. The bootstrap supplies
 * the first page, and the store refreshes it for as long as the section is visible. Hiding the
 * section stops both the timer and a load that is under way.
 */
import { useEffect } from 'react'
import type { CollaborationBootstrap, FriendRequest } from '../../../common/collaboration/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, InlineError } from '../../ui/index.ts'
import { CollaborationAvatar } from '../parts/collaboration-avatar.tsx'
import { ConversationTime } from '../parts/conversation-time.tsx'
import { OutgoingRequestStore } from './outgoing-request-store.ts'

const friendRequestStatusLabels = new Map([
  ['pending', '等待对方确认'],
  ['accepted', '已接受'],
  ['rejected', '已拒绝'],
  ['cancelled', '已取消'],
  ['expired', '已过期'],
])

export function OutgoingFriendRequests({
  bootstrap,
  visible,
}: {
  bootstrap: CollaborationBootstrap
  visible: boolean
}) {
  const { outgoing_requests: first, outgoing_request_page: page } = bootstrap
  // The page's fields are spread first, so `items` is always a list, even where the bootstrap has
  // no requests.
  const store = useOwnedStore(() => new OutgoingRequestStore({ ...page, items: first ?? [] }))
  const { requests, cursor, loading, error } = useStore(store)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a bootstrap with other requests says that one was sent.
  useEffect(() => {
    if (!visible) return
    // Loads at once instead of waiting for the next refresh, so a request that was just sent soon
    // appears. This also returns the list to its first page if the user had loaded more.
    store.restart()
    // Runs before each restart as well as on leaving, so two refresh timers never run side by
    // side.
    return () => store.stop()
  }, [store, visible, first])

  return (
    <section aria-label="我发出的好友申请">
      <header>
        <div>
          <h2>我发出的好友申请</h2>
          <small>查看申请进度，对方接受后即可私聊</small>
        </div>
        <Button size="sm" disabled={loading} onClick={() => store.restart()}>
          刷新申请
        </Button>
      </header>
      {error && <InlineError>{error}</InlineError>}
      {requests.length === 0 && loading && <p role="status">正在加载申请…</p>}
      {requests.length === 0 && !loading && !error && (
        <p>
          暂无发出的好友申请
          <small>添加好友后，你可以在这里查看进度</small>
        </p>
      )}
      <ul>
        {requests.map(request => (
          <RequestRow key={request.friend_request_id} request={request} />
        ))}
      </ul>
      {cursor && (
        <Button variant="ghost" disabled={loading} onClick={() => store.loadMore()}>
          加载更多发出的申请
        </Button>
      )}
    </section>
  )
}

function RequestRow({ request }: { request: FriendRequest }) {
  // A status that the table doesn't know gets a neutral label, and only 'accepted' is coloured.
  const { peer_display_name: name, peer_avatar_path, created_at, status } = request
  return (
    <li>
      <CollaborationAvatar name={name} avatarPath={peer_avatar_path} />
      <div>
        {name}
        <small>
          已发送好友申请 · <ConversationTime value={created_at} now={Date.now()} />
        </small>
      </div>
      <span className="vrd-badge" data-tone={status === 'accepted' ? 'success' : undefined}>
        {friendRequestStatusLabels.get(status) ?? '状态待确认'}
      </span>
    </li>
  )
}
