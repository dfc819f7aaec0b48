/*
 * Answers the snapshot channel with the present state of the app, gathered from the build
 * information, the shell, the shared state and the account. It is put together anew for each
 * request, so it reflects the moment of asking.
 */
import type { AppSnapshot } from '../../common/app-snapshot.ts'
import { buildEdition, developmentProfile, serviceEnvironment } from '../../common/build.ts'
import type { BuildInfo } from './build-info.ts'
import type { DesktopCore } from './desktop-core.ts'

interface SnapshotDependencies extends Pick<DesktopCore, 'shell' | 'state' | 'registerHandler'> {
  buildInfo: BuildInfo
  account: { state(): AppSnapshot['account'] }
}

export function registerSnapshot(dependencies: SnapshotDependencies): void {
  dependencies.registerHandler('vrd:snapshot', () => takeSnapshot(dependencies))
}

function takeSnapshot({ shell, state, buildInfo, account }: SnapshotDependencies): AppSnapshot {
  // The storage progress is left out altogether under a development profile. While the account is
  // being restored, a placeholder with the environment stands in and account.state() isn't called.
  return {
    edition: buildEdition,
    localStoragePreparing: state.localStoragePreparing,
    ...(!developmentProfile && { localStorageProgress: state.localStorageProgress }),
    version: buildInfo.version,
    channel: buildInfo.channel,
    platform: shell.app.platform,
    architecture: process.arch,
    candidate: !buildInfo.releaseEligible,
    libraryAvailable: buildInfo.libraryAvailable,
    update: state.update,
    notices: state.notices,
    account: state.restoringAccount
      ? { status: 'restoring', environment: serviceEnvironment.environment }
      : account.state(),
    runtime: state.runtimeStatus,
  }
}
