/*
 * Gives a page's parts their guest's surroundings, and two ways back: state goes through change,
 * events through tell, typed by event name.
 */
import type { Guest, GuestEvents, GuestState } from '../../interface/guests.ts'
import type { Home, Host } from '../scopes.ts'

/** A guest, as its page knows it. */
export interface PageOwner extends Guest {
  readonly home: Home
  readonly host: Host
  readonly documentGone: AbortSignal
  readonly takesUserInput: boolean
  change(changes: Partial<GuestState>): void
  tell<Name extends keyof GuestEvents>(name: Name, ...values: GuestEvents[Name]): void
}
