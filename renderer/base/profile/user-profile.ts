import { type UseQueryResult, useQuery } from '@tanstack/react-query'
import * as v from 'valibot'
import { DesktopRequestClient } from '../requests/index.ts'

const text = v.nullish(v.string())

/** The fields that the window reads. A change of the profile answers with only some of them. */
const profileSchema = v.object({
  nickname: text,
  phone: text,
  avatar_id: text,
  billing_epoch: text,
  membership_tier: text,
  subscription: v.nullish(
    v.object({ active: v.nullish(v.object({ display_name: text, tier_rank: v.nullish(v.number()) })) }),
  ),
})

export type UserProfile = v.InferOutput<typeof profileSchema>

export const userProfileKey = ['app', 'userProfile'] as const
const freshForMs = 60_000

export function parseUserProfile(answer: unknown): UserProfile {
  const profile = v.safeParse(profileSchema, answer)
  if (!profile.success) throw new Error('账户资料暂时无法读取。')
  return profile.output
}

export function useUserProfile(enabled = true): UseQueryResult<UserProfile> {
  return useQuery({
    queryKey: userProfileKey,
    queryFn: async ({ signal }) => parseUserProfile(await DesktopRequestClient.get('/auth/me', { signal })),
    staleTime: freshForMs,
    enabled,
  })
}

/** The account's own nickname stands in until the profile has been read. */
export function shownNickname(profile: UserProfile | undefined, accountNickname: string | undefined): string {
  return profile?.nickname || accountNickname || 'Virelo 用户'
}
