/*
 * Handles the settings requests about this computer. A missing request just reads the state, and
 * otherwise its kind picks the change; the branches that succeed answer with the resulting device
 * state. Opening something to the phone takes a session, for which a cached one will do, while
 * disabling takes only an account.
 */
import { invalidInput } from '../../common/errors/index.ts'
import type { DeviceState } from '../../common/remote/index.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import type { AccountClient } from '../account/index.ts'
import type { DesktopCore } from '../core/index.ts'
import type { DeviceIdentity } from './device/device-identity.ts'
import type { RemoteHostRegistration } from './device/host-registration.ts'

interface DeviceChannelDependencies extends Pick<DesktopCore, 'registerHandler' | 'shell'> {
  account: AccountClient
  deviceIdentity: DeviceIdentity
  remoteHost: RemoteHostRegistration
}

export function registerDeviceChannel(dependencies: DeviceChannelDependencies): void {
  const { registerHandler, account, deviceIdentity, remoteHost } = dependencies
  registerHandler('vrd:device', async request => {
    if (request === undefined) return remoteHost.state()
    const { kind, name, revision } = fieldsOf(request)
    switch (kind) {
      case 'rename':
        // Both values come unchecked from the request: rename validates the name and refuses a
        // revision that isn't the current one.
        await deviceIdentity.rename(name, revision)
        return remoteHost.state()
      case 'disable':
        // Only that somebody is signed in: shutting the phone out must work without the services too.
        account.accountKey()
        return remoteHost.disable()
      case 'authorize-projects':
        await account.requireSession({ allowCached: true })
        return remoteHost.authorizeProjects()
      case 'authorize-workspace':
        return authorizeChosenFolder(dependencies)
      default:
        throw invalidInput('无效设备设置。')
    }
  })
}

async function authorizeChosenFolder({ account, shell, remoteHost }: DeviceChannelDependencies): Promise<DeviceState> {
  await account.requireSession({ allowCached: true })
  // Taken before the dialog opens and checked after it closes, because the account can change
  // while the user is choosing.
  const sameAccount = account.fence('账号已变更，请重新选择。')
  const texts = { title: '选择允许手机使用的工作区', buttonLabel: '允许同账号手机使用' }
  const [folder] = await shell.dialogs.showOpenDialog({ kind: 'folder', ...texts })
  // A cancelled dialog changes nothing.
  if (!folder) return remoteHost.state()
  sameAccount.check()
  return remoteHost.authorize(folder)
}
