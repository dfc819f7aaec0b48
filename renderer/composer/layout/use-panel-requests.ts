import { useState } from 'react'
import { useStableCallback } from '../../base/index.ts'

/** Counts for the `SubAgentSplitView` how often the user has chosen a sub-agent in the conversation. */
export function usePanelRequests(select: (threadId: string) => Promise<void>) {
  const [panelRequests, setPanelRequests] = useState(0)
  const openAgent = useStableCallback(async (threadId: string) => {
    await select(threadId)
    setPanelRequests(count => count + 1)
  })
  return { panelRequests, openAgent }
}
