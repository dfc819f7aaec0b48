import { useEffect, useMemo, useRef } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import type { CollaborationBootstrap, MessagePage } from '../../../common/collaboration/index.ts'
import { useStableCallback } from '../../base/index.ts'
import { useConversationViewStore } from '../history/current-views.ts'
import { holdAutoScrollWhileTyping, isChatPaneTyping } from '../history/typing-hold.ts'
import { ConversationStore } from './conversation-store.ts'

interface ConversationOptions {
  /** The pane is on screen. */
  active: boolean
  onPage?: (page: MessagePage) => void
}

/** The store of the conversation that a pane shows. Its id is empty for a friend who hasn't been written to yet. */
export function useConversation(
  { kind, id }: ConversationRef,
  bootstrap: CollaborationBootstrap,
  options: ConversationOptions,
) {
  const { active } = options
  const { cache: views, ready } = useConversationViewStore(bootstrap.principal.id, active ? { kind, id } : undefined)
  const viewport = useRef<HTMLDivElement>(null)
  const isPaged = bootstrap.message_pagination === true
  const onPage = useStableCallback((page: MessagePage) => options.onPage?.(page))

  const chat = useMemo(() => {
    const isIdle = () => Boolean(viewport.current?.checkVisibility()) && !isChatPaneTyping(viewport.current)
    return new ConversationStore({ conversation: { kind, id }, views, isPaged, isIdle, onPage })
  }, [kind, id, views, isPaged, onPage])

  useEffect(() => chat.start(), [chat])
  // Not before the cached view is known: a page that came first would cost the reader their place.
  useEffect(() => (active && ready && id ? chat.watch() : undefined), [chat, active, ready, id])
  useEffect(() => holdAutoScrollWhileTyping(viewport.current, () => chat.following && chat.refresh()), [chat])

  return { chat, views, viewport }
}

export type OpenConversation = ReturnType<typeof useConversation>
