import { isActiveStatus, isRecovering } from '../../../common/conversation/index.ts'
import { hasCode } from '../../../common/errors/index.ts'
import { pauseReasons, type QueueItem } from '../../../common/workbench/index.ts'
import { dispatch } from './dispatch.ts'
import type { QueueHost } from './queue-host.ts'
import { nextToDrain } from './send-rules.ts'
import { commit, composerOf } from './session-records.ts'

/**
 * For a session whose turn has ended, or with `drain` for one that may be free since. It waits for its place among the
 * operations that change sessions.
 */
export function schedule(host: QueueHost, sessionId: string, proceed = drainAfterTurn): Promise<void> {
  const { owner } = host
  return host.queue.run(async () => {
    const state = host.runtimes.get(sessionId)?.state
    if (!owner || owner !== host.owner || !state || isRecovering(state.recovery)) return
    try {
      await proceed(host, sessionId)
      for (const other of Object.keys(host.data.cloudQueues ?? {})) {
        if (other !== sessionId) await drain(host, other)
      }
    } finally {
      host.events.emit('change')
    }
  })
}

/** Only after a turn that went well does the next message go by itself. */
export async function drainAfterTurn(host: QueueHost, sessionId: string): Promise<void> {
  const { status, recovery } = host.runtimes.get(sessionId)?.state ?? {}
  if (isRecovering(recovery)) return
  if (status === 'failed') return holdBack(host, sessionId, pauseReasons.turnFailed)
  if (status === 'interrupted') return holdBack(host, sessionId, pauseReasons.turnInterrupted)
  return drain(host, sessionId)
}

/** Sends the head of the queue, if it may go by itself now. */
export async function drain(host: QueueHost, sessionId: string): Promise<void> {
  const head = drainableHead(host, sessionId)
  if (!head) return
  const isAttended = host.data.sessionId === sessionId || host.data.cloudQueues?.[sessionId]
  if (!isAttended) return holdBack(host, sessionId, pauseReasons.notOpen)
  await dispatch(host, sessionId, head).catch(error => {
    if (!hasCode(error, 'ANSWER_UNCERTAIN', 'QUEUE_UNCERTAIN')) throw error
    // Nobody asked for this very send, so only the queue can tell why the message waits.
    return holdBack(host, sessionId, error.message)
  })
}

export function drainableHead(host: QueueHost, sessionId: string): QueueItem | undefined {
  const connection = host.runtimes.get(sessionId)
  const queue = composerOf(host.data, sessionId)
  if (!connection || queue.items.length === 0) return undefined
  const cloud = host.data.cloudQueues?.[sessionId] && {
    hasAccess: host.cloudQueueAccess.get(sessionId)?.() ?? false,
    isAnotherSessionBusy: [...host.runtimes].some(
      ([id, { state }]) => id !== sessionId && (isActiveStatus(state.status) || hasActiveChild(host, id)),
    ),
  }
  return nextToDrain({
    queue,
    state: connection.state,
    hasPendingMark: Boolean(host.data.pending[sessionId]),
    hasActiveChild: hasActiveChild(host, sessionId),
    cloud,
  })
}

function hasActiveChild(host: QueueHost, sessionId: string): boolean {
  return host.agentTreeOf(sessionId)?.nodes.some(({ status }) => isActiveStatus(status)) ?? false
}

function holdBack(host: QueueHost, sessionId: string, reason: string): Promise<void> {
  const queue = composerOf(host.data, sessionId)
  if (queue.items.length > 0) queue.paused = reason
  return commit(host, queue)
}
