/*
 * Shows the chat with one friend and sends what the composer hands over, opening the thread on
 * demand. Until a thread is known its id is an empty string, and the first unit sent asks the
 * service for one. The thread id then goes into the send, and the sent message goes back to the
 * chat if that chat has the same thread. Recalls, read marks and finished batches are passed on to
 * the inbox store, so that its list follows what happens here.
 */
import { useCallback, useState } from 'react'
import type { CollaborationFriend } from '../../../common/collaboration/index.ts'
import { useStableCallback, useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { CollaborationComposer } from '../composer/collaboration-composer.tsx'
import type { UnitSender } from '../composer/sending/send-unit.ts'
import { ForwardBar, ForwardDialog } from '../conversation/forward-bar.tsx'
import { hasSharingFlag } from '../conversation/forward-store.ts'
import { sendUnit } from '../conversation/send-unit.ts'
import { withoutRecalled } from '../inbox/list-rules.ts'
import type { MessengerStore } from '../page/messenger-store.ts'
import { PaneNotices, useListErrors } from '../page/pane-parts.tsx'
import { useChatPane } from '../page/use-chat-pane.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { shownFailure } from '../service/failures.ts'
import { MessageStream } from '../stream/message-stream.tsx'
import { ConversationTools } from '../tools/conversation-tools.tsx'
import { checkDirectConversationIdentity } from './conversation-identity.ts'
import type { InboxModel } from './direct-inbox-store.ts'

interface DirectChatPaneProps {
  messenger: MessengerStore
  model: InboxModel
  friend: CollaborationFriend
  active: boolean
}

/** The conversation with one friend. Another friend needs another `key`, so that nothing written here can reach them. */
export function DirectChatPane({ messenger, model, friend, active }: DirectChatPaneProps) {
  const { translate } = useMessages('collaboration')
  const { direct, feedback, preferences } = messenger
  const { friendship_id: friendshipId, display_name: name, avatar_path: avatarPath } = friend
  // The messenger's thread counts only while its current friend is this pane's friend. Otherwise
  // the id is empty, so this pane can't take on the thread of somebody else.
  const id = useStore(messenger, state => (state.friend?.friendship_id === friendshipId ? state.threadId : ''))
  const errors = useListErrors(messenger)
  const mayMarkRead = useStore(preferences.direct, () => preferences.direct.canMarkRead(friendshipId))
  const [isOpening, setOpening] = useState(false)
  const { chat, frame, refreshMetadata, files, forwarding, composer, failure, isShown, stream } = useChatPane(
    { kind: 'direct', id },
    {
      messenger,
      model,
      active,
      personOf: useCallback(() => ({ name, avatarPath }), [name, avatarPath]),
      onRecalled(messageId) {
        // The loaded row is changed at once, and the refresh after it fetches what the service now
        // says.
        direct.changeConversation(id, conversation => withoutRecalled(conversation, messageId))
        direct.refresh()
      },
    },
  )
  // A batch keeps the sender that it began with, which may be older than the conversation.
  const latest = useStableCallback(() => chat)

  // Gives the thread id for a unit, opening the thread if there is none. The revision comes from
  // the unit, so the request is tied to the account under which the unit was made, not to
  // whichever is current now.
  async function ensureDirectThread(revision: number): Promise<string> {
    // Read through `latest()`, because the `id` captured by an older sender may still be empty. In
    // a batch of three units, the second and third skip the request once the chat has the thread
    // that the first one opened.
    if (latest().conversation.id) return latest().conversation.id
    // Disables the composer while the request runs.
    setOpening(true)
    try {
      const conversation = await CollaborationApi.openDirectConversation(friendshipId, { revision })
      // The check throws for a conversation that isn't with this friend, and it runs before the
      // inbox is touched or an id is returned. Nothing is then listed or sent.
      direct.addContact(friend, checkDirectConversationIdentity(conversation, friend))
      return conversation.thread_id
    } catch (error) {
      if (isShown()) feedback.showFailure(error, translate('direct.threadFailed'))
      // Only the message is tied to the pane being shown. The error goes on in either case, so
      // that the unit isn't sent without a thread.
      throw error
    } finally {
      setOpening(false)
    }
  }

  const sendComposerUnit: UnitSender = async (unit, key, save, signal) => {
    feedback.showError('')
    // Must come before the send, which needs a real thread id; a failure here ends the unit.
    const threadId = await ensureDirectThread(unit.accountRevision)
    const allowForward = hasSharingFlag(model.sharing_capabilities, 'direct_forward')
    const message = await sendUnit({ kind: 'direct', id: threadId }, unit, { key, save, signal, allowForward })
    // The chat may have no thread yet, or a different one, by the time the send returns. The
    // message is given only to the chat of the thread it was sent to.
    if (latest().conversation.id === threadId) latest().acceptSent(message)
  }

  return (
    <section className="vrd-pane collaboration-chat-pane" aria-labelledby="collaboration-chat-title" hidden={!active}>
      <ConversationTools
        {...frame}
        name={name}
        title={friend.remark || name}
        avatarPath={avatarPath}
        onChanged={() => {
          refreshMetadata()
          direct.refresh()
        }}
        friendship={{
          friendshipId,
          // With no composer mounted this counts as no draft.
          hasDraft: () => composer.current?.hasDraft() ?? false,
          onBeforeRemove: () => composer.current?.pauseAndSave(),
          onRemove: () => messenger.forget({ kind: 'direct', id }),
        }}
      >
        <PaneNotices
          messenger={messenger}
          errors={[errors.list, errors.search, shownFailure(failure, translate('direct.messagesFailed'))]}
        />
        <MessageStream
          key={id}
          {...stream}
          recipient={{ kind: 'friend', id: friendshipId }}
          // Such a friend is found by a search, and during one the list isn't polled.
          onOpenedByShare={() => direct.reloadInbox()}
          emptyText={translate('direct.noMessages')}
          mayMarkRead={mayMarkRead && model.unread_available === true}
          onRead={({ last_read_sequence, unread_count }) =>
            direct.changeConversation(id, conversation => ({ ...conversation, last_read_sequence, unread_count }))
          }
        />
        <ForwardBar
          forwarding={forwarding}
          offersAll
          offersMerged={hasSharingFlag(model.sharing_capabilities, 'direct_merged')}
        />
        <CollaborationComposer
          ref={composer}
          allowOrdinaryFiles
          wasRecalled={messageId => chat.wasRecalled(messageId)}
          draftKey={`direct-friendship-${friendshipId}`}
          legacyDraftKey={id ? `direct-${id}` : undefined}
          disabled={isOpening}
          placeholder={translate('direct.composerPlaceholder')}
          onSendUnit={sendComposerUnit}
          onError={feedback.showError}
          onBatchComplete={() => {
            // The batch may have begun before the thread was opened, so the chat is looked up now,
            // not taken from that older render.
            latest().jumpToLatest()
            direct.refresh()
          }}
        />
      </ConversationTools>
      {files.preview}
      <ForwardDialog forwarding={forwarding} />
    </section>
  )
}
