/*
 * Shows incoming friend requests and system notices as one list, with the sent requests beside it.
 * The store polls while the messenger is active, its two lists are merged into events, and the
 * newest event is reported upwards for the inbox row. An answer or a retry ends in a restart,
 * which raises a count in the store; the effect that depends on this count then replaces the
 * poller.
 */
import { Bell, UserPlus } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import type { CollaborationBootstrap } from '../../../common/collaboration/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Icon, Notice, RetryNotice } from '../../ui/index.ts'
import type { NotificationActivity } from '../inbox/inbox-entries.ts'
import { ConversationTime } from '../parts/conversation-time.tsx'
import { type NotificationEvent, notificationEvents } from './notification-events.ts'
import { NotificationStore } from './notification-store.ts'
import { OutgoingFriendRequests } from './outgoing-friend-requests.tsx'
import './notifications.css'

interface NotificationsPageProps {
  bootstrap: CollaborationBootstrap
  /** The messenger is shown. The page loads even while it isn't `visible`, for its row in the list. */
  active: boolean
  visible: boolean
  /**
   * Called from an effect whenever the newest event or `pending` changes, and also when the
   * function itself does, so it should keep its identity between renders.
   */
  onActivity: (activity: NotificationActivity) => void
  /**
   * Awaited after a request has been answered, before the polling starts afresh.
   */
  onBootstrapChanged: () => Promise<unknown>
}

/** Another user needs another `key`. */
export function CollaborationNotificationsPage(props: NotificationsPageProps) {
  const { bootstrap, active, visible, onActivity, onBootstrapChanged } = props
  // The requests of the bootstrap fill the list until the first poll ends.
  const store = useOwnedStore(() => new NotificationStore(bootstrap.incoming_requests ?? []))
  const { requests, notices, loading, busy, restarts, answerError, ...state } = useStore(store)
  // The texts serve as keys below, so equal ones are merged, and the empty text of an answer that
  // hasn't failed is dropped.
  const errors = [...new Set([answerError, ...state.errors])].filter(Boolean)
  const hasNotices = bootstrap.notifications_enabled === true
  const events = useMemo(() => notificationEvents(notices.items, requests.items), [notices, requests])
  // Without events both are empty texts, which still have to be reported to clear an earlier
  // preview.
  const { time = '', text: preview = '' } = events[0] ?? {}
  // A cursor means that requests remain unread on the service, and one of them may be pending, so
  // it counts as pending too.
  const pending = requests.cursor !== undefined || requests.items.some(({ status }) => status === 'pending')

  // biome-ignore lint/correctness/useExhaustiveDependencies: each restart wants a poller of its own.
  useEffect(() => (active ? store.watch(hasNotices) : undefined), [store, active, hasNotices, restarts])
  useEffect(() => onActivity({ time, preview, pending }), [onActivity, time, preview, pending])

  // The list can be empty although older notices exist, since some types are left out of it. The
  // notice cursor tells this case from having no messages at all.
  return (
    <section className="vrd-pane" aria-label="消息" hidden={!visible}>
      <header className="vrd-bar">
        <h1>消息</h1>
      </header>
      {errors.map(error => (
        <RetryNotice key={error} data-flush="" onRetry={() => store.restart()}>
          {error}
        </RetryNotice>
      ))}
      {!hasNotices && <Notice flush>系统提醒暂未开放</Notice>}
      <div className="collaboration-notifications">
        <div>
          {loading && <p role="status">正在加载消息…</p>}
          {!loading && events.length === 0 && errors.length === 0 && (
            <p>{notices.cursor ? '本页暂无系统消息，可继续加载较早消息' : '暂无消息通知'}</p>
          )}
          <ul>
            {events.map(event => (
              <EventRow
                key={event.id}
                event={event}
                busy={busy}
                onAnswer={action => store.answer(event.id, action, onBootstrapChanged)}
              />
            ))}
          </ul>
          {(requests.cursor || notices.cursor) && (
            <Button variant="ghost" disabled={busy} onClick={() => store.loadMore()}>
              加载更多消息
            </Button>
          )}
        </div>
        <OutgoingFriendRequests bootstrap={bootstrap} visible={visible} />
      </div>
    </section>
  )
}

interface EventRowProps {
  event: NotificationEvent
  busy: boolean
  onAnswer: (action: 'accept' | 'reject') => void
}

/**
 * Only a pending request has buttons. An answered one shows a badge, 'accepted' by its own name
 * and every other status as handled, while a notice shows neither.
 */
function EventRow({ event: { text, time, request }, busy, onAnswer }: EventRowProps) {
  return (
    <li>
      <span className="collaboration-bell">
        <Icon name={request ? UserPlus : Bell} />
      </span>
      <div>
        {text}
        <small>
          <ConversationTime value={time} now={Date.now()} />
        </small>
      </div>
      {request?.status === 'pending' ? (
        <>
          <Button variant="primary" size="sm" disabled={busy} onClick={() => onAnswer('accept')}>
            接受
          </Button>
          <Button size="sm" disabled={busy} onClick={() => onAnswer('reject')}>
            拒绝
          </Button>
        </>
      ) : (
        request && <span className="vrd-badge">{request.status === 'accepted' ? '已接受' : '已处理'}</span>
      )}
    </li>
  )
}
