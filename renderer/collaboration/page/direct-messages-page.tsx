/*
 * Joins the conversation list, the open pane and the dialogs around one messenger store. The route
 * decides whether the page is active, and its state carries requests from elsewhere, such as a
 * clicked notice or a wish for support, which effects hand to the store. Selections in the inbox
 * go to the store, and the panes follow its `workspace`, `friend` and `groupId`. Leaving the route
 * stops the watching but keeps the panes and what they hold.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { newId } from '../../../lib/pure/clock.ts'
import {
  ErrorReportNotice,
  type RouteState,
  useLocation,
  useOwnedStore,
  useStore,
  windowNavigation,
} from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Button } from '../../ui/index.ts'
import { DirectChatPane } from '../direct/direct-chat-pane.tsx'
import { GroupChatPane } from '../groups/group-chat-pane.tsx'
import { ConversationPaneResizer } from '../inbox/conversation-pane-resizer.tsx'
import { friendRows } from '../inbox/list-rules.ts'
import { UnifiedInbox } from '../inbox/unified-inbox.tsx'
import { CollaborationNotificationsPage } from '../notifications/collaboration-notifications-page.tsx'
import { useConversationPins } from '../service/pins.ts'
import { nextCursor } from '../service/requests.ts'
import { InboxDialog, type InboxDialogName } from './inbox-dialog.tsx'
import { MessengerStore } from './messenger-store.ts'
import { EmptyPane, useListErrors } from './pane-parts.tsx'

interface DirectMessagesPageProps {
  /** The messenger's route is shown. Otherwise the page is kept, hidden, and asks the service nothing. */
  active: boolean
  revision: number
}

/**
 * Without a state this clears the present one, and navigates only if a support request is there to
 * be cleared. On any other route it does nothing, so a late call can't pull the user back here.
 * Replacing the entry adds no step to the history.
 */
function replaceRouteState(state?: RouteState): void {
  const { router } = windowNavigation
  const { pathname, state: present } = router.state.location
  if (pathname === '/collaboration' && (state || present?.feedbackRequestId))
    router.navigate(pathname, { replace: true, state })
}

/** The messenger: the list of conversations, and beside it the one that is open. It belongs to one account revision. */
export function DirectMessagesPage({ active, revision }: DirectMessagesPageProps) {
  const { translate } = useMessages('collaboration')
  const messenger = useOwnedStore(
    () => new MessengerStore({ revision, translate, clearRouteRequest: replaceRouteState }),
  )
  // False until the model has arrived, so the groups aren't watched before the direct side has
  // reported that they are enabled.
  const hasGroups = useStore(messenger.direct, ({ model }) => model?.groups_enabled === true)
  // `watch` returns the function that ends it, which React calls when the page turns inactive or
  // goes away.
  useEffect(() => (active ? messenger.direct.watch() : undefined), [messenger, active])
  useEffect(() => (active && hasGroups ? messenger.groups.watch() : undefined), [messenger, active, hasGroups])
  useRouteRequests(messenger, active)

  const [dialog, setDialog] = useState<InboxDialogName>()
  // Setting the state during the render closes the dialog before anything is painted, and it
  // doesn't reappear when the user comes back.
  if (dialog && !active) setDialog(undefined)

  return (
    <section className="vrd-pane" aria-label={translate('messengerLabel')} hidden={!active}>
      <SupportNotice messenger={messenger} />
      <div className="vrd-split">
        <Inbox messenger={messenger} active={active} onDialog={setDialog} />
        <ConversationPaneResizer />
        <Panes messenger={messenger} active={active} />
      </div>
      {dialog && <InboxDialog name={dialog} messenger={messenger} onClose={() => setDialog(undefined)} />}
    </section>
  )
}

interface PartProps {
  messenger: MessengerStore
  active: boolean
}

/** A clicked notice, "问题反馈" of the account menu, and a plan's contact. */
function useRouteRequests(messenger: MessengerStore, active: boolean): void {
  const { desktopConversation, desktopNonce, feedbackRequestId, feedbackOperationId } = useLocation().state ?? {}
  // The nonce of the last click that was dealt with. It keeps a return to the page from opening
  // the same notice again, while a new click on the same conversation has another nonce and does
  // open it.
  const handledNonce = useRef<number>(undefined)
  // An effect event, so the effect reads the latest conversation without running again whenever
  // that changes.
  const openNotice = useEffectEvent(() => desktopConversation && messenger.openNotice(desktopConversation))

  useEffect(() => {
    if (!active) return
    messenger.followPlanJump()
    // With no notice both are undefined at first, and nothing is opened.
    if (handledNonce.current === desktopNonce) return
    handledNonce.current = desktopNonce
    void openNotice()
  }, [messenger, active, desktopNonce])

  useEffect(() => {
    if (!active || !feedbackRequestId) return
    // A retry carries the operation id of the failed attempt and is passed on under it; a first
    // attempt uses its request id for both.
    void messenger.openSupport(feedbackOperationId ?? feedbackRequestId)
    // Runs when the request changes, the page turns inactive or it is unmounted, so an attempt
    // that was left behind is given up.
    return () => messenger.support.abandon()
  }, [messenger, active, feedbackRequestId, feedbackOperationId])
}

/**
 * Tells how the support request went. Retry puts a new `feedbackRequestId` into the route with the
 * old operation id: the new id makes the effect above run again, and the old one ties it to the
 * same operation. Dismissing the notice cancels the feedback.
 */
function SupportNotice({ messenger: { support } }: Pick<PartProps, 'messenger'>) {
  const { notice } = useStore(support)
  if (!notice) return null
  const { text, isFailure, retryOperationId: feedbackOperationId } = notice
  return (
    <ErrorReportNotice
      flush
      role={isFailure ? 'alert' : 'status'}
      noticeKey={text}
      onDismiss={() => support.cancelFeedback()}
    >
      {text}
      {feedbackOperationId && (
        <Button size="sm" onClick={() => replaceRouteState({ feedbackRequestId: newId(), feedbackOperationId })}>
          重试
        </Button>
      )}
    </ErrorReportNotice>
  )
}

/**
 * Gathers what the list needs from several stores and sends its actions back to them. Before the
 * model arrives the conversations and friends are empty lists, so the inbox can already be shown.
 */
function Inbox({ messenger, active, onDialog }: PartProps & { onDialog: (name: InboxDialogName) => void }) {
  const { direct, groups, preferences } = messenger
  const { workspace, threadId, groupId, search, activity } = useStore(messenger)
  const { model, starting, searching } = useStore(direct)
  const groupList = useStore(groups)
  const errors = useListErrors(messenger)
  const actionError = useStore(messenger.feedback, state => state.error)
  const markedUnread = [...useStore(preferences.direct).value.unread, ...useStore(preferences.group).value.unread]
  const conversations = model?.conversations ?? []
  const friends = useMemo(() => friendRows(model?.friends ?? [], model?.conversations ?? [], search), [model, search])
  // One cursor for each list that may go on: conversations, friends and groups. Any one of them is
  // enough to offer more.
  const cursors = [nextCursor(model?.conversation_page), nextCursor(model?.friend_page), groupList.cursor]
  // Each kind reports its pins separately, for the ids that are loaded now.
  useConversationPins(
    'direct',
    conversations.map(entry => entry.thread_id),
    active,
    pins => messenger.takePins('direct', pins),
  )
  useConversationPins(
    'group',
    groupList.groups.map(entry => entry.group_id),
    active,
    pins => messenger.takePins('group', pins),
  )

  // Only the first error in the chain is shown. Groups count as loading only where they are
  // enabled, since otherwise their list is never watched. `pageKey` changes with the trimmed
  // search text or with any cursor, so equal keys mean that the same page of results is still at
  // its end.
  return (
    <UnifiedInbox
      search={search}
      friends={friends}
      markedUnread={markedUnread}
      direct={conversations}
      groups={groupList.groups}
      notifications={activity}
      selected={
        { direct: `direct:${threadId}`, groups: `group:${groupId}`, notifications: 'notifications:inbox' }[workspace]
      }
      error={errors.list || errors.search || errors.groupList || errors.moreGroups || actionError}
      hasMore={cursors.some(Boolean)}
      loading={
        starting || searching || (model?.groups_enabled === true && (groupList.loading || groupList.loadingMore))
      }
      pageKey={JSON.stringify([search.trim(), cursors])}
      onMore={() => Promise.all([direct.loadMoreConversations(), groups.loadMoreGroups()])}
      onSearch={text => messenger.setSearch(text)}
      onSelect={(kind, id) => messenger.selectInboxEntry(kind, id)}
      onPin={(kind, id) => messenger.toggleConversationPin(kind, id)}
      onAddFriend={() => onDialog('add-friend')}
      onCreateGroup={model?.groups_enabled ? () => onDialog('create-group') : undefined}
      onUnread={(kind, id) => preferences[kind].markUnread(id, true)}
    />
  )
}

/** A pane that isn't shown is kept, since its composer may still be sending. */
function Panes({ messenger, active }: PartProps) {
  const { translate } = useMessages('collaboration')
  const { workspace, friend, groupId } = useStore(messenger, ({ workspace, friend, groupId }) => ({
    workspace,
    friend,
    groupId,
  }))
  const { model, starting } = useStore(messenger.direct)
  const isDirect = workspace === 'direct'
  const isGroups = workspace === 'groups'
  // No pane can work without the model, so until then a text takes the place of all of them.
  if (!model)
    return <EmptyPane messenger={messenger} text={starting ? translate('direct.loading') : '选择会话开始交流'} />
  const shared = { messenger, model }
  // Each pane is keyed by what it shows, so another friend or group gets a fresh one and no draft
  // or scroll position crosses over. Switching the workspace only makes a pane inactive. The
  // notifications page is mounted in every workspace and gets the page's own `active`, because its
  // polling also feeds the notifications row of the inbox.
  return (
    <>
      {friend && <DirectChatPane key={friend.friendship_id} {...shared} friend={friend} active={active && isDirect} />}
      {groupId && model.groups_enabled && (
        <GroupChatPane key={groupId} {...shared} id={groupId} active={active && isGroups} />
      )}
      <CollaborationNotificationsPage
        key={model.principal.id}
        bootstrap={model}
        active={active}
        visible={active && workspace === 'notifications'}
        onActivity={messenger.setActivity}
        onBootstrapChanged={() => messenger.direct.reloadInbox()}
      />
      {isDirect && !friend && <EmptyPane messenger={messenger} text="选择会话开始交流" />}
      {isGroups && !groupId && <EmptyPane messenger={messenger} text={translate('group.choose')} />}
    </>
  )
}
