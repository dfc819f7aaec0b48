/*
 * Turns a profile into a tier key and into a name to show. Both functions first look at the
 * billing epoch: under 'subscription_v2' only the active subscription counts, and otherwise the
 * stored tier does, normalised by the same helper.
 */
import { oneOf } from '../../../lib/pure/records.ts'
import type { Translate } from '../../i18n/index.ts'
import type { UserProfile } from './user-profile.ts'

/** In the order of a subscription's `tier_rank`, with "no subscription" at 0. */
const tierKeys = ['free', 'lite', 'plus', 'pro', 'ultra'] as const

export type MembershipTierKey = (typeof tierKeys)[number] | 'member'

export function membershipTierKey(profile: UserProfile | undefined): MembershipTierKey {
  if (profile?.billing_epoch === 'subscription_v2') {
    const active = profile.subscription?.active
    if (!active) return 'free'
    // Rank 3 gives 'pro'. A rank that is missing or 0 is falsy and rank 5 lies past the end of the
    // list, so these become 'member', not 'free'.
    return (active.tier_rank && tierKeys[active.tier_rank]) || 'member'
  }
  // An empty tier counts as 'free' for the key only; membershipDisplayName says that it is still
  // to be synchronised.
  const tier = storedTier(profile) || 'free'
  return tier === 'pro_plus' ? 'pro' : (oneOf(tier, tierKeys) ?? 'member')
}

export function membershipDisplayName(profile: UserProfile | undefined, translate: Translate<'shell'>): string {
  if (profile?.billing_epoch === 'subscription_v2') {
    const active = profile.subscription?.active
    return active ? active.display_name?.trim() || '会员套餐待同步' : translate('tier.free')
  }
  const tier = storedTier(profile)
  switch (tier) {
    case 'free':
    case 'pro':
    case 'ultra':
      return translate(`tier.${tier}`)
    case 'pro_plus':
      return translate('tier.proPlus')
    case 'plus':
      return 'Plus'
    default:
      return '套餐待同步'
  }
}

/** Older accounts store the tier with the name of its enumeration in front. */
function storedTier(profile: UserProfile | undefined): string {
  // Lower case comes first, or the prefix would not match: 'MembershipTier.PRO_PLUS' becomes
  // 'pro_plus'.
  return (profile?.membership_tier ?? '').toLowerCase().replace('membershiptier.', '')
}
