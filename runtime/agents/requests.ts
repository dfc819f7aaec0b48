/*
 * Lets the client message, task or interrupt an agent directly, without the model. A request is
 * checked against the tree and then looked up by its client action id. A new action is carried out
 * while its receipt is saved at each change of status; a known one is answered with the saved
 * receipt. Clients can also read a receipt later, for example after losing the response.
 */
import type { CheckedParams, ControlReceipt } from '../../common/runtime/index.ts'
import type { Core } from '../core.ts'
import type { RequestHandlers } from '../extension.ts'
import type { StoredThread } from '../store/threads.ts'
import { RpcError } from '../wire/rpc-error.ts'
import type { AgentTree } from './agent-tree.ts'

type Control = CheckedParams<'agent/control'>
type Status = ControlReceipt['status']

/** The client's own hand on the agents of a tree. An action is carried out once, however often it is sent. */
export function agentRequests({ store, log }: Core, agents: AgentTree): RequestHandlers {
  const { threads, turns, controlReceipts } = store

  // The root itself can be interrupted but not sent input. Other targets must be its direct
  // children, so an agent further down is refused. Messages and follow-ups need at least one input
  // part.
  function targetOf({ rootThreadId, targetThreadId, operation, input }: Control): StoredThread {
    const target = threads.read(targetThreadId)
    const isInTree =
      targetThreadId === rootThreadId ? operation === 'interrupt' : target.parentThreadId === rootThreadId
    if (!isInTree) throw new RpcError('AGENT_NOT_IN_TREE')
    if (operation !== 'interrupt' && input.length === 0) throw new RpcError(`A ${operation} needs input`)
    return target
  }

  async function carryOut(control: Control, target: StoredThread, note: (status: Status) => void): Promise<void> {
    const { operation, expectedTurnId, input } = control
    const running = turns.running(target.id)
    // The client acted on a turn that another has followed since.
    if (expectedTurnId && running && running.turnId !== expectedTurnId) return note('failed')
    if (operation === 'message') return note(agents.steer(target, input) ? 'submitted' : 'failed')
    // followUp also gets `note`, so that AgentTree can move the receipt on by itself. Its
    // immediate answer is recorded here.
    if (operation === 'followup') return note(agents.followUp(target, input, note))
    // Saved before the await, so a client that reads the receipt during the interrupt sees that it
    // is under way.
    note('stopping')
    await agents.interrupt(target.id)
    // What still runs now runs in another process.
    const isRunning = [target, ...threads.childrenOf(target.id)].some(({ id }) => turns.running(id))
    // One turn still running, of the target or of a direct child, makes the whole action 'failed'.
    note(isRunning ? 'failed' : 'stopped')
  }

  return {
    'agent/capabilities/read': () => ({
      protocolVersion: 1,
      observesChildren: true,
      controlOperations: ['message', 'followup', 'interrupt'],
    }),

    'agent/control': async control => {
      const { rootThreadId, targetThreadId, clientActionId } = control
      const target = targetOf(control)
      const known = controlReceipts.find(rootThreadId, clientActionId)
      // An action id belongs to one target within a root. Using it again for another is an error,
      // because the saved receipt would describe the wrong agent.
      if (known && known.targetThreadId !== targetThreadId) throw new RpcError('AGENT_ACTION_CONFLICT')
      if (known) return { receipt: known }

      const receipt: ControlReceipt = { clientActionId, targetThreadId, status: 'accepted' }
      // Changes the one receipt object and saves it, so the response carries the latest status
      // reached by the time it is sent.
      const note = (status: Status) => {
        receipt.status = status
        controlReceipts.save(rootThreadId, receipt)
      }
      // Recorded before the work starts and with no await since the lookup, so a repeat that
      // arrives during the work finds this receipt and does not act again.
      note('accepted')
      // A failure of the work itself ends in the receipt and the log, not in an error to the
      // client. Errors from the checks above still reach it as such.
      await carryOut(control, target, note).catch(error => {
        log('agent-control-failed', { error })
        note('failed')
      })
      return { receipt }
    },

    'agent/control/read': ({ rootThreadId, clientActionId }) => ({
      receipt: controlReceipts.find(rootThreadId, clientActionId) ?? null,
    }),
  }
}
