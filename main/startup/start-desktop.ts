import { join } from 'node:path'
import {
  type DesktopCore,
  readBuildInfo,
  registerAppProtocol,
  registerClipboardChannel,
  registerMcpPathChannels,
  registerProjectPathChannels,
  registerSettingsChannel,
  registerWindowChannels,
  rendererUrl,
} from '../core/index.ts'
import { registerImageChannels } from '../files/index.ts'
import {
  beginAccountRestore,
  chooseNetwork,
  followResume,
  makeAccountClient,
  openAccountChannels,
  openBusinessChannels,
} from './account-steps.ts'
import { makeModelSettings, verifyRuntime } from './agent-steps.ts'
import { makeAvatarSync } from './collaboration-steps.ts'
import { followDevelopmentServer, requireHandshakeInDevelopment } from './development-steps.ts'
import { startDiagnostics } from './diagnostics-steps.ts'
import { openLinkChannels } from './link-steps.ts'
import { expectLocalStorage, openLocalData, removeObsoleteFiles } from './local-data-steps.ts'
import { startNotifiers } from './notifier-steps.ts'
import { registerSnapshot } from './snapshot.ts'
import { StepList } from './step-list.ts'
import { makeAppSettings, makeDrafts } from './store-steps.ts'
import { followScreenLock, greetPage, loadWindowPreferences, openMainWindow } from './window-steps.ts'

/** Every service is made once, in the order of `startupOrder`, and handed what it needs. */
export const startup = new StepList<DesktopCore>()
  .step('development-server', followDevelopmentServer)
  .step('user-data-folder', expectLocalStorage)
  .step('window-preferences', loadWindowPreferences)
  .step('window-channels', registerWindowChannels)
  .step('power-monitor', followScreenLock)
  .step('build-info', async ({ paths }) => ({ buildInfo: await readBuildInfo(paths.code) }))
  .step('first-party-transport', chooseNetwork)
  .step('account-client', makeAccountClient)
  .step('runtime-status', verifyRuntime)
  .step('obsolete-files', removeObsoleteFiles)
  .step('model-settings', makeModelSettings)
  .step('app-settings', makeAppSettings)
  .step('diagnostics', startDiagnostics)
  .step('settings-channels', registerSettingsChannel)
  .step('mcp-channels', registerMcpPathChannels)
  .step('suspend-and-resume', followResume)
  .step('workbench-channels', made => {
    registerClipboardChannel(made)
    registerImageChannels(made)
  })
  .step('project-channels', made => ({ chosenProjectFolders: registerProjectPathChannels(made) }))
  .step('app-protocol', ({ shell, paths }) => registerAppProtocol(shell.pages, paths.renderer))
  .step('snapshot', registerSnapshot)
  .step('account-channels', openAccountChannels)
  .step('drafts-and-plans', makeDrafts)
  .step('notifiers', startNotifiers)
  .step('business-channels', made => {
    const business = openBusinessChannels(made)
    return { ...business, ...makeAvatarSync({ ...made, ...business }) }
  })
  .step('task-channels', openLinkChannels)
  .step('app-icon', ({ paths }) => ({ iconPath: join(paths.renderer, 'brand/app-icon.png') }))
  .step('main-window', openMainWindow)
  .step('page-load', ({ window }) => window.load(rendererUrl))
  .step('window-handshake', greetPage)
  .step('development-checks', requireHandshakeInDevelopment)
  .step('local-data', openLocalData)
  .step('account-restore', beginAccountRestore)

export async function startDesktop(core: DesktopCore): Promise<void> {
  const timings = await startup.run(core, () => core.state.quitting)
  if (core.state.quitting) return
  const slowSteps = timings.filter(({ durationMs }) => durationMs >= 1)
  const stepsMs = Object.fromEntries(slowSteps.map(({ step, durationMs }) => [step, Math.round(durationMs)]))
  console.info(JSON.stringify({ event: 'desktop-started', stepsMs }))
}
