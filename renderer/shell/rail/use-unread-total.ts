import { useEffect, useEffectEvent, useState } from 'react'
import { endAll, onWindowEvent } from '../../base/index.ts'
import { CollaborationApi, startCollaborationPoller } from '../../collaboration/index.ts'

const pollEveryMs = 30_000
const firstPollMs = 500

/** Asked of the service while the window is visible, and taken from the messenger whenever that knows better. */
export function useUnreadTotal(signedIn: boolean, isMessengerShown: boolean): number {
  const [total, setTotal] = useState(0)
  const initialDelayMs = useEffectEvent(() => (isMessengerShown ? pollEveryMs : firstPollMs))

  useEffect(() => {
    if (!signedIn) return
    let news = 0
    async function poll(signal: AbortSignal): Promise<void> {
      const newsBefore = news
      const { message_unread_total: read } = await CollaborationApi.unreadSummary(signal)
      // What the messenger has said meanwhile is newer than this read.
      if (typeof read === 'number' && news === newsBefore) setTotal(read)
    }
    const poller = startCollaborationPoller(poll, pollEveryMs, { initialDelayMs: initialDelayMs() })
    return endAll(
      poller,
      onWindowEvent('vir:collaboration-unread-changed', ({ total: told = Number.NaN } = {}) => {
        news++
        if (Number.isFinite(told)) setTotal(told)
        else poller.refresh()
      }),
    )
  }, [signedIn])

  return signedIn ? Math.max(0, total) : 0
}
