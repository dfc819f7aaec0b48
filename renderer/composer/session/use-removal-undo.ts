/*
 * Turns the undo shortcut, pressed anywhere in the document, into an undo of the last removal from
 * the queue. The caller has to call `remember` at a removal and `forget` when the user types; the
 * note between them sits in a ref and is checked against the current view at the key press.
 */
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { isUndoKey } from '../../ui/index.ts'
import type { ComposerView } from './composer-rules.ts'

interface UndoContext {
  view: ComposerView
  text: string
  locked: boolean
  input: RefObject<HTMLTextAreaElement | null>
  onUndo: () => void
}

/** The undo shortcut brings back the message that was removed last, as long as nothing was typed since. */
export function useRemovalUndo({ view, text, locked, input, onUndo }: UndoContext) {
  const removal = useRef<{ sessionId: string | null; itemId: string; text: string }>(undefined)

  // Sees the latest props at each key, though the listener is attached just once.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { removed } = view.composer
    const last = removal.current
    // Session, text and removed item must all match the note, so a removal noted in another
    // session can't be undone here.
    const isUndoable = last?.sessionId === view.sessionId && last.text === text && last.itemId === removed?.item.id
    if (!isUndoKey(event) || locked || !isUndoable || removed.expires <= Date.now() || !ownsKeys(input.current)) return
    event.preventDefault()
    onUndo()
  })

  useEffect(() => {
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [])

  return {
    remember(itemId: string) {
      removal.current = { sessionId: view.sessionId, itemId, text }
    },
    forget() {
      removal.current = undefined
    },
  }
}

function ownsKeys(field: HTMLTextAreaElement | null): boolean {
  const focused = document.activeElement
  // Another editable field keeps the shortcut for its own text. Focus on a button or on the page
  // itself doesn't stand in the way.
  const isInOtherField = focused !== field && focused?.matches('input, textarea, select, :read-write')
  return (
    field?.checkVisibility() === true && !isInOtherField && !document.querySelector('dialog[open], [aria-modal="true"]')
  )
}
