import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { developmentProfile } from '../../common/build.ts'
import {
  type BuildInfo,
  createDevelopmentSealer,
  createStorageProgressReporter,
  type DesktopCore,
  LocalStorage,
  logEvent,
  runStorageRecovery,
  stopDesktop,
  stripUpdateArguments,
} from '../core/index.ts'

/** Makes the one sealer that every service is given. It keeps them waiting until `openLocalData` has run. */
export async function expectLocalStorage(core: DesktopCore) {
  await mkdir(core.paths.userData, { recursive: true, mode: 0o700 })
  const localStorage = new LocalStorage(core.paths.userData, core.shell.legacySecrets)
  core.shutdown.events.on('begin', () => localStorage.stop())
  const sealer = developmentProfile ? createDevelopmentSealer(developmentProfile.data) : localStorage.sealer
  return { localStorage, sealer }
}

export async function openLocalData(made: DesktopCore & { localStorage: LocalStorage; buildInfo: BuildInfo }) {
  if (developmentProfile) return
  const { shell, clock, state } = made
  const reportProgress = createStorageProgressReporter(made)
  const outcome = await runStorageRecovery({
    storage: made.localStorage,
    shell,
    clock,
    version: made.buildInfo.version,
    isQuitting: () => state.quitting,
    reportProgress: progress => {
      // The window takes `ready` as its cue to ask for things, so the gate must be open by then.
      if (progress.phase === 'ready') state.localStoragePreparing = false
      reportProgress(progress)
    },
  })
  if (outcome !== 'open' && !state.quitting) await leaveUnopened(made, outcome)
}

/** Nothing was opened, so there is nothing to ask the page or the user about. */
async function leaveUnopened(core: DesktopCore, choice: 'restart' | 'exit'): Promise<void> {
  await stopDesktop(core).catch(() => logEvent('storage-recovery-shutdown-incomplete'))
  if (choice === 'restart') core.shell.app.relaunch(stripUpdateArguments(process.argv.slice(2)))
  core.shell.app.quit()
}

export function removeObsoleteFiles({ paths }: DesktopCore): Promise<void> {
  return rm(join(paths.userData, 'service.json'), { force: true })
}
