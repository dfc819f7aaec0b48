/*
 * Ties a ConversationToolState to the open conversation and returns what the views need from it.
 * Another principal, chat, views or memory makes a new state, which the effects start and later
 * tell to leave.
 */
import { useEffect, useMemo } from 'react'
import { useStore } from '../../base/index.ts'
import type { OpenConversation } from '../conversation/use-conversation.ts'
import { ConversationToolState } from './conversation-tool-state.ts'
import type { ToolMemory } from './tool-memory.ts'

/** `messageVisible`: the messages are on screen, and neither the files nor a drawer stand in their place. */
export function useConversationToolState(
  { chat, views }: OpenConversation,
  principalId: string,
  memory: ToolMemory,
  active: boolean,
) {
  const toolState = useMemo(() => {
    const { conversation } = chat
    const scopeKey = `${principalId}:${conversation.kind}:${conversation.id}`
    // A function, so the reading position is looked up when it is asked for and not when the state
    // is made.
    const readAnchor = () => views.getReading(conversation)?.anchor
    return new ConversationToolState({ scopeKey, memory, chat, readAnchor })
  }, [chat, views, principalId, memory])
  useEffect(() => toolState.start(), [toolState])
  // Only the cleanup does something: leave runs when active turns false, or when an active state
  // is replaced or unmounted.
  useEffect(() => (active ? () => toolState.leave() : undefined), [toolState, active])

  const { target, view, obscured } = useStore(toolState)
  return { toolState, target, messageVisible: active && view === 'messages' && !obscured }
}
