import { useQuery } from '@tanstack/react-query'
import { ownAvatarPath } from '../../../common/collaboration/index.ts'
import { collaborationQueryRetryDelay, shouldRetryCollaborationQuery } from '../requests/index.ts'
import { fetchOwnAvatar } from './avatar-loader.ts'
import { useAvatarSubscription } from './use-avatar-subscription.ts'
import { useObjectUrl } from './use-object-url.ts'

export const ownAvatarKey = ['app', 'ownAvatar'] as const
const freshForMs = 10 * 60_000

interface OwnAvatar {
  /** Empty while there is no picture. */
  src: string
  refresh(): void
}

export function useOwnAvatar(enabled = true): OwnAvatar {
  const watched = useAvatarSubscription(ownAvatarPath, enabled)
  const { data, refetch } = useQuery({
    queryKey: ownAvatarKey,
    queryFn: ({ signal }) => fetchOwnAvatar(signal),
    enabled: watched,
    staleTime: freshForMs,
    retry: shouldRetryCollaborationQuery,
    retryDelay: collaborationQueryRetryDelay,
    retryOnMount: false,
  })
  return { src: useObjectUrl(enabled ? data : null), refresh: () => void refetch() }
}
