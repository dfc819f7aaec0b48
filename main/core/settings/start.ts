/*
 * Builds the settings for the running app and ties them to its life cycle. An account switch
 * resets them, the reset event in turn clears the sequence previews, and shutdown waits for a
 * write in progress.
 */
import { join } from 'node:path'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { SwitchStepPort } from '../account-port.ts'
import type { DesktopCore } from '../desktop-core.ts'
import { AppSettings } from './app-settings.ts'
import { confirmDefaultPermission } from './permission-confirmation.ts'

interface StartDependencies extends Pick<DesktopCore, 'shell' | 'paths' | 'shutdown'> {
  sealer: Sealer
  account: { accountKey(): string; state(): { revision: number } }
  accountSwitch: SwitchStepPort<'reset-settings'>
  sequencePreviews: { clear(): void }
}

export function startAppSettings(dependencies: StartDependencies) {
  const { shell, paths, sealer, account, accountSwitch, sequencePreviews, shutdown } = dependencies
  const appSettings = new AppSettings({
    root: join(paths.userData, 'app-settings'),
    sealer,
    // Asked anew at each call. A fixed identity would keep the fences in AppSettings from noticing
    // that the account has changed.
    identity: () => ({ owner: account.accountKey(), revision: account.state().revision }),
    confirmPermission: permission => confirmDefaultPermission(shell.dialogs, permission),
  })
  accountSwitch.steps.enrol('reset-settings', () => appSettings.reset())
  appSettings.events.on('reset', () => sequencePreviews.clear())
  // The drafts are the last of the stores to be waited for, and the settings go with them.
  shutdown.add('drafts', () => appSettings.flush())
  return { appSettings }
}
