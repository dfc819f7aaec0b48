import type { CheckedParams, TurnRecovery, TurnStatus } from '../../common/runtime/index.ts'
import type { Core } from '../core.ts'
import type { RequestHandlers } from '../extension.ts'
import { unansweredCalls } from '../model/conversation.ts'
import type { LoadedThreads } from '../threads/loaded-threads.ts'
import type { TurnRunner } from './turn-runner.ts'

interface Situation {
  action: CheckedParams<'turn/recover'>['action']
  status: TurnStatus
  runsHere: boolean
  isLatest: boolean
  hasOpenCall: boolean
}

function decide({ action, status, runsHere, isLatest, hasOpenCall }: Situation): TurnRecovery | 'continue' {
  if (status === 'inProgress') return { state: runsHere ? 'running' : 'unavailable' }
  if (status === 'completed') return { state: 'completed' }
  if (action === 'check' || !isLatest) return { state: 'stopped' }
  // Only the user, who has seen the stop, may go on past a failure or a call whose outcome nobody knows.
  if (action === 'resumeAfterStop') return 'continue'
  if (status === 'failed') return { state: 'stopped' }
  return hasOpenCall ? { state: 'blocked', reason: 'TOOL_RESULT_OR_APPROVAL_UNCONFIRMED' } : 'continue'
}

/** What a client asks after it lost a process. */
export function recoveryRequests({ store }: Core, runner: TurnRunner, loaded: LoadedThreads): RequestHandlers {
  return {
    'turn/receipt': ({ threadId, clientUserMessageId }) => {
      const message = store.items.findUserMessage(store.threads.read(threadId).id, clientUserMessageId)
      if (!message) return { state: 'rejected' }
      const { itemId, turnId } = message
      const isUnheard = store.conversations.inbox(threadId).some(mail => mail.itemId === itemId)
      return { state: isUnheard && !store.turns.running(threadId) ? 'pending' : 'accepted', turnId }
    },

    'turn/recover': ({ threadId, turnId, generation, action }) => {
      const thread = loaded.read(threadId)
      const turn = turnId ? store.turns.find({ threadId, turnId }) : undefined
      if (!turn) return { state: 'ready' }
      if (generation < turn.recoveryGeneration) return { state: 'superseded' }
      store.turns.noteRecoveryGeneration(turn, generation)
      const decision = decide({
        action,
        status: turn.record.status,
        runsHere: runner.find(threadId) !== undefined,
        isLatest: store.turns.latest(threadId)?.turnId === turnId,
        hasOpenCall: unansweredCalls(store.conversations.read(threadId)).length > 0,
      })
      if (decision !== 'continue') return decision
      runner.recover(thread, turn)
      return { state: 'running' }
    },
  }
}
