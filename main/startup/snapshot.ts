/*
 * Answers the window's request for an overall picture of the application. It is put together from
 * live state at each request, so it can be given at any stage of the start, even before the local
 * storage is open.
 */
import type { AppSnapshot } from '../../common/app-snapshot.ts'
import { buildEdition, developmentProfile, serviceEnvironment } from '../../common/build.ts'
import type { BuildInfo } from '../core/index.ts'
import type { Account } from './account-steps.ts'

type Sources = Account & { buildInfo: BuildInfo }

export function registerSnapshot(sources: Sources): void {
  sources.registerHandler('vrd:snapshot', () => takeSnapshot(sources))
}

function takeSnapshot({ shell, state, buildInfo, account }: Sources): AppSnapshot {
  // `account.state()` isn't asked until the restore has ended. Under a development profile the
  // progress key is missing altogether, since spreading `false` adds nothing.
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
