/*
 * Builds the application's one `ResearchBrowser` and connects it to the rest of the main process.
 * Requests reach it through the registered channels, the agent host and the Playwright bridge,
 * which share one access check that also keeps the agent's switch up to date. In the other
 * direction, renamed or deleted tasks, changed settings, window events, account switches and
 * shutdown are passed on to the browser by `followApplication`.
 */
import { join } from 'node:path'
import { newId } from '../../lib/pure/clock.ts'
import type { MainWindow } from '../../shell/index.ts'
import type { AccountClient, AccountSwitch } from '../account/index.ts'
import type { AgentHost, ResearchBrowserPort } from '../agent/index.ts'
import type { AppSettings, BrowserAccess, DesktopCore } from '../core/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import { PlaywrightBrowserBridge } from './automation/playwright-browser-bridge.ts'
import { registerBrowserChannels } from './channels.ts'
import { ResearchBrowser } from './research-browser.ts'

interface StartDependencies
  extends Pick<DesktopCore, 'shell' | 'paths' | 'clock' | 'registerHandler' | 'push' | 'shutdown' | 'runningWork'> {
  window: MainWindow
  account: AccountClient
  accountSwitch: AccountSwitch
  appSettings: AppSettings
  sessionManager: SessionManager
  agentHost: AgentHost
  connectResearchBrowser(port: ResearchBrowserPort): void
}

export function startBrowser(dependencies: StartDependencies) {
  const { shell, window, clock, account, appSettings, sessionManager } = dependencies
  // No `createHandOver` is passed, which makes `sharedAutomation` true. The `mcp` methods that
  // open a task for the agent depend on that and throw `OWNER_MISMATCH` otherwise.
  const researchBrowser = new ResearchBrowser({
    shell,
    window,
    clock,
    newId,
    // A function, not a value: the browser compares its answer with the account it was opened for
    // to notice a switch.
    accountKey: () => account.accountKey(),
    storage: {
      load: sessionManager.browserTask,
      save: sessionManager.saveBrowserTask,
      recents: sessionManager.browserRecents,
      recordRecent: sessionManager.recordBrowserRecent,
    },
  })
  // Asking has a side effect: the answer is applied to the browser at once, so switched-off tools
  // are revoked before the caller goes on.
  async function checkBrowserAccess(accountKey: string): Promise<BrowserAccess> {
    const access = await appSettings.browserAccess(accountKey)
    researchBrowser.setAgentToolsEnabled(access.enabled)
    return access
  }
  registerBrowserChannels({ ...dependencies, researchBrowser, checkBrowserAccess })
  dependencies.connectResearchBrowser({
    access: checkBrowserAccess,
    // `state` is the one kind that needs no owner epoch, so it can open a task for a caller that
    // has none yet.
    openBrowserTask: taskId => researchBrowser.action({ kind: 'state', taskId }),
  })
  const bridge = new PlaywrightBrowserBridge({
    researchBrowser,
    bundleFolder: join(dependencies.paths.resources, 'playwright-mcp'),
    engine: () => shell.guests.engine(),
    access: checkBrowserAccess,
  })
  dependencies.agentHost.playwrightFactory = bridge.connect
  followApplication(researchBrowser, dependencies)
  return { researchBrowser }
}

function followApplication(browser: ResearchBrowser, dependencies: StartDependencies): void {
  const { window, push, appSettings, sessionManager, accountSwitch, shutdown, runningWork } = dependencies
  // Returns the promise of closing, which resolves only when the tasks are stored, so that a
  // caller can wait for the last writes.
  const close = () => browser.close()
  browser.events.on('event', event => push('vrd:research-browser-event', event))
  sessionManager.events.on('browser-task-renamed', (oldId, newId) => browser.renameTask(oldId, newId))
  sessionManager.events.on('browser-task-deleted', taskId => browser.deleteTask(taskId))
  appSettings.events.on('change', ({ settings }) => browser.setAgentToolsEnabled(settings.agentBrowserToolsEnabled))
  // After a reset the tools stay off until a change or an access check switches them on again.
  appSettings.events.on('reset', () => browser.setAgentToolsEnabled(false))
  // The pages lie inside the window's document, and end with it.
  window.events.on('navigation', close)
  window.events.on('page-destroyed', close)
  accountSwitch.steps.enrol('clear-browser-data', () => browser.clearData())
  accountSwitch.steps.enrol('close-research-browser', close)
  shutdown.add('research-browser', close)
  // Counts only tasks whose control isn't `idle`; with the agent's tools switched off there are
  // none.
  runningWork.add('web-task', () => browser.collaborationStates().length > 0)
}
