import { isActiveStatus } from '../../../common/conversation/index.ts'
import type { RuntimeThread, RuntimeTurn } from '../../../common/runtime/index.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'
import { forEachConcurrently } from '../../../lib/pure/waiting/for-each-concurrently.ts'
import { reconcileExecutionReceipt } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'
import { setReceipt } from '../state/desktop-state.ts'

const requestsAtOnce = 6
/** More than anybody has: lists that go through all sessions would else read each one anew every time. */
const maxEntries = 50_000

/** A thread's `updatedAt` also moves when it is renamed or opened. The lists go by its last turn instead. */
export class SessionActivity {
  private readonly cache = new Map<string, { stamp: number; time: number }>()

  constructor(private readonly context: SessionContext) {}

  /** The same threads in the same order, with the time of their last activity as `updatedAt`. */
  async rows(threads: RuntimeThread[]): Promise<RuntimeThread[]> {
    const fence = this.context.fence()
    const rows = [...threads]
    await forEachConcurrently([...threads.entries()], requestsAtOnce, async ([index, thread]) => {
      const time = await fence.after(this.lastTurnTime(thread))
      rows[index] = { ...thread, updatedAt: latestActivity(this.context, thread.id, time) }
    })
    return rows
  }

  private async lastTurnTime(thread: RuntimeThread): Promise<number> {
    const key = JSON.stringify([this.context.owner, thread.id])
    const stamp = Number.isFinite(thread.updatedAt) ? Math.max(thread.updatedAt, 0) : 0
    const cached = this.cache.get(key)
    if (cached?.stamp === stamp) return cached.time
    try {
      const turn = await this.readLastTurn(thread)
      const time = Math.max(turn?.startedAt ?? 0, (turn?.status === 'completed' && turn.completedAt) || 0)
      keepNewest(this.cache, key, { stamp, time: time || thread.createdAt }, maxEntries)
      return time || thread.createdAt
    } catch {
      // A list in a slightly older order is better than none.
      return cached?.time ?? thread.createdAt
    }
  }

  /** It also tells what became of an execution that nobody watched to its end. */
  private async readLastTurn({ id, status }: RuntimeThread): Promise<RuntimeTurn | undefined> {
    const { context } = this
    const { data } = context
    const knownVersion = data.sessionExecutions?.[id]?.version ?? 0
    const query = { threadId: id, limit: 1, sortDirection: 'desc', itemsView: 'notLoaded' } as const
    const [turn] = (await context.request('thread/turns/list', query)).data
    if (isActiveStatus(context.runtimes.get(id)?.state.status)) return turn

    const stored = data.sessionExecutions?.[id]
    const receipt = reconcileExecutionReceipt(stored, knownVersion, turn, !turn && status?.type !== 'active')
    if (receipt !== stored) {
      setReceipt(data, id, receipt)
      context.saveSoon()
    }
    return turn
  }
}

/** In seconds: the given time, or a later one that only this computer knows of yet. */
export function latestActivity({ data, runtimes }: SessionContext, sessionId: string, time: number): number {
  let latestMs = 0
  for (const { status, startedAt, completedAt } of Object.values(runtimes.get(sessionId)?.state.turnTimings ?? {})) {
    latestMs = Math.max(latestMs, startedAt ?? 0, (status === 'completed' && completedAt) || 0)
  }
  return Math.max(time || 0, data.userMessageTimes?.[sessionId] ?? 0, latestMs / 1000)
}
