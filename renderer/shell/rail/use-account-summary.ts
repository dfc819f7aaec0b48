/*
 * Gathers the name, avatar, plan and quota that the rail shows. The profile leads: an active
 * subscription in it turns on the query for usage limits. A membership event makes both profile
 * and limits stale, while `refresh` reads the profile and avatar again but not the limits.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import * as v from 'valibot'
import {
  DesktopRequestClient,
  describeRemainingQuota,
  type MembershipTierKey,
  membershipDisplayName,
  membershipTierKey,
  onWindowEvent,
  type RemainingQuota,
  shownNickname,
  usageLimitsSchema,
  useOwnAvatar,
  userProfileKey,
  useUserProfile,
} from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'

const usageLimitsKey = ['app', 'usageLimits']
/**
 * Limits younger than this are reused from the cache, unless a membership change makes them stale
 * sooner.
 */
const limitsFreshForMs = 30_000

export interface AccountSummary {
  name: string
  avatarSrc: string
  /** Absent while the profile is on its way. */
  plan?: { label: string; tier: MembershipTierKey }
  /**
   * Absent without an active subscription, or when no window has a limit.
   */
  quota?: RemainingQuota
  refresh(): void
}

/** What the rail says of the account. A failed read leaves what was known. */
export function useAccountSummary(signedIn: boolean, nickname: string | undefined): AccountSummary {
  const { translate } = useMessages('shell')
  const { data: profile, isPending, refetch } = useUserProfile(signedIn)
  const avatar = useOwnAvatar(signedIn)
  // Checking `signedIn` too keeps a profile still in hand from counting after signing out.
  const isSubscriber = signedIn && Boolean(profile?.subscription?.active)
  const limits = useUsageLimits(isSubscriber)
  useMembershipChanges()

  // Stands below the hooks because React needs them called in the same order on each render.
  if (!signedIn) return { name: '登录 Virelo', avatarSrc: '', plan: { label: '未登录', tier: 'free' }, refresh() {} }
  return {
    name: shownNickname(profile, nickname),
    avatarSrc: avatar.src,
    plan: isPending
      ? undefined
      : { label: membershipDisplayName(profile, translate), tier: membershipTierKey(profile) },
    quota: isSubscriber ? describeRemainingQuota(limits) : undefined,
    refresh() {
      void refetch()
      avatar.refresh()
    },
  }
}

function useUsageLimits(enabled: boolean) {
  return useQuery({
    queryKey: usageLimitsKey,
    // An answer of the wrong shape throws in `parse`, so the query fails instead of handing it to
    // the rail.
    queryFn: async ({ signal }) =>
      v.parse(usageLimitsSchema, await DesktopRequestClient.get('/v1/usage/limits', { signal })),
    staleTime: limitsFreshForMs,
    enabled,
  }).data
}

function useMembershipChanges() {
  const client = useQueryClient()
  useEffect(
    () =>
      onWindowEvent('vrd:membership-changed', () => {
        for (const queryKey of [userProfileKey, usageLimitsKey]) void client.invalidateQueries({ queryKey })
      }),
    [client],
  )
}
