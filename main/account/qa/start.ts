/*
 * Connects the QA feature to the rest of the main process. In a QA build it makes the workspace
 * guard and the QA experience, which is driven by requests on one channel and by a repeating
 * refresh. Joining and revoking both go through the account switch, after which a push announces
 * the new account state. In other builds there is no guard, and the channel only answers that the
 * feature is off.
 */
import { join } from 'node:path'
import type { SettledAccountState } from '../../../common/account/index.ts'
import { qaBuildConfig } from '../../../common/build.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { AccountServices } from '../account-services.ts'
import { withTestOrigin } from '../http/service-origin.ts'
import type { AccountSwitch } from '../switching/account-switch.ts'
import { QaExperience } from './qa-experience.ts'
import { openQaRecord } from './qa-record.ts'
import { QaWorkspaceGuard } from './qa-workspace-guard.ts'

const refreshIntervalMs = 15_000

interface QaDependencies
  extends Pick<DesktopCore, 'registerHandler' | 'paths' | 'shell' | 'clock' | 'state' | 'push' | 'startupTimers'>,
    Pick<AccountServices, 'account' | 'signInDesk'> {
  sealer: Sealer
  accountSwitch: AccountSwitch
}

/** Only a QA build has the guard. */
export function startQaWorkspaceGuard({ paths, account }: Pick<QaDependencies, 'paths' | 'account'>): {
  qaWorkspaceGuard?: QaWorkspaceGuard
} {
  if (!qaBuildConfig) return {}
  const baseFolder = join(paths.userData, 'qa-workspaces')
  // The key is passed as a function, not a value, because the guard reads it several times in a
  // call to notice a change of account.
  return { qaWorkspaceGuard: new QaWorkspaceGuard({ baseFolder, accountKey: () => account.accountKey() }) }
}

export function startQaExperience(dependencies: QaDependencies): void {
  const { registerHandler, paths, shell, clock, state, push, account, signInDesk, accountSwitch } = dependencies
  if (!qaBuildConfig) {
    // Registered all the same, so that a request on this channel gets an answer in every build.
    registerHandler('vrd:qa-experience', () => ({ enabled: false as const }))
    return
  }

  async function switchAccount(operation: () => Promise<SettledAccountState>) {
    // The push waits for the switch to finish. If the operation fails, the error goes to the
    // caller and nothing is pushed.
    await accountSwitch.switchAccount(operation)
    push('vrd:account-restored')
  }

  const experience = new QaExperience({
    qa: withTestOrigin(qaBuildConfig, process.env),
    file: openQaRecord(paths.userData, dependencies.sealer),
    platform: shell.app.platform,
    clock,
    // The sign-in runs inside the switch instead of before it, so the switch encloses the whole
    // change of account.
    join: token => switchAccount(() => signInDesk.acceptQaToken(token)),
    async revoke({ run }) {
      // Only the session of this very run and generation is ended. Revoking an older binding while
      // another session is active signs nobody out.
      if (signInDesk.isQaSession(run.id, run.generation)) await switchAccount(() => account.logout())
    },
  })
  registerHandler('vrd:qa-experience', request => experience.action(request))
  // Takes the same path as a refresh asked for on the channel. A failure is swallowed here,
  // because a rejected promise in a timer would have no one to handle it.
  dependencies.startupTimers.every(refreshIntervalMs, () => {
    // Until the session is restored, nobody can tell whether a revocation concerns it.
    if (state.restoringAccount) return
    // The next refresh tries again.
    experience.action({ kind: 'refresh' }).catch(() => {})
  })
}
