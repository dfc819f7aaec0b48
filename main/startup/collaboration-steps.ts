/*
 * Makes the one avatar service and ties it to the events around it: a changed avatar of one's own,
 * a destroyed page, a wake from sleep. It is closed by an account switch as well as by a shutdown.
 */
import { join } from 'node:path'
import type { ServiceEnvironment } from '../../common/build.ts'
import type { Sealer } from '../../lib/sealed-store.ts'
import type { WindowRequests } from '../account/index.ts'
import { AvatarSync, registerAvatarChannels } from '../collaboration/index.ts'
import type { Account } from './account-steps.ts'

export function makeAvatarSync(
  made: Account & { sealer: Sealer; service: ServiceEnvironment; windowRequests: WindowRequests },
) {
  const { account, sealer, clock, service } = made
  // The namespace joins environment and origin, so it differs as soon as either of them does,
  // though the folder stays the same.
  const avatarSync = new AvatarSync({
    folder: join(made.paths.userData, 'avatars'),
    namespace: `${service.environment}|${service.origin}`,
    requests: made.businessRequests,
    feed: made.noticeRequests,
    account,
    sealer,
    clock,
  })
  registerAvatarChannels(made.registerHandler, avatarSync)
  made.windowRequests.events.on('own-avatar-changed', () => avatarSync.invalidateSelf())
  made.mainWindow.events.on('page-destroyed', contentsId => avatarSync.releaseOwner(contentsId))
  made.shell.power.on('resume', () => avatarSync.wake())
  made.accountSwitch.steps.enrol('close-avatars', () => avatarSync.close())
  made.shutdown.add('avatars', () => avatarSync.close())
  return { avatarSync }
}
