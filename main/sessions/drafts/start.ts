/*
 * Creates the draft store in its own folder under the user data and ties it to the life of the
 * process. Its flush runs both as a step of an account switch and at shutdown, and its channels
 * answer with the store and the account's revision.
 */
import { join } from 'node:path'
import type { PiecewiseSealer } from '../../../lib/files/sealed-store.ts'
import type { AccountClient, AccountSwitch } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import { registerDraftChannels } from './channels.ts'
import { DraftStore } from './draft-store.ts'

interface StartDependencies extends Pick<DesktopCore, 'paths' | 'clock' | 'shutdown' | 'registerHandler'> {
  sealer: PiecewiseSealer
  account: AccountClient
  accountSwitch: AccountSwitch
}

export function startDrafts(dependencies: StartDependencies) {
  const { paths, sealer, clock, account, accountSwitch, shutdown, registerHandler } = dependencies
  const root = join(paths.userData, 'business-drafts')
  // The account key is passed as a function, so it is looked up when asked for, not fixed at
  // startup.
  const drafts = new DraftStore({ root, sealer, clock, accountKey: () => account.accountKey() })
  accountSwitch.steps.enrol('flush-drafts', () => drafts.flush())
  shutdown.add('drafts', () => drafts.flush())
  registerDraftChannels(registerHandler, { drafts, accountRevision: () => account.state().revision })
  return { drafts }
}
