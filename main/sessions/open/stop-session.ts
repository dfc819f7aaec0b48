/*
 * Stops what a session is doing and keeps a receipt of how that went. The request is recorded and
 * the queue paused before the connection's answer is awaited; the answer then marks the request as
 * confirmed or not. A recovery that belongs to the connection is cancelled on the way, and told
 * once the stop is confirmed.
 */
import { type CancelRequest, type ExecutionReceipt, pauseQueue, pauseReasons } from '../../../common/workbench/index.ts'
import { type AgentConnection, applyCancelResult, recordCancelRequest } from '../../agent/index.ts'
import { composerOf } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import { currentSessionId, setReceipt } from '../state/desktop-state.ts'

/** Runs beside the queue, so that it overtakes a send. Stops of one session that overlap are one stop. */
export async function stopNow(context: SessionContext, sessionId: string): Promise<void> {
  const id = currentSessionId(context.data, sessionId)
  const connection = context.runtimes.get(id) ?? (await context.getRuntime(id))
  await context.stops.run(`${context.owner}\0${id}`, () => stop(context, connection))
}

async function stop(context: SessionContext, connection: AgentConnection): Promise<void> {
  const { data, stopVersions, events } = context
  // Asked anew after every wait: a draft that is being started gets its thread's id meanwhile.
  const id = () => context.idOf(connection) ?? ''
  const fence = context.fence('SESSION_CHANGED', '账号或会话已变化。', () => [Boolean(id())])
  await fence.checkAccount()

  stopVersions.set(id(), (stopVersions.get(id()) ?? 0) + 1)
  const request = cancelRequestFor(context, connection, data.sessionExecutions?.[id()])
  // Recorded ahead of the stop itself, so that the request is on the receipt even if no answer
  // comes.
  setReceipt(data, id(), recordCancelRequest(data.sessionExecutions?.[id()], request))
  pauseQueue(composerOf(data, id()), pauseReasons.stopped)
  const coordinator = context.recoveries.get(connection)?.coordinator
  coordinator?.cancel().catch(context.report)
  context.saveInBackground()

  const settle = (result: Parameters<typeof applyCancelResult>[2]) =>
    setReceipt(data, id(), applyCancelResult(data.sessionExecutions?.[id()], request.id, result))
  // Not awaited yet, so that listeners hear of the request while the connection is still stopping.
  const stopping = connection.stop(true)
  events.emit('change')
  try {
    await stopping.catch(error => {
      // Once the fence is broken, the receipt may belong to another account or session, so it is
      // left alone.
      if (fence.holds) settle({ confirmed: false })
      throw error
    })
    fence.check()
    settle({ confirmed: true, status: connection.state.status, endedAt: context.clock.now() })
    if (coordinator) await fence.after(coordinator.confirmStopped())
    // Reached only after a confirmed stop. A failed one keeps the entry.
    delete data.pending[id()]
  } finally {
    if (fence.holds) context.saveInBackground()
    events.emit('change')
  }
}

/** Stopping again what wasn't confirmed is still the same request. */
function cancelRequestFor(
  { clock, newId }: SessionContext,
  { state, executionRequestId }: AgentConnection,
  receipt: ExecutionReceipt | undefined,
): Omit<CancelRequest, 'status'> {
  const turnId = state.turnId ?? receipt?.turnId
  const requestId = executionRequestId ?? receipt?.requestId
  const last = receipt?.cancelRequest
  // A stored request without a `requestId` is compared by its turn alone. If the uncertain one was
  // for turn `t1`, another stop of `t1` keeps its id and time, and a stop of `t2` gets new ones.
  const isRepeat = last?.status === 'uncertain' && last.turnId === turnId && (last.requestId ?? requestId) === requestId
  const { id, requestedAt } = isRepeat ? last : { id: newId(), requestedAt: clock.now() }
  return { id, turnId, requestId, requestedAt }
}
