import type { CheckedParams, TurnRecovery, TurnStatus } from '../../common/runtime/index.ts'
import type { Core } from '../core.ts'
import type { RequestHandlers } from '../extension.ts'
import { unansweredCalls } from '../model/conversation.ts'
import type { TurnKey } from '../store/turns.ts'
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

/** What was open when a process ended is among a turn's last items. Older ones may not be loaded in the client. */
const repeatedItemsWithin = 30

/**
 * A client that saw an item begin shows it as running until it hears of its end, whatever the history says. The very
 * last item may have ended in time to be stored, but not to be told.
 */
function tellCutOffItems({ store, connection }: Core, { threadId, turnId }: TurnKey): void {
  const { data } = store.items.list({ threadId, turnId, limit: repeatedItemsWithin, sortDirection: 'desc' })
  const untold = data.filter(({ item }, index) => index === 0 || item.status === 'interrupted')
  for (const { item } of untold.reverse()) connection.notify('item/completed', { threadId, turnId, item })
}

/** What a client asks after it lost a process. */
export function recoveryRequests(core: Core, runner: TurnRunner, loaded: LoadedThreads): RequestHandlers {
  const { store } = core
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
      const isLatest = store.turns.latest(threadId)?.turnId === turnId
      if (isLatest && turn.record.status !== 'inProgress') tellCutOffItems(core, turn)
      const decision = decide({
        action,
        status: turn.record.status,
        runsHere: runner.find(threadId) !== undefined,
        isLatest,
        hasOpenCall: unansweredCalls(store.conversations.read(threadId)).length > 0,
      })
      if (decision !== 'continue') return decision
      runner.recover(thread, turn)
      return { state: 'running' }
    },
  }
}
