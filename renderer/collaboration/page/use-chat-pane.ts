/*
 * Builds what a direct or a group pane needs around one open conversation. useConversation
 * supplies the chat, and the tool state, file previews and forwarding are built on it and gathered
 * into the props for the message stream and the tool frame. Effects tie the pane to the messenger:
 * they report the conversation on screen, answer a click on the open one, and jump to a message
 * that a notice has asked for.
 */
import { useEffect, useMemo, useRef } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import type { CollaborationBootstrap, MessagePage } from '../../../common/collaboration/index.ts'
import { useStableCallback, useStore, useUnchanged } from '../../base/index.ts'
import { ForwardStore, hasSharingFlag } from '../conversation/forward-store.ts'
import { useConversation } from '../conversation/use-conversation.ts'
import { useConversationFilePreview } from '../gallery/use-conversation-file-preview.tsx'
import type { MessageHost } from '../rows/message-host.ts'
import type { ConversationPreferences } from '../service/preferences.ts'
import type { MessageStreamHandle } from '../stream/message-stream.tsx'
import { reportViewedConversation } from '../sync/window-presence.ts'
import { useConversationToolState } from '../tools/use-conversation-tool-state.ts'
import type { MessengerStore } from './messenger-store.ts'

interface ChatPaneOptions extends Pick<MessageHost, 'personOf' | 'onRecalled' | 'onDiscuss'> {
  messenger: MessengerStore
  model: CollaborationBootstrap
  active: boolean
  onPage?: (page: MessagePage) => void
}

/** What the direct and the group pane have in common: the open conversation, its tools, its previews, and its rows' host. */
export function useChatPane({ kind, id }: ConversationRef, options: ChatPaneOptions) {
  const { messenger, model, active, personOf, onDiscuss } = options
  const { principal, conversation_tools: tools } = model
  const { feedback, recalledTexts, revision } = messenger
  // The same ref through which the messenger saves the draft before it switches, so the pane has
  // to attach its composer to it.
  const composer = messenger.composers[kind]
  const open = useConversation({ kind, id }, model, options)
  const { chat } = open
  const { toolState, target, messageVisible } = useConversationToolState(
    open,
    principal.id,
    messenger.toolMemory,
    active,
  )
  const files = useConversationFilePreview({ kind, id, owner: principal.id, active, history: () => chat.history })
  const { failure, loading } = useStore(chat)
  // Evaluated when it is called, so work that ends late learns whether the pane is active at that
  // moment.
  const isShown = useStableCallback(() => active && !chat.ended)
  const onLocate = useStableCallback((messageId: string) => void toolState.locate(messageId))
  const onRecalled = useStableCallback(options.onRecalled)
  const forwarding = useMemo(() => new ForwardStore(chat, feedback), [chat, feedback])
  // Groups may forward in any case, a direct conversation needs the 'direct_forward' flag.
  const mayForward = kind === 'group' || hasSharingFlag(model.sharing_capabilities, 'direct_forward')
  // A pane that is no longer active gives up its selected messages and its forward dialog, so
  // neither is still there when the user returns.
  useEffect(() => {
    if (active) return
    forwarding.endSelection()
    forwarding.closeForwardDialog()
  }, [forwarding, active])

  const host = useUnchanged<MessageHost>({
    principal,
    tools,
    feedback,
    recalledTexts,
    forwarding,
    mayForward,
    personOf,
    onLocate,
    onRecalled,
    onDiscuss,
    onOpenFile: files.open,
    onReply: useStableCallback(reply => composer.current?.setReply(reply)),
    onRestoreText: useStableCallback(text => composer.current?.restoreText(text) ?? false),
  })

  // The id is empty for a friend without a conversation, and then there is nothing to report.
  const isOnScreen = messageVisible && id !== ''
  // On a change from one conversation to another, React runs the cleanup first, so null is
  // reported and then the new one. In the other order, the null would wipe out the new report.
  useEffect(() => {
    if (!isOnScreen) return
    reportViewedConversation(revision, { kind, id })
    return () => reportViewedConversation(revision, null)
  }, [revision, kind, id, isOnScreen])

  // One emitter serves both kinds, so each pane reacts to its own.
  useEffect(
    () => messenger.clicks.on('reopened', reopened => reopened === kind && chat.jumpToLatest()),
    [messenger, kind, chat],
  )

  const isWanted = useStore(messenger, ({ wanted }) => wanted?.conversationId === id)
  useEffect(() => {
    // Taking the message clears it, so that call stands last: while the pane is inactive or still
    // loading, the wish remains, and the effect runs again when either changes.
    const messageId = isWanted && active && !loading && messenger.takeWantedMessage(id)
    if (messageId) onLocate(messageId)
  }, [messenger, id, isWanted, active, loading, onLocate])

  const ref = useRef<MessageStreamHandle>(null)
  const refreshMetadata = () => ref.current?.refreshMetadata()
  const stream = {
    ref,
    open,
    host,
    accountRevision: revision,
    visible: messageVisible,
    locate: target,
  }
  const frame = {
    conversation: { kind, id },
    capabilities: tools,
    active,
    state: toolState,
    // Gives undefined if no composer is mounted.
    onSaveDraft: () => composer.current?.saveDraft(),
    onPreview: files.open,
    onForward: mayForward ? (messageId: string) => forwarding.openForwardDialog([messageId]) : undefined,
    // Passed up to the messenger, which updates the lists and the selected friend together.
    onPreferences: (record: ConversationPreferences) => messenger.takePreferences(kind, record),
  }
  return {
    chat,
    frame,
    files,
    forwarding,
    composer,
    failure,
    /** The messenger's feedback is shown in whichever conversation the user has gone on to. */
    isShown,
    stream,
    refreshMetadata,
    isLocal: open.views.isLocal({ kind, id }),
  }
}
