import type { Unsubscribe } from '../../../lib/pure/emitter.ts'

/** Lets an app's tab ask the user before the page's unsaved content is lost. */
export interface AppGuard {
  hasChanges: () => boolean
  discard: () => void
}

export type RegisterAppGuard = (guard: AppGuard) => Unsubscribe
