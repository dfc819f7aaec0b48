/*
 * Reports stretches of reading to the desktop, each under a random-looking id in place of the
 * conversation's. The effect starts a reporter while a conversation is visible, and window
 * attention switches it on and off.
 */
import { useEffect } from 'react'
import { newId } from '../../../lib/pure/clock.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop } from '../ask-desktop.ts'
import { isWindowWatched, onWindowWatchedChange } from './window-attention.ts'

/** Tells the desktop for how long a conversation is read without a break. It never learns which one. */
export function useReadingPresence(revision: number | undefined, conversationId: string, visible: boolean): void {
  useEffect(
    () => (visible && conversationId && revision !== undefined ? reportReading(revision) : undefined),
    [revision, conversationId, visible],
  )
}

function reportReading(revision: number): Unsubscribe {
  let id = newId()
  let wasReading = false
  const send = (visible: boolean) => void askDesktop(() => window.desktop.activityReading({ revision, id, visible }))

  function report() {
    const reading = isWindowWatched()
    // Only a return to reading gets a new id. The report that ends a stretch must carry the id it
    // began with, and so must repeats.
    if (reading && !wasReading) id = newId()
    wasReading = reading
    send(reading)
  }

  report()
  const stopListening = onWindowWatchedChange(report)
  return () => {
    stopListening()
    send(false)
  }
}
