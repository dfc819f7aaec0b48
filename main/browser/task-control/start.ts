/*
 * Builds the task controller and wires it to the account, the settings, the tray and the window.
 * Account key, revision and preferences go in as functions, so that each call reads the value of
 * that moment. Changes reach the controller through events, and the closing of the window or the
 * shutdown closes it.
 */
import { normalizeNotificationPreferences } from '../../../common/settings/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import type { MainWindow } from '../../../shell/index.ts'
import type { AccountClient } from '../../account/index.ts'
import type { AppSettings, DesktopCore } from '../../core/index.ts'
import type { SessionManager } from '../../sessions/index.ts'
import type { ResearchBrowser } from '../research-browser.ts'
import { BrowserTaskController } from './browser-task-controller.ts'

interface StartDependencies extends Pick<DesktopCore, 'shell' | 'mainWindow' | 'presence' | 'push' | 'shutdown'> {
  window: MainWindow
  tray: { tasks(count: number): void }
  account: AccountClient
  appSettings: AppSettings
  sessionManager: SessionManager
  researchBrowser: ResearchBrowser
}

export function startTaskControl(dependencies: StartDependencies): void {
  const { window, tray, account, appSettings, shutdown } = dependencies
  const controller = new BrowserTaskController({
    ...dependencies,
    newId,
    accountKey: () => account.accountKey(),
    accountRevision: () => account.state().revision,
    preferences: () => appSettings.notificationPreferences(),
    showAttentionCount: count => tray.tasks(count),
  })
  // Handed over bare, so changed has to work when called detached from the controller.
  account.events.on('generation-changed', controller.changed)
  appSettings.events.on('change', ({ settings }) =>
    controller.preferencesChanged(normalizeNotificationPreferences(settings)),
  )
  window.events.on('closed', () => controller.close())
  // The window may have closed before the shutdown runs, so close has to bear a second call.
  shutdown.add('shutdown-hooks', () => controller.close())
}
