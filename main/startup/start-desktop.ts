/*
 * Defines the whole start-up of the desktop as one chain of named steps and runs it. Each step is
 * handed an object with everything made so far, and the object it returns is merged in, so the
 * order of the chain is the order of dependencies: the page is loaded into the window only after
 * the step that opens it, and the handshake with that page is awaited before the steps that
 * follow. A returned key that is already taken, or a step that throws, ends the start-up with the
 * step's name in the error. Small inline steps adapt functions whose arguments or results don't
 * fit the chain.
 */
import { join } from 'node:path'
import * as account from '../account/index.ts'
import * as agent from '../agent/index.ts'
import * as browser from '../browser/index.ts'
import * as collaboration from '../collaboration/index.ts'
import * as components from '../components/index.ts'
import * as core from '../core/index.ts'
import * as drive from '../drive/index.ts'
import * as files from '../files/index.ts'
import * as plans from '../plans/index.ts'
import * as remote from '../remote/index.ts'
import * as sessions from '../sessions/index.ts'
import * as sharing from '../sharing/index.ts'
import * as updates from '../updates/index.ts'
import { wirePushes } from './push-table.ts'
import { StepList } from './step-list.ts'

/** Every service is made once, in this order, and handed what it needs. */
export const startup = new StepList<core.DesktopCore>()
  .step('development-server', core.followDevelopmentServer)
  .step('user-data-folder', core.expectLocalStorage)
  .step('window-preferences', core.loadWindowPreferences)
  .step('window-channels', core.registerWindowChannels)
  .step('power-monitor', core.followScreenLock)
  .step('build-info', async ({ paths }) => ({ buildInfo: await core.readBuildInfo(paths.code) }))
  .step('install-transaction', updates.openInstallTransaction)
  .step('install-recovery', updates.recoverInstallation)
  .step('first-party-transport', account.startNetwork)
  .step('account-client', account.startAccountClient)
  .step('enterprise-model', agent.startEnterpriseModels)
  .step('sequence-previews', files.startSequencePreviews)
  .step('updater', updates.startUpdater)
  .step('notice-service', updates.startNotices)
  .step('runtime-status', agent.verifyRuntime)
  .step('obsolete-files', core.removeObsoleteFiles)
  .step('model-settings', agent.startModelSettings)
  .step('app-settings', core.startAppSettings)
  .step('web-search', agent.startWebSearch)
  .step('research-directory', components.startResearchDirectory)
  .step('workspace-show', agent.startWorkspaceShow)
  .step('image-references', agent.startImageReferences)
  .step('cloud-file-cache', drive.startCloudFileCache)
  .step('qa-workspace-guard', account.startQaWorkspaceGuard)
  .step('agent-host', agent.startAgentHost)
  .step('single-task-connection', agent.startSingleTask)
  .step('session-manager', sessions.startSessionManager)
  .step('device', remote.startDevice)
  .step('skill-identity', agent.registerSkillsChannel)
  .step('diagnostics', updates.startDiagnostics)
  .step('diagnostics-channels', updates.registerDiagnosticsChannels)
  .step('settings-channels', core.registerSettingsChannel)
  .step('memory-channel', agent.registerMemoryChannel)
  .step('mcp-config', agent.registerMcpConfigChannels)
  .step('mcp-channels', core.registerMcpPathChannels)
  .step('science-environment', components.startScienceEnvironment)
  .step('suspend-and-resume', account.followResume)
  .step('clipboard-channel', core.registerClipboardChannel)
  .step('image-channels', files.registerImageChannels)
  .step('components', components.startComponents)
  .step('project-files', files.startProjectFiles)
  .step('project-channels', core.registerProjectPathChannels)
  .step('workbench-channels', sessions.registerSessionChannels)
  .step('single-task-guard', agent.guardSingleTask)
  .step('app-protocol', ({ shell, paths }) => core.registerAppProtocol(shell.pages, paths.renderer))
  .step('snapshot', core.registerSnapshot)
  .step('account-channels', account.registerAccountChannels)
  .step('qa-experience', account.startQaExperience)
  .step('model-catalog', account.startModelCatalog)
  .step('research-groups', collaboration.startResearchGroups)
  .step('sandbox', components.startSandbox)
  .step('drafts', sessions.startDrafts)
  .step('plans', made => plans.startPlans({ ...made, cloudPlanResultAdapter: remote.cloudPlanResultAdapter }))
  .step('cloud-drive', drive.startCloudDrive)
  .step('cloud-transfers', drive.startCloudTransfers)
  .step('sharing', sharing.startSharing)
  .step('conversation-caches', collaboration.startConversationCaches)
  .step('notifiers', account.startNotifiers)
  .step('business-channels', account.startBusinessChannels)
  .step('usage-reports', updates.startUsageReports)
  .step('reading-tracker', updates.startReadingTracker)
  .step('file-drag-out', drive.startFileDragOut)
  .step('avatars', collaboration.startAvatars)
  .step('library', drive.startLibrary)
  .step('task-channels', agent.registerTaskChannels)
  .step('link-channels', core.registerLinkChannels)
  .step('app-icon', ({ paths }) => ({ iconPath: join(paths.renderer, 'brand/app-icon.png') }))
  .step('pushes', wirePushes)
  .step('main-window', core.openMainWindow)
  .step('local-preview', files.startLocalPreview)
  .step('browser', browser.startBrowser)
  .step('browser-task-control', browser.startTaskControl)
  .step('page-load', ({ window }) => window.load(core.rendererUrl))
  .step('window-handshake', async ({ mainWindow }) => ({ pageIsUp: await mainWindow.windowHandshake() }))
  .step('development-checks', core.requireHandshakeInDevelopment)
  .step('update-acknowledgement', updates.acknowledgeUpdate)
  .step('local-data', core.openLocalData)
  .step('phone-control-host', remote.startPhoneControlHost)
  .step('account-restore', account.beginAccountRestore)
  .step('update-schedule', updates.scheduleUpdates)

/**
 * The list works on a shallow copy of `desktop`, so what the steps make isn't added to the
 * caller's object, while `state` stays the same shared object in both. If a step fails, the
 * promise rejects with that step's name and no start line is logged.
 */
export async function startDesktop(desktop: core.DesktopCore): Promise<void> {
  // The quit check is asked before each step, never in the middle of one. If quitting begins
  // during the third step, that step still finishes and its result is taken over, but the fourth
  // doesn't begin.
  const timings = await startup.run(desktop, () => desktop.state.quitting)
  // Asked again here because a quit during the last step still returns a full list of timings, and
  // that must not be reported as a finished start either.
  if (desktop.state.quitting) return
  // The limit applies to the unrounded time: a step of 0.9 ms is left out, while one of 1.4 ms
  // stays and is reported as 1.
  const slowSteps = timings.filter(({ durationMs }) => durationMs >= 1)
  // The names become object keys, so of two steps with the same name only the later time would
  // remain. That is one reason to keep step names distinct.
  const stepsMs = Object.fromEntries(slowSteps.map(({ step, durationMs }) => [step, Math.round(durationMs)]))
  // A run cut short by a quit has returned above, so a step that is absent from this line took
  // less than 1 ms and wasn't skipped.
  console.info(JSON.stringify({ event: 'desktop-started', stepsMs }))
}
