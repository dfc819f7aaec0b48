/*
 * Answers the requests to start, steer and interrupt a turn so that a client may repeat them
 * without doing the work twice. Start and steer look for the message by its client id first, and
 * only an unknown one goes to the runner, by way of submit. Interrupt asks the runner for a turn
 * of this process and otherwise judges by the stored record.
 */
import { type CheckedParams, rpcErrorCodes } from '../../common/runtime/index.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { Core } from '../core.ts'
import type { RequestHandlers } from '../extension.ts'
import type { StoredTurn } from '../store/turns.ts'
import type { LoadedThreads } from '../threads/loaded-threads.ts'
import { turnSettingsOf } from '../threads/settings.ts'
import { RpcError } from '../wire/rpc-error.ts'
import type { TurnRunner } from './turn-runner.ts'

export function turnRequests(core: Core, runner: TurnRunner, loaded: LoadedThreads): RequestHandlers {
  const { config, store, connection } = core

  /** The client sends a message again under the same id when it missed our answer. */
  function findTurnWith({ threadId, clientUserMessageId }: CheckedParams<'turn/start' | 'turn/steer'>) {
    // Without a client id a repeat can't be recognised, and the message counts as new.
    const known = clientUserMessageId && store.items.findUserMessage(threadId, clientUserMessageId)
    return known ? store.turns.read({ threadId, turnId: known.turnId }) : undefined
  }

  /** After the answer, because only then does the client wait for the end of this turn. */
  function repeatEnd({ threadId, record }: StoredTurn): void {
    // A turn in progress has yet to report its end, so there is nothing to repeat.
    if (record.status !== 'inProgress') {
      setImmediate(() => connection.notify('turn/completed', { threadId, turn: record }))
    }
  }

  return {
    'turn/start': params => {
      const thread = loaded.read(params.threadId)
      const known = findTurnWith(params)
      // Comes before the checks below, so a message that was accepted once gets its turn back even
      // if no model is configured any more.
      if (known) {
        repeatEnd(known)
        return { turn: known.record }
      }
      if (thread.parentThreadId) throw new RpcError('A sub-agent takes its tasks through agent/control')
      const settings = turnSettingsOf(thread.settings, params, config)
      if (!config.provider || !settings.model) throw new RpcError('No model is configured')
      return { turn: submit(() => runner.start(thread, settings, messageOfParams(params), null)) }
    },

    'turn/steer': params => {
      const key = { threadId: loaded.read(params.threadId).id, turnId: params.expectedTurnId }
      // A repeated steer gets the same empty answer, but the message isn't handed over again.
      if (!findTurnWith(params)) submit(() => runner.steer(key, messageOfParams(params)))
      return {}
    },

    'turn/interrupt': async key => {
      // The ids are compared because the thread may by now be running a later turn, which a late
      // interrupt must not stop.
      if (runner.find(key.threadId)?.key.turnId === key.turnId) {
        await runner.interrupt(key.threadId)
        return {}
      }
      const turn = store.turns.find(key)
      if (!turn) throw new RpcError(`turn not found: ${key.turnId}`)
      if (turn.record.status === 'inProgress') throw new RpcError(`turn runs in another process: ${key.turnId}`)
      repeatEnd(turn)
      return {}
    },
  }
}

const messageOfParams = ({ clientUserMessageId, input }: CheckedParams<'turn/start' | 'turn/steer'>) => ({
  clientId: clientUserMessageId ?? null,
  input,
})

/** A write that fails may have got as far as the history, so the client must ask for the receipt. */
function submit<Result>(storeMessage: () => Result): Result {
  try {
    return storeMessage()
  } catch (error) {
    // An RpcError is a definite refusal and passes unchanged. Anything else leaves open whether
    // the message was stored, and gets the code that says so.
    throw error instanceof RpcError ? error : new RpcError(messageOf(error), rpcErrorCodes.submissionUnknown)
  }
}
