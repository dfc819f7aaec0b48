import { buildEdition, developmentProfile, serviceEnvironment } from '../../common/build.ts'
import type { BuildInfo, DesktopCore } from '../core/index.ts'

export function registerSnapshot(made: DesktopCore & { buildInfo: BuildInfo }): void {
  const { registerHandler, shell, state, buildInfo } = made
  registerHandler('vrd:snapshot', () => ({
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
    account: { status: 'restoring', environment: serviceEnvironment.environment },
    runtime: state.runtimeStatus,
  }))
}
