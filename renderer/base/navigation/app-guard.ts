import { useEffect, useEffectEvent } from 'react'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'

/** Lets an app's tab ask the user before the page's unsaved content is lost. */
export interface AppGuard {
  hasChanges: () => boolean
  discard: () => void
}

export type RegisterAppGuard = (guard: AppGuard) => Unsubscribe

/** Registers one guard for the view's life. A page that is shown outside a tab has none to register it with. */
export function useAppGuard(register: RegisterAppGuard | undefined, guard: AppGuard): void {
  const hasChanges = useEffectEvent(guard.hasChanges)
  const discard = useEffectEvent(guard.discard)
  useEffect(() => register?.({ hasChanges: () => hasChanges(), discard: () => discard() }), [register])
}
