import type { ContextUsage } from '../../../common/conversation/index.ts'
import type { AgentConnection } from '../../agent/index.ts'
import type { DesktopState, SessionContext } from '../../sessions/index.ts'

/** The runtime tells the usage only while a turn runs, and a cloud computer is often started just to be read. */
export function keepContextUsage({ data, saveSoon }: SessionContext, { state }: AgentConnection): void {
  const { threadId, turnId, contextUsage: usage } = state
  if (!threadId || !usage || usage.stale) return
  const kept = data.remoteContextUsage?.[threadId]
  if (kept?.turnId === turnId && kept.used === usage.used && kept.window === usage.window) return
  data.remoteContextUsage ??= {}
  data.remoteContextUsage[threadId] = { ...usage, turnId }
  saveSoon()
}

export function storedContextUsage(data: DesktopState, sessionId: string): ContextUsage | undefined {
  const kept = data.remoteContextUsage?.[sessionId]
  return kept && { used: kept.used, window: kept.window, percent: kept.percent, stale: true }
}
