export { AvatarSync } from './avatars/avatar-sync.ts'
export { registerAvatarChannels } from './channels.ts'
