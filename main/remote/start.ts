/*
 * Assembles what lets remote clients reach this computer's sessions. `startDevice` makes the
 * identity and the workspace in either edition. Outside the enterprise edition it goes on to the
 * host registration, passing it both objects, and ties that to identity changes, account switches
 * and shutdown. `startPhoneControlHost` is called separately with the finished workspace, and
 * opens a host only if an environment variable names its configuration.
 */
import { hostname } from 'node:os'
import { join } from 'node:path'
import { developmentProfile, isEnterpriseEdition, isPackaged } from '../../common/build.ts'
import type { Sealer } from '../../lib/files/sealed-store.ts'
import type { AccountClient, AccountSwitch, QaWorkspaceGuard } from '../account/index.ts'
import type { DesktopCore } from '../core/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import { registerDeviceChannel } from './channel.ts'
import { DeviceIdentity } from './device/device-identity.ts'
import { RemoteHostRegistration } from './device/host-registration.ts'
import { startConfiguredHost } from './host/configured-host.ts'
import { RemoteWorkspace } from './workspace/remote-workspace.ts'

interface DeviceDependencies extends Pick<DesktopCore, 'paths' | 'clock' | 'shell' | 'shutdown' | 'registerHandler'> {
  account: AccountClient
  accountSwitch: AccountSwitch
  sessionManager: SessionManager
  sealer: Sealer
  qaWorkspaceGuard?: QaWorkspaceGuard
}

export interface Device {
  deviceIdentity: DeviceIdentity
  remoteWorkspace: RemoteWorkspace
  /** The enterprise edition has none. */
  remoteHost?: RemoteHostRegistration
}

export function startDevice(dependencies: DeviceDependencies): Device {
  const { paths, shutdown, accountSwitch, sessionManager } = dependencies
  const deviceIdentity = new DeviceIdentity(join(paths.userData, 'device-identity.json'), hostname())
  const remoteWorkspace = new RemoteWorkspace({ sessionManager })
  const device = { deviceIdentity, remoteWorkspace }
  shutdown.add('remote-host', () => remoteWorkspace.close())
  if (isEnterpriseEdition) return device

  const folder = join(paths.userData, 'remote-devices')
  const remoteHost = new RemoteHostRegistration({ ...dependencies, ...device, folder })
  registerDeviceChannel({ ...dependencies, deviceIdentity, remoteHost })
  // The two calls run side by side, so neither may count on the other having finished.
  deviceIdentity.events.on('change', () => Promise.all([remoteHost.tellState(), remoteHost.refresh()]))
  accountSwitch.steps.enrol('pause-remote-host', () => remoteHost.pause())
  accountSwitch.steps.enrol('resume-remote-host', () => remoteHost.resume())
  shutdown.add('remote-host', () => remoteHost.close())
  // Comes last, so that the channel, the account switch steps and the shutdown step are in place
  // before the host does anything.
  remoteHost.start()
  return { ...device, remoteHost }
}

export async function startPhoneControlHost(
  dependencies: Pick<DeviceDependencies, 'sessionManager' | 'clock' | 'shutdown'> & Pick<Device, 'remoteWorkspace'>,
): Promise<void> {
  const path = process.env.VRD_MOBILE_CONTROL_CONFIG
  let host: Awaited<ReturnType<typeof startConfiguredHost>> | undefined
  // Added before there is a host: the closure reads `host` when shutdown runs, and does nothing if
  // no path was set or the start failed.
  dependencies.shutdown.add('phone-control-host', () => host?.close())
  if (!path) return
  // `accountModel` must be exactly false. Without a development profile the left side is
  // undefined, which differs from false, so that throws as well.
  if (developmentProfile?.accountModel !== false || isPackaged) {
    throw new Error('Mobile control is restricted to an isolated test-model development profile')
  }
  host = await startConfiguredHost(path, dependencies)
  console.info('[mobile-control] live relay connected; explicit test workspace only')
}
