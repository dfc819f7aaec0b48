/*
 * Shows the conversation of one group, with its tools, notices, message stream, composer and the
 * dialogs for members and comments. The messages come from `useChatPane`, the members from
 * `useGroupDetail`, and the entry in the list from the messenger's group store. What the pane
 * learns about counters, reading and recalls is written back into that entry, so the list needn't
 * wait for its next poll. An inactive pane is hidden but stays mounted, while its two dialogs are
 * closed or not rendered.
 */
import { useMemo, useState } from 'react'
import {
  type CollaborationBootstrap,
  type CollaborationMessage,
  friendAvatarPath,
  groupMemberAvatarPath,
  type ResearchGroupDetail,
} from '../../../common/collaboration/index.ts'
import { useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Button } from '../../ui/index.ts'
import { CollaborationComposer } from '../composer/collaboration-composer.tsx'
import type { UnitSender } from '../composer/sending/send-unit.ts'
import { ForwardBar, ForwardDialog } from '../conversation/forward-bar.tsx'
import { sendUnit } from '../conversation/send-unit.ts'
import { withoutRecalled } from '../inbox/list-rules.ts'
import type { MessengerStore } from '../page/messenger-store.ts'
import { PaneNotices, useListErrors } from '../page/pane-parts.tsx'
import { useChatPane } from '../page/use-chat-pane.ts'
import { CollaborationSyncNotice } from '../parts/status-notices.tsx'
import type { MessageHost } from '../rows/message-host.ts'
import { isAccessLost, shownFailure } from '../service/failures.ts'
import { MessageStream } from '../stream/message-stream.tsx'
import { ConversationTools } from '../tools/conversation-tools.tsx'
import { MessageCommentsDialog } from './dialogs/message-comments-dialog.tsx'
import { ResearchGroupMembersDialog } from './dialogs/research-group-members-dialog.tsx'
import { useGroupDetail } from './use-group-detail.ts'

interface GroupChatPaneProps {
  messenger: MessengerStore
  model: CollaborationBootstrap
  id: string
  active: boolean
}

/** One research group. Another group needs another `key`, so that nothing written here can reach it. */
export function GroupChatPane({ messenger, model, id, active }: GroupChatPaneProps) {
  const { translate } = useMessages('collaboration')
  const { groups, feedback, preferences } = messenger
  const errors = useListErrors(messenger)
  const mayMarkRead = useStore(preferences.group, () => preferences.group.canMarkRead(id))
  // `takeRefusal` is hoisted, but it uses `chat`, which is declared further down. It may therefore
  // be called only after this render has got past that declaration, not while the hook itself is
  // running.
  const { detail, failure: detailFailure, reload } = useGroupDetail(id, active, messenger.groupDetails, takeRefusal)
  const summary = useLastKnown(useStore(groups, state => state.groups.find(group => group.group_id === id)))
  const [showsMembers, setShowsMembers] = useState(false)
  const [discussed, onDiscuss] = useState<CollaborationMessage>()
  // `personOf` is memoised because `peopleOf` returns a new function at each call. It changes only
  // with the group, the friends or the detail.
  const { chat, frame, files, forwarding, composer, failure, isShown, stream, refreshMetadata, isLocal } = useChatPane(
    { kind: 'group', id },
    {
      messenger,
      model,
      active,
      onDiscuss,
      personOf: useMemo(() => peopleOf(id, model.friends, detail), [id, model.friends, detail]),
      // Copies just these three values and keeps the rest of the entry, such as its name and pin.
      onPage: ({ latest_sequence, last_read_sequence, unread_count }) =>
        groups.changeGroup(id, group => ({ ...group, latest_sequence, last_read_sequence, unread_count })),
      onRecalled: messageId => groups.changeGroup(id, group => withoutRecalled(group, messageId)),
    },
  )

  // A recall takes the discussion with it. A message that isn't loaded any more can still be discussed.
  const isWithdrawn = useStore(
    chat,
    ({ failure }) => isAccessLost(failure) || chat.wasRecalled(discussed?.message_id ?? ''),
  )
  // Setting state while rendering makes React render again at once, before the dialog can be
  // painted for a message that is gone. The condition is false the next time, as `discussed` is
  // then empty, so this can't loop. Leaving the pane ends the discussion too.
  if (discussed && (!active || isWithdrawn)) onDiscuss(undefined)

  // Passes a failed read of the group's detail on to the chat, which decides for itself whether to
  // drop its messages. The rest applies only if access is lost and the list has never shown the
  // group while this pane was mounted: the selection is then given up and the user told why.
  function takeRefusal(error: unknown): void {
    chat.dropIfRefused(error)
    if (summary || !isAccessLost(error)) return
    // A group that was open at the last visit, or that a notice names, and that the user has left since.
    messenger.forget({ kind: 'group', id })
    feedback.showFailure(error, translate('group.messagesFailed'))
  }

  // Sends one unit and puts the result into the stream directly. Success also clears an earlier
  // error. On failure a notice appears only if the pane is still shown and the sending wasn't
  // cancelled; `isShown()` is asked at that moment because the user may have moved on during the
  // wait.
  const sendGroupUnit: UnitSender = async (unit, key, save, signal) => {
    try {
      chat.acceptSent(await sendUnit({ kind: 'group', id }, unit, { key, save, signal }))
      feedback.showError('')
    } catch (error) {
      // The composer keeps the batch, and says so when the user comes back.
      if (isShown() && !signal.aborted) feedback.showFailure(error, translate('group.sendFailed'))
      // Thrown on because the composer has to learn that the unit wasn't sent. Swallowed here, the
      // failure would look like success.
      throw error
    }
  }

  // The list entry goes before the detail. A name of nothing but spaces is empty after trimming
  // and gives the general label; the detail's name isn't tried in that case.
  const name = (summary ?? detail)?.name?.trim() || translate('group.unnamed')
  const messagesError = shownFailure(failure, translate('group.messagesFailed'))
  const detailError = shownFailure(detailFailure, translate('group.messagesFailed'))
  return (
    <section className="vrd-pane collaboration-chat-pane" aria-labelledby="collaboration-group-title" hidden={!active}>
      <ConversationTools
        {...frame}
        name={name}
        title={summary?.remark || name}
        subtitle={
          detail && (
            <Button variant="ghost" size="sm" onClick={() => setShowsMembers(true)}>
              <small>{translate('group.memberCount', { count: detail.member_count ?? 0 })}</small>
            </Button>
          )
        }
        avatarPath={summary?.avatar_path}
        onChanged={refreshMetadata}
        onMembers={() => setShowsMembers(true)}
      >
        <PaneNotices messenger={messenger} errors={[errors.groupList, messagesError, detailError, errors.moreGroups]} />
        <CollaborationSyncNotice local={isLocal && !messagesError} />
        <MessageStream
          {...stream}
          recipient={{ kind: 'group', id }}
          emptyText={translate('group.noMessages')}
          mayMarkRead={mayMarkRead}
          onRead={({ last_read_sequence }) =>
            groups.changeGroup(id, group => ({ ...group, last_read_sequence, unread_count: 0 }))
          }
        />
        <ForwardBar forwarding={forwarding} />
        <CollaborationComposer
          ref={composer}
          allowOrdinaryFiles
          wasRecalled={messageId => chat.wasRecalled(messageId)}
          draftKey={`group-${id}`}
          mentionGroupId={id}
          placeholder={translate('group.messagePlaceholder')}
          onSendUnit={sendGroupUnit}
          onError={feedback.showError}
          onBatchComplete={() => {
            // The list is asked to refresh right away, so that it takes in the new messages
            // without waiting for the regular poll.
            chat.jumpToLatest()
            groups.refresh()
          }}
        />
      </ConversationTools>
      {files.preview}
      <ForwardDialog forwarding={forwarding} />
      {showsMembers && active && detail && (
        <ResearchGroupMembersDialog
          detail={detail}
          isOwner={detail.owner_principal_id === model.principal.id}
          // The change is made even if neither can be read now. The polls bring both.
          onChanged={() => Promise.allSettled([reload(), groups.updateListed()])}
          onLeft={() => messenger.forget({ kind: 'group', id })}
          onClose={() => setShowsMembers(false)}
        />
      )}
      {discussed && (
        <MessageCommentsDialog
          key={discussed.message_id}
          principal={model.principal}
          detail={detail}
          message={discussed}
          onClose={() => {
            // The metadata is read anew on closing because comments may have been added while the
            // dialog was open.
            onDiscuss(undefined)
            refreshMetadata()
          }}
        />
      )}
    </section>
  )
}

/** A search may hide the open group from the list. */
function useLastKnown<Value>(value: Value | undefined): Value | undefined {
  // Holds the last value that was there. If the list entry goes from G to undefined because a
  // search filters it out, the hook keeps returning G, and the title and avatar stay.
  const [known, setKnown] = useState(value)
  // Set during rendering, not in an effect, so no render is painted with an outdated value. The
  // comparison stops it once both are the same object.
  if (value && value !== known) setKnown(value)
  return value ?? known
}

/**
 * Builds the lookup that gives the stream a name and picture for a principal. The name comes from
 * the members alone, so it is undefined before the detail is loaded and for people who aren't
 * members.
 */
function peopleOf(
  groupId: string,
  friends: CollaborationBootstrap['friends'],
  detail?: ResearchGroupDetail,
): MessageHost['personOf'] {
  return principalId => {
    const member = detail?.members.find(({ principal_id }) => principal_id === principalId)
    const friend = friends.find(({ principal_id }) => principal_id === principalId)
    // The picture is chosen in order: the member's own path, then the friend's, then one built
    // from the group. A path built for a friend needs the friendship id, so it exists only for
    // friends.
    const asFriend = friend && (friend.avatar_path || friendAvatarPath(principalId, friend.friendship_id))
    return {
      name: member?.display_name,
      avatarPath: member?.avatar_path || asFriend || groupMemberAvatarPath(principalId, groupId),
    }
  }
}
