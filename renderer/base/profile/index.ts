export { loadCollaborationAvatar } from './avatar-loader.ts'
export { type MembershipTierKey, membershipDisplayName, membershipTierKey } from './membership.ts'
export {
  describeRemainingQuota,
  quotaKinds,
  quotaKindWords,
  quotaRemainingPercent,
  quotaRemainingText,
  type RemainingQuota,
  usageLimitsSchema,
} from './remaining-quota.ts'
export { useAvatarSubscription } from './use-avatar-subscription.ts'
export { useObjectUrl } from './use-object-url.ts'
export { avatarQueryOptions, ownAvatarKey, useOwnAvatar } from './use-own-avatar.ts'
export { parseUserProfile, shownNickname, type UserProfile, userProfileKey, useUserProfile } from './user-profile.ts'
