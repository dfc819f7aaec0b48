/*
 * Ties bridge channels to the objects that answer them. Each function takes the register function
 * and services that are already built, and passes a request straight on, so whatever checking a
 * request needs has to happen behind the channel. Nothing is stored here, and no function relies
 * on another having run first.
 */
import type { RegisterHandler } from '../core/index.ts'
import type { AvatarSync } from './avatars/avatar-sync.ts'
import type { ResearchGroupsClient } from './groups/research-groups-client.ts'
import type { CollaborationImageCache } from './images/collaboration-image-cache.ts'
import type { ConversationViewCache } from './views/conversation-view-cache.ts'

export function registerCacheChannels(
  registerHandler: RegisterHandler,
  views: ConversationViewCache,
  images: CollaborationImageCache,
): void {
  registerHandler('vrd:collaboration-view', request => views.action(request))
  registerHandler('vrd:collaboration-image', request => images.read(request))
  registerHandler('vrd:collaboration-images-warm', revision => images.warm(revision))
}

export function registerAvatarChannels(registerHandler: RegisterHandler, avatarSync: AvatarSync): void {
  registerHandler('vrd:avatar-read', request => avatarSync.read(request))
  // The page's id comes as an argument beside the request, not as a field inside it.
  registerHandler('vrd:avatar-subscribe', (request, pageId) => avatarSync.subscribe(request, pageId))
}

export function registerResearchGroupChannels(registerHandler: RegisterHandler, groups: ResearchGroupsClient): void {
  registerHandler('vrd:collaboration-query', request => groups.query(request))
  registerHandler('vrd:collaboration-draft', request => groups.draft(request))
  registerHandler('vrd:collaboration-send', request => groups.send(request))
}
