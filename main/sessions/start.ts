/*
 * Builds the session manager and ties it to the life of the app. The account client tells it who
 * is signed in, an account switch closes it, and the shutdown ends it. Running work is asked of it
 * on demand, a timer checks the account's right every 30 seconds, and three kinds of event suspend
 * the open questions.
 */
import { developmentProfile, isEnterpriseEdition } from '../../common/build.ts'
import { classifyErrorCode } from '../../common/errors/index.ts'
import type { BulkSealer } from '../../lib/files/sealed-store.ts'
import { newId } from '../../lib/pure/clock.ts'
import type { AccountClient, AccountSwitch } from '../account/index.ts'
import type { AgentHost } from '../agent/index.ts'
import { type AppSettings, type DesktopCore, logEvent } from '../core/index.ts'
import { SessionManager } from './session-manager.ts'

interface StartDependencies
  extends Pick<DesktopCore, 'shell' | 'clock' | 'mainWindow' | 'shutdown' | 'runningWork' | 'startupTimers'> {
  agentHost: AgentHost
  sealer: BulkSealer
  account: AccountClient
  accountSwitch: AccountSwitch
  appSettings: AppSettings
}

const guardIntervalMs = 30_000

export function startSessionManager(dependencies: StartDependencies) {
  const { agentHost, sealer, clock, account, appSettings } = dependencies
  const { shell, mainWindow, accountSwitch, shutdown, runningWork, startupTimers } = dependencies
  const sessionManager = new SessionManager({
    agentHost,
    sealer,
    appSettings,
    clock,
    newId,
    // Passed as functions, so each call reads the account of that moment and not the one at
    // startup.
    localAuthorize: () => account.accountKey(),
    accountRevision: () => account.state().revision,
    modelFreeCatalog: isEnterpriseEdition || developmentProfile?.accountModel === false,
  })
  const log = (failure: unknown) => logEvent('session-diagnostic', { code: classifyErrorCode(failure) })
  sessionManager.events.on('diagnostic', log)

  accountSwitch.steps.enrol('close-sessions', ({ confirmStops }) => sessionManager.close(confirmStops))
  shutdown.add('session-manager', () => sessionManager.shutDown())
  runningWork.add('session', () => sessionManager.executingSessionIds())
  runningWork.add('session-command', () => sessionManager.sessionIdsWithBackgroundCommands())
  // guard rejects on an outage too. The catch turns that into a log entry, and the next tick tries
  // again.
  startupTimers.every(guardIntervalMs, () => sessionManager.guard().catch(log))

  const suspendQuestions = () => sessionManager.suspendHitl()
  shell.power.on('suspend', suspendQuestions)
  mainWindow.events.on('unresponsive', suspendQuestions)
  // Any change of the settings while the mode is manual suspends again, not just the switch to it.
  appSettings.events.on('change', ({ settings }) => settings.hitlWaitMode === 'manual' && suspendQuestions())
  return { sessionManager }
}
