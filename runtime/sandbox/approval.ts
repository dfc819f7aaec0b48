import type { ApprovalDecision } from '../../common/runtime/index.ts'
import { isRecord } from '../../lib/pure/records.ts'
import type { ToolContext } from '../tools/tool.ts'
import { ClientRefusal } from '../wire/client-refusal.ts'

type Question = { itemId: string; reason: string } & ({ command: string; cwd: string } | { command?: never })

const availableDecisions: ApprovalDecision[] = ['accept', 'decline', 'cancel']

const refusals = {
  cannotAsk:
    'Not done: this needs more than the permissions of this task allow, and they cannot be extended. ' +
    'Do what is possible within them, and tell the user what was not.',
  declined:
    'Not done: the user did not approve it. Do not reach the same end in another way. ' +
    'Go on without it, or ask the user how to proceed.',
}

/**
 * Asks the user to allow a command, or else a file change, that goes beyond the turn's sandbox.
 * Returns nothing when they did, else what the model should be told. Only a plain "accept" is a yes.
 */
export async function refusalOf(context: ToolContext, question: Question): Promise<string | undefined> {
  if (context.permissions.approvalPolicy === 'never') return refusals.cannotAsk
  try {
    const answer = await ask(context, question)
    const decision = isRecord(answer) ? answer.decision : undefined
    if (decision === 'accept') return undefined
    if (decision === 'cancel') context.interruptTurn()
    return refusals.declined
  } catch (error) {
    if (!(error instanceof ClientRefusal)) throw error
    return error.needsParent ? error.message : refusals.declined
  }
}

function ask(context: ToolContext, question: Question): Promise<unknown> {
  return question.command === undefined
    ? context.ask('item/fileChange/requestApproval', { ...question, availableDecisions }, 'waitingOnApproval')
    : context.ask('item/commandExecution/requestApproval', { ...question, availableDecisions }, 'waitingOnApproval')
}
