import type { Unsubscribe } from '../../../lib/pure/emitter.ts'

const holdMs = 1500
const typingUntil = new WeakMap<Element, number>()

const paneOf = (element: Element | null) => element?.closest('.collaboration-chat-pane')

/** Marks the element's chat pane while somebody types in it, and calls `onSettled` once they have paused. */
export function holdAutoScrollWhileTyping(element: Element | null, onSettled: () => void): Unsubscribe {
  const pane = paneOf(element)
  if (!pane) return () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  const release = () => {
    clearTimeout(timer)
    typingUntil.delete(pane)
  }
  const hold = ({ target }: Event) => {
    if (!(target instanceof Element && target.closest('[contenteditable="true"], textarea'))) return
    release()
    typingUntil.set(pane, Date.now() + holdMs)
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

/** Whether new messages should wait: the reader is further up, or is typing. */
export function isChatPaneTyping(following: boolean, element: Element | null): boolean {
  const pane = paneOf(element)
  return !following || (pane ? (typingUntil.get(pane) ?? 0) > Date.now() : false)
}
