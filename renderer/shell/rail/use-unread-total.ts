import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import * as v from 'valibot'
import { DesktopRequestClient, onWindowEvent } from '../../base/index.ts'

const queryKey = ['app', 'unreadTotal']
const pollEveryMs = 30_000

// An answer without a total counts as a failed read, which leaves the last total.
const summarySchema = v.object({ message_unread_total: v.number() })

async function readUnreadTotal({ signal }: { signal: AbortSignal }): Promise<number> {
  const summary = await DesktopRequestClient.get('/v1/collaboration/unread-summary', { signal })
  return v.parse(summarySchema, summary).message_unread_total
}

/** Asked of the service while the window is visible, and taken from the messenger whenever that knows better. */
export function useUnreadTotal(signedIn: boolean): number {
  const client = useQueryClient()
  const { data = 0 } = useQuery({
    queryKey,
    queryFn: readUnreadTotal,
    enabled: signedIn,
    refetchInterval: pollEveryMs,
    retry: false,
  })

  useEffect(
    () =>
      onWindowEvent('vir:collaboration-unread-changed', async ({ total = Number.NaN } = {}) => {
        // A read that is on its way is older than this news.
        await client.cancelQueries({ queryKey })
        if (Number.isFinite(total)) client.setQueryData(queryKey, total)
        else await client.invalidateQueries({ queryKey })
      }),
    [client],
  )

  return signedIn ? Math.max(0, data) : 0
}
