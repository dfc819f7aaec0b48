import type { RegisterHandler } from '../core/index.ts'
import type { AvatarSync } from './avatars/avatar-sync.ts'

export function registerAvatarChannels(registerHandler: RegisterHandler, avatarSync: AvatarSync): void {
  registerHandler('vrd:avatar-read', request => avatarSync.read(request))
  registerHandler('vrd:avatar-subscribe', (request, pageId) => avatarSync.subscribe(request, pageId))
}
