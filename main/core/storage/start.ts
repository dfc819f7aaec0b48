import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { developmentProfile } from '../../../common/build.ts'
import type { BuildInfo } from '../build-info.ts'
import type { DesktopCore } from '../desktop-core.ts'
import { type StopDependencies, stopDesktop } from '../lifecycle/quit.ts'
import { logEvent } from '../log.ts'
import { createStorageProgressReporter } from '../storage-progress-reporter.ts'
import { createDevelopmentSealer } from './development-sealer.ts'
import { LocalStorage } from './local-storage.ts'
import { runStorageRecovery } from './recovery/storage-recovery.ts'
import { stripUpdateArguments } from './update-arguments.ts'

interface OpenDependencies extends StopDependencies, Pick<DesktopCore, 'clock' | 'push'> {
  localStorage: LocalStorage
  buildInfo: BuildInfo
}

/** Makes the one sealer that every service is given. It keeps them waiting until `openLocalData` has run. */
export async function expectLocalStorage({
  shell,
  paths,
  shutdown,
}: Pick<DesktopCore, 'shell' | 'paths' | 'shutdown'>) {
  await mkdir(paths.userData, { recursive: true, mode: 0o700 })
  const localStorage = new LocalStorage(paths.userData, shell.legacySecrets)
  shutdown.events.on('begin', () => localStorage.stop())
  const sealer = developmentProfile ? createDevelopmentSealer(developmentProfile.data) : localStorage.sealer
  return { localStorage, sealer }
}

export async function openLocalData(dependencies: OpenDependencies) {
  if (developmentProfile) return
  const { shell, clock, state, push, localStorage, buildInfo } = dependencies
  const reportProgress = createStorageProgressReporter({ state, push, clock })
  const outcome = await runStorageRecovery({
    storage: localStorage,
    shell,
    clock,
    version: buildInfo.version,
    isQuitting: () => state.quitting,
    reportProgress: progress => {
      // The window takes `ready` as its cue to ask for things, so the gate must be open by then.
      if (progress.phase === 'ready') state.localStoragePreparing = false
      reportProgress(progress)
    },
  })
  if (outcome !== 'open' && !state.quitting) await leaveUnopened(dependencies, outcome)
}

/** Nothing was opened, so there is nothing to ask the page or the user about. */
async function leaveUnopened(core: StopDependencies, choice: 'restart' | 'exit'): Promise<void> {
  await stopDesktop(core).catch(() => logEvent('storage-recovery-shutdown-incomplete'))
  if (choice === 'restart') core.shell.app.relaunch(stripUpdateArguments(process.argv.slice(2)))
  core.shell.app.quit()
}

export function removeObsoleteFiles({ paths }: Pick<DesktopCore, 'paths'>): Promise<void> {
  return rm(join(paths.userData, 'service.json'), { force: true })
}
