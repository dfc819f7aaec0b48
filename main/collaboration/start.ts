/*
 * Builds the collaboration services of the main process and ties them to the rest of the app. Each
 * start function takes what it needs from the core and the account services, makes its caches or
 * client in folders under the user data folder, and registers the channels through which the
 * window reaches them. It then enrols what has to happen on an account switch and at shutdown. The
 * conversation caches and the avatars also hand something back, through which the caller passes on
 * later events; the research groups hand back nothing.
 */
import { join } from 'node:path'
import type { BusinessChangePage } from '../../common/account/index.ts'
import type { ServiceEnvironment } from '../../common/build.ts'
import { withdrawsContent } from '../../common/collaboration/index.ts'
import type { Sealer } from '../../lib/files/sealed-store.ts'
import type { AccountServices, AccountSwitch, WindowRequests } from '../account/index.ts'
import type { DesktopCore } from '../core/index.ts'
import { AvatarSync } from './avatars/avatar-sync.ts'
import { registerAvatarChannels, registerCacheChannels, registerResearchGroupChannels } from './channels.ts'
import { ResearchGroupsClient } from './groups/research-groups-client.ts'
import { CollaborationImageCache } from './images/collaboration-image-cache.ts'
import { ConversationViewCache } from './views/conversation-view-cache.ts'

interface CacheDependencies
  extends Pick<DesktopCore, 'paths' | 'clock' | 'registerHandler' | 'shutdown'>,
    Pick<AccountServices, 'account' | 'businessRequests'> {
  sealer: Sealer
  accountSwitch: AccountSwitch
}

export function startConversationCaches(dependencies: CacheDependencies) {
  const { paths, clock, shutdown, account, sealer, accountSwitch, businessRequests: requests } = dependencies
  const shared = { account, sealer, clock }
  const views = new ConversationViewCache({ ...shared, folder: join(paths.userData, 'collaboration-views') })
  const images = new CollaborationImageCache({
    ...shared,
    requests,
    folder: join(paths.userData, 'collaboration-images'),
  })
  registerCacheChannels(dependencies.registerHandler, views, images)
  // An account switch and the shutdown run the same close, so it has to bear being called twice.
  // The two caches are made only once here, so they also have to work again for the next account
  // after a switch.
  accountSwitch.steps.enrol('close-conversation-views', () => views.close())
  accountSwitch.steps.enrol('close-collaboration-images', () => images.close())
  shutdown.add('conversation-views', () => views.close())
  shutdown.add('collaboration-images', () => images.close())

  /** Runs before the window hears of the page, so that nothing withdrawn can come back from a cache. */
  async function applyCollaborationChanges(page: BusinessChangePage, revision: number): Promise<void> {
    // The views check for themselves whether the page withdraws anything, while the images rely on
    // the check here. If the views fail, because the revision is no longer signed in or their file
    // can't be written, the images are not invalidated and the caller gets the error.
    await views.applyChanges(page, revision)
    if (withdrawsContent(page)) await images.invalidate(revision)
  }
  return { applyCollaborationChanges }
}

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
  // The namespace joins environment and origin, so it differs as soon as either does, though the
  // folder stays the same.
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
  // A destroyed page can no longer give back what it held, so that is done here by its id.
  mainWindow.events.on('page-destroyed', pageId => avatarSync.releaseOwner(pageId))
  shell.power.on('resume', () => avatarSync.wake())
  accountSwitch.steps.enrol('close-avatars', () => avatarSync.close())
  shutdown.add('avatars', () => avatarSync.close())
  return { avatarSync }
}

interface ResearchGroupDependencies
  extends Pick<DesktopCore, 'paths' | 'registerHandler' | 'shutdown'>,
    Pick<AccountServices, 'account' | 'collaborationRequests'> {
  sealer: Sealer
  accountSwitch: AccountSwitch
}

export function startResearchGroups(dependencies: ResearchGroupDependencies): void {
  const { paths, shutdown, account, sealer, accountSwitch, collaborationRequests: requests } = dependencies
  const folder = join(paths.userData, 'collaboration-drafts')
  const groups = new ResearchGroupsClient({ account, requests, folder, sealer })
  registerResearchGroupChannels(dependencies.registerHandler, groups)
  // The one client serves before and after an account switch, so the switch flushes it and doesn't
  // close it.
  accountSwitch.steps.enrol('flush-research-groups', () => groups.flush())
  shutdown.add('research-groups', () => groups.flush())
}
