import * as v from 'valibot'
import type { Accounts } from '../account/accounts.ts'
import type { Sessions } from '../account/sessions.ts'
import type { Avatars } from '../avatars/avatars.ts'
import type { Drive } from '../drive/drive.ts'
import type { Capability } from './capabilities.ts'
import type { Messenger } from './messenger.ts'

export interface MessengerRouteDependencies extends Messenger {
  sessions: Sessions
  accounts: Accounts
  avatars: Avatars
  drive: Drive
  now(): number
}

/** What every route of the messenger expects. With a capability, the route is there only while that is on. */
export function signedIn(
  { sessions, capabilities }: Pick<MessengerRouteDependencies, 'sessions' | 'capabilities'>,
  capability?: Capability,
) {
  function caller(token: string | undefined) {
    const session = sessions.required(token)
    if (capability) capabilities.require(capability)
    return session
  }
  return { caller, traced: true }
}

/** For the routes that the main process also calls itself, past the business requests that add the trace headers. */
export const untraced = { traced: false }

/** For the routes that a client may have to repeat. */
export const keyed = { headers: v.object({ 'idempotency-key': v.string() }) }
