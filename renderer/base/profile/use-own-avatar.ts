/*
 * Gives a view the signed-in user's avatar as an address for an image. The subscription decides
 * whether the query may run, the query caches the blob under one shared key, and useObjectUrl
 * turns that blob into the address.
 */
import { useQuery } from '@tanstack/react-query'
import { ownAvatarPath } from '../../../common/collaboration/index.ts'
import { collaborationQueryRetryDelay, shouldRetryCollaborationQuery } from '../requests/index.ts'
import { fetchOwnAvatar } from './avatar-loader.ts'
import { useAvatarSubscription } from './use-avatar-subscription.ts'
import { useObjectUrl } from './use-object-url.ts'

export const ownAvatarKey = ['app', 'ownAvatar'] as const

/** How every avatar is kept in the query cache. A push says when one has changed. */
export const avatarQueryOptions = {
  staleTime: 10 * 60_000,
  retry: shouldRetryCollaborationQuery,
  retryDelay: (failures: number, error: unknown) => collaborationQueryRetryDelay(failures, error),
  retryOnMount: false,
}

interface OwnAvatar {
  /** Empty while there is no picture. */
  src: string
  refresh(): void
}

export function useOwnAvatar(enabled = true): OwnAvatar {
  const watched = useAvatarSubscription(ownAvatarPath, enabled)
  const { data, refetch } = useQuery({
    ...avatarQueryOptions,
    queryKey: ownAvatarKey,
    queryFn: ({ signal }) => fetchOwnAvatar(signal),
    enabled: watched,
  })
  // The cache keeps its blob after the hook is disabled, so null is passed to empty the address. A
  // refetch runs even while the query is not enabled.
  return { src: useObjectUrl(enabled ? data : null), refresh: () => void refetch() }
}
