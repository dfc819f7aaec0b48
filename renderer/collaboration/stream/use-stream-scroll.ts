import { useEffect, useMemo, useRef, useState, type WheelEvent } from 'react'
import { endAll, onWindowWatchedChange, useStableCallback } from '../../base/index.ts'
import { type ReadCursor, ReadMarker } from '../conversation/read-marker.ts'
import type { OpenConversation } from '../conversation/use-conversation.ts'
import { onPresenceChange } from '../sync/window-presence.ts'
import { isMessageMeasuredVisible } from './virtual-message-list.tsx'

const nearPx = 64
const atBottomPx = 2

interface StreamScrollOptions {
  /** The messages are on screen, and nothing lies over them. */
  visible: boolean
  /** Every message has its row, so the top of the list is the top of what is loaded. */
  isComplete: boolean
  mayMarkRead: boolean
  onRead: (cursor: ReadCursor) => void
}

const distanceToBottom = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement) =>
  Math.max(0, scrollHeight - scrollTop - clientHeight)

/** What scrolling means: following the newest message or not, loading older ones, and having read to the end. */
export function useStreamScroll({ chat, viewport }: OpenConversation, options: StreamScrollOptions) {
  const { visible, isComplete, mayMarkRead } = options
  const [offersJump, setOffersJump] = useState(false)
  /** How far it was scrolled at the last look, and how far it could be. */
  const seen = useRef({ top: 0, end: 0 })
  const onRead = useStableCallback(options.onRead)
  const isSeen = useStableCallback((messageId: string) => {
    const element = viewport.current
    if (!element || !visible || !mayMarkRead) return false
    return distanceToBottom(element) <= atBottomPx && isMessageMeasuredVisible(element, messageId)
  })
  const marker = useMemo(() => new ReadMarker({ chat, isSeen, onRead }), [chat, isSeen, onRead])

  function updateScrollState(): void {
    const element = viewport.current
    if (!element || !visible) return
    seen.current = { top: element.scrollTop, end: element.scrollHeight - element.clientHeight }
    // A list that shows all that it has can't be scrolled to its end, so it is there.
    if (element.scrollHeight <= element.clientHeight) chat.following = true
    const isAway = !chat.following || distanceToBottom(element) > nearPx || Boolean(chat.history?.hasNewer)
    setOffersJump(chat.state.messages.length > 0 && isAway)
    void marker.markLatestRead()
    // After a failure only the user's own wish tries again.
    if (!chat.state.failure) loadOlderAtTop(element)
  }

  function loadOlderAtTop(element: HTMLElement): void {
    if (isComplete && element.clientHeight > 0 && element.scrollTop <= nearPx) void chat.loadOlderMessages()
  }

  const update = useStableCallback(updateScrollState)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may be what the read mark has waited for.
  useEffect(update, [visible, isComplete, mayMarkRead])
  useEffect(() => endAll(onPresenceChange(update), onWindowWatchedChange(update)), [update])

  return {
    offersJump,
    updateScrollState,
    /** Who was led to the newest message reads on from there. No notice tells them of the next one. */
    onLocated() {
      if (viewport.current && distanceToBottom(viewport.current) <= nearPx) chat.reachEnd()
    },
    onScroll() {
      const element = viewport.current
      if (!element || !visible) return
      const moved = element.scrollTop - seen.current.top
      // A view that has grown for a moment was pushed back by the browser, not by the reader.
      const isResized = element.scrollHeight - element.clientHeight !== seen.current.end
      if (moved > 0 && distanceToBottom(element) <= nearPx) chat.reachEnd()
      if (moved < 0 && !isResized && distanceToBottom(element) > atBottomPx) chat.following = false
      updateScrollState()
    },
    /** Heard before the scroll that it causes, which a new message would otherwise undo. */
    onWheel({ deltaY, currentTarget }: WheelEvent<HTMLElement>) {
      if (deltaY >= 0) return
      // At the top nothing moves, and a short list is at its end as well.
      if (currentTarget.scrollTop > 0) chat.following = false
      loadOlderAtTop(currentTarget)
    },
  }
}
