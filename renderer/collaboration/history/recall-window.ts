/*
 * Decides whether a user may still recall a message, and redraws the view when that right runs
 * out. The check and the timer share one deadline, ten minutes after the message's creation.
 */
import { useEffect, useReducer } from 'react'
import { type CollaborationMessage, isRecalled } from '../../../common/collaboration/index.ts'
import { onWindowWatchedChange } from '../../base/index.ts'

const recallWindowMs = 10 * 60_000

function recallDeadline({ created_at }: CollaborationMessage): number {
  // An unreadable date gives NaN, which becomes 0, a deadline long past, so the recall is refused.
  return Date.parse(created_at) + recallWindowMs || 0
}

export function canRecallNow(message: CollaborationMessage | undefined, ownId: string, now = Date.now()): boolean {
  if (!message || !ownId || message.sender_principal_id !== ownId) return false
  if (isRecalled(message) || message.recalled_at) return false
  const deadline = recallDeadline(message)
  return now >= deadline - recallWindowMs && now < deadline
}

/** `canRecallNow`, which redraws the view when the time is up. */
export function useRecallWindow(message: CollaborationMessage | undefined, ownId: string): boolean {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const deadline = message && canRecallNow(message, ownId) ? recallDeadline(message) : 0
  useEffect(() => onWindowWatchedChange(redraw), [])
  useEffect(() => {
    if (!deadline) return
    // Fires one millisecond after the deadline, when the check already fails. The redraw then
    // gives a deadline of 0, which sets no further timer.
    const timer = setTimeout(redraw, Math.max(1, deadline - Date.now() + 1))
    return () => clearTimeout(timer)
  }, [deadline])
  return deadline > 0
}
