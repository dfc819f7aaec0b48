export type { AvatarSync } from './avatars/avatar-sync.ts'
export { startAvatars, startConversationCaches, startResearchGroups } from './start.ts'
