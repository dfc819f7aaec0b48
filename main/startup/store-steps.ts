/*
 * Makes the two stores that keep user data, settings and drafts, and ties each to the account's
 * life. Both enrol a step for an account switch and a flush for shutdown; at a switch the settings
 * are reset, whereas the drafts are flushed.
 */
import { join } from 'node:path'
import type { Sealer } from '../../lib/sealed-store.ts'
import { AppSettings, confirmDefaultPermission } from '../core/index.ts'
import { DraftStore, registerSessionChannels } from '../sessions/index.ts'
import type { Account } from './account-steps.ts'

type Ground = Account & { sealer: Sealer }

export function makeAppSettings({ shell, paths, sealer, account, accountSwitch, shutdown }: Ground) {
  const appSettings = new AppSettings({
    root: join(paths.userData, 'app-settings'),
    sealer,
    // Passed as a function so that owner and revision are read when asked for, and follow a later
    // change of account.
    identity: () => ({ owner: account.accountKey(), revision: account.state().revision }),
    confirmPermission: permission => confirmDefaultPermission(shell.dialogs, permission),
  })
  accountSwitch.steps.enrol('reset-settings', () => appSettings.reset())
  // The drafts are the last of the stores to be waited for, and the settings go with them.
  shutdown.add('drafts', () => appSettings.flush())
  return { appSettings }
}

export function makeDrafts({ paths, sealer, clock, account, accountSwitch, shutdown, registerHandler }: Ground) {
  const root = join(paths.userData, 'business-drafts')
  const drafts = new DraftStore({ root, sealer, clock, accountKey: () => account.accountKey() })
  accountSwitch.steps.enrol('flush-drafts', () => drafts.flush())
  // Uses the same shutdown name as the flush of the settings.
  shutdown.add('drafts', () => drafts.flush())
  registerSessionChannels(registerHandler, { drafts, accountRevision: () => account.state().revision })
  return { drafts }
}
