import type { Unsubscribe } from '../../../lib/pure/emitter.ts'

const holdMs = 1500
const typingPanes = new WeakSet<Element>()

const paneOf = (element: Element | null) => element?.closest('.collaboration-chat-pane')

/** Marks the element's chat pane while somebody types in it, and calls `onSettled` once they have paused. */
export function holdAutoScrollWhileTyping(element: Element | null, onSettled: () => void): Unsubscribe {
  const pane = paneOf(element)
  if (!pane) return () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  const release = () => {
    clearTimeout(timer)
    typingPanes.delete(pane)
  }
  const hold = ({ target }: Event) => {
    if (!(target instanceof Element && target.closest('[contenteditable="true"], textarea'))) return
    release()
    typingPanes.add(pane)
    timer = setTimeout(() => {
      release()
      onSettled()
    }, holdMs)
  }
  pane.addEventListener('input', hold, true)
  return () => {
    pane.removeEventListener('input', hold, true)
    release()
  }
}

/** Whether new messages should wait, because somebody types below them. */
export function isChatPaneTyping(element: Element | null): boolean {
  const pane = paneOf(element)
  return pane ? typingPanes.has(pane) : false
}
