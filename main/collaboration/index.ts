export type { AvatarSync } from './avatars/avatar-sync.ts'
export { startAvatars, startConversationCaches } from './start.ts'
