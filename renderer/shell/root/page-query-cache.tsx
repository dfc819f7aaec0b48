/*
 * Gives the pages below it a query client of their own and marks avatars as stale when the desktop
 * reports a change. The client lasts as long as this component is mounted.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { type ReactNode, useEffect, useState } from 'react'
import { ownAvatarPath } from '../../../common/collaboration/index.ts'
import { ownAvatarKey } from '../../base/index.ts'

// The browser's idea of being offline says nothing of a service in the same building.
const queries = { retry: 1, refetchOnWindowFocus: false, networkMode: 'always', refetchOnReconnect: true } as const

/** The service reads of one account revision. */
export function PageQueryCache({ revision, children }: { revision: number; children: ReactNode }) {
  // A new `revision` alone wouldn't replace the client. That takes a new mount, which the key in
  // `AppRoot` brings about.
  const [client] = useState(() => new QueryClient({ defaultOptions: { queries } }))

  useEffect(() => () => client.clear(), [client])
  useEffect(
    () =>
      window.desktop.onAvatarsChanged(change => {
        if (change.revision !== revision) return
        for (const queryKey of change.paths.flatMap(avatarKeys)) {
          void client.invalidateQueries({ queryKey, exact: true })
        }
      }),
    [client, revision],
  )

  return <QueryClientProvider client={client}>{children}</QueryClientProvider>
}

/**
 * The user's own avatar is cached under two keys, and both must be invalidated or one view keeps
 * the old picture.
 */
function avatarKeys(path: string): (readonly string[])[] {
  const key = ['app', 'collaborationAvatar', path]
  return path === ownAvatarPath ? [key, ownAvatarKey] : [key]
}
