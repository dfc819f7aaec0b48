export type { AvatarSync } from './avatars/avatar-sync.ts'
export { startAvatars } from './start.ts'
