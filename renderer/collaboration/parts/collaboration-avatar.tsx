/*
 * Draws one person's picture and puts off fetching it until the element comes near the visible
 * area. An IntersectionObserver on the outer span yields a flag, which goes with the normalized
 * path into useAvatarSubscription, and what that returns switches the query on or off. The query's
 * data becomes an object URL for the Avatar, which is given the name as well.
 */
import { useQuery } from '@tanstack/react-query'
import { type ComponentProps, useEffect, useRef, useState } from 'react'
import {
  avatarQueryOptions,
  loadCollaborationAvatar,
  normalizeServicePath,
  useAvatarSubscription,
  useObjectUrl,
} from '../../base/index.ts'
import { Avatar, classNames } from '../../ui/index.ts'
import './parts.css'

const nearMargin = '100px'

interface CollaborationAvatarProps extends Pick<ComponentProps<typeof Avatar>, 'size' | 'shape'> {
  name: string | null | undefined
  avatarPath?: string | null
  self?: boolean
  compact?: boolean
}

/** Its picture is loaded, and watched for changes, only while it is near the screen. */
export function CollaborationAvatar({ name, avatarPath, self, compact, size, shape }: CollaborationAvatarProps) {
  // The normalized path is part of the query key, so avatars whose paths normalize alike share one
  // cached picture.
  const path = normalizeServicePath(avatarPath)
  const [ref, isNear] = useIsNearScreen()
  const { data } = useQuery({
    ...avatarQueryOptions,
    queryKey: ['app', 'collaborationAvatar', path],
    queryFn: ({ signal }) => loadCollaborationAvatar(path, signal),
    enabled: useAvatarSubscription(path, isNear),
  })
  return (
    <span
      ref={ref}
      className={classNames('collaboration-avatar', self ? 'is-self' : 'is-teal', compact && 'is-compact')}
      aria-hidden="true"
      onContextMenu={event => event.preventDefault()}
    >
      <Avatar
        name={self ? '我' : name || '?'}
        src={useObjectUrl(data)}
        size={size ?? (compact ? 32 : 36)}
        shape={shape}
      />
    </span>
  )
}

function useIsNearScreen() {
  const ref = useRef<HTMLSpanElement>(null)
  const [isNear, setNear] = useState(false)
  useEffect(() => {
    // Entries come in the order they were observed, so the last holds the newest state.
    const observer = new IntersectionObserver(entries => setNear(entries.at(-1)?.isIntersecting ?? false), {
      rootMargin: nearMargin,
      // The list scrolls, and the root's margin alone doesn't reach into it.
      scrollMargin: nearMargin,
    })
    if (ref.current) observer.observe(ref.current)
    // Without this the observer would go on reporting to an unmounted component.
    return () => observer.disconnect()
  }, [])
  return [ref, isNear] as const
}
