/*
 * Gives the link channels a download address that is worked out when asked for. `updateHost` goes
 * before the service's origin, and a channel in the update state before the build's own.
 */
import { type ServiceEnvironment, updateHost } from '../../common/build.ts'
import { type BuildInfo, downloadPageUrl, registerLinkChannels } from '../core/index.ts'
import type { Account } from './account-steps.ts'

export function openLinkChannels(made: Account & { service: ServiceEnvironment; buildInfo: BuildInfo }): void {
  const { state, service, buildInfo } = made
  const channel = () => state.update.channel ?? buildInfo.channel
  registerLinkChannels(made, () => downloadPageUrl(updateHost ?? service.origin, channel()))
}
