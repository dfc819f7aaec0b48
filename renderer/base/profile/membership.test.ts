/*
 * Checks tier key and shown name together for each profile, first for accounts with a
 * subscription, then for those that have only a stored tier, and last for no profile at all.
 */
import { expect, test } from 'vitest'
import { MessageCatalogue } from '../../i18n/message-catalogue.ts'
import { membershipDisplayName, membershipTierKey } from './membership.ts'
import type { UserProfile } from './user-profile.ts'

const translate = new MessageCatalogue(undefined).translator('shell', 'zh-CN')

/**
 * The stored tier is 'ultra' in each of these, so a row would fail if it were read instead of the
 * subscription.
 */
const subscribed = (active: { display_name?: string; tier_rank?: number } | null): UserProfile => ({
  billing_epoch: 'subscription_v2',
  membership_tier: 'ultra',
  subscription: { active },
})

// Ranks 0 and 5 name no paid tier, yet an active subscription exists, so both give 'member' and
// keep their own display name.
test.each<[UserProfile | undefined, string, string]>([
  [subscribed({ display_name: ' 团队版 ', tier_rank: 3 }), 'pro', '团队版'],
  [subscribed({ display_name: ' ', tier_rank: 1 }), 'lite', '会员套餐待同步'],
  [subscribed({ display_name: '试用', tier_rank: 0 }), 'member', '试用'],
  [subscribed({ display_name: '定制', tier_rank: 5 }), 'member', '定制'],
  [subscribed(null), 'free', '免费版'],
  [{ membership_tier: 'MembershipTier.PRO_PLUS' }, 'pro', 'Pro+'],
  [{ membership_tier: 'ultra' }, 'ultra', '旗舰版'],
  [{ membership_tier: 'plus' }, 'plus', 'Plus'],
  [{ membership_tier: 'lite' }, 'lite', '套餐待同步'],
  [{ membership_tier: 'gold' }, 'member', '套餐待同步'],
  [undefined, 'free', '套餐待同步'],
])('%j is of tier %s and reads %s', (profile, key, name) => {
  expect(membershipTierKey(profile)).toEqual(key)
  expect(membershipDisplayName(profile, translate)).toEqual(name)
})
