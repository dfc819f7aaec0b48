import { join } from 'node:path'
import type { ServiceEnvironment } from '../../common/build.ts'
import type { Sealer } from '../../lib/sealed-store.ts'
import type { AccountServices, AccountSwitch, WindowRequests } from '../account/index.ts'
import type { DesktopCore } from '../core/index.ts'
import { AvatarSync } from './avatars/avatar-sync.ts'
import { registerAvatarChannels } from './channels.ts'

interface AvatarDependencies
  extends Pick<DesktopCore, 'shell' | 'paths' | 'clock' | 'registerHandler' | 'mainWindow' | 'shutdown'>,
    Pick<AccountServices, 'account' | 'businessRequests' | 'noticeRequests'> {
  sealer: Sealer
  service: ServiceEnvironment
  accountSwitch: AccountSwitch
  windowRequests: WindowRequests
}

export function startAvatars(dependencies: AvatarDependencies) {
  const { shell, paths, clock, mainWindow, shutdown, account, sealer, service, accountSwitch } = dependencies
  const avatarSync = new AvatarSync({
    folder: join(paths.userData, 'avatars'),
    namespace: `${service.environment}|${service.origin}`,
    requests: dependencies.businessRequests,
    feed: dependencies.noticeRequests,
    account,
    sealer,
    clock,
  })
  registerAvatarChannels(dependencies.registerHandler, avatarSync)
  dependencies.windowRequests.events.on('own-avatar-changed', () => avatarSync.invalidateSelf())
  mainWindow.events.on('page-destroyed', pageId => avatarSync.releaseOwner(pageId))
  shell.power.on('resume', () => avatarSync.wake())
  accountSwitch.steps.enrol('close-avatars', () => avatarSync.close())
  shutdown.add('avatars', () => avatarSync.close())
  return { avatarSync }
}
