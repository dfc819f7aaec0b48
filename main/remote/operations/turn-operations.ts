/*
 * Lets a remote client act on a turn in progress: settle an approval, answer a question or stop
 * the turn. Each function first checks that the turn the client names is still the current one,
 * then that the thing it acts on is still open, and only then begins the effect. A late tap
 * therefore fails with an error that asks for a refresh, and does not touch a newer turn.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isHitlOpen } from '../../../common/questions/index.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { type AgentConnection, isAnswerTo } from '../../agent/index.ts'
import { stopNow } from '../../sessions/index.ts'
import { newestTurns } from '../reads/thread-page.ts'
import type { ScopedSession } from '../workspace/remote-access.ts'
import type { OperationStep } from './operation-step.ts'

const decisions: unknown[] = ['accept', 'decline', 'cancel']

export async function approve(step: OperationStep, { id }: ScopedSession, connection: AgentConnection) {
  const { approval_id, decision } = step.operation
  requireTurn(step, connection.state.turnId)
  // Compared as strings, so a runtime id of 7 matches a client's '7'. The runtime's own id is what
  // gets sent on.
  const approval = connection.state.approvals.find(it => String(it.id) === String(approval_id))
  // The decision must be one of the three above and also one that this approval offers.
  if (!decision || !decisions.includes(decision) || !approval?.decisions.includes(decision)) {
    throw new DesktopError('REMOTE_APPROVAL_STALE', '审批已处理，请刷新会话。')
  }
  step.beginEffect()
  await step.after(connection.approve({ id: approval.id, decision }))
  return { session_id: id }
}

export async function answerQuestion(step: OperationStep, { id }: ScopedSession, connection: AgentConnection) {
  const { operation_id, turn_id, question_key: key = '', answers } = step.operation
  requireTurn(step, connection.state.turnId)
  const question = connection.state.interactions?.hitl?.[key]
  if (!question || question.turnId !== turn_id || !isHitlOpen(question) || question.status === 'uncertain') {
    throw new DesktopError('REMOTE_QUESTION_STALE', '提问已处理，请刷新会话。')
  }
  // The broker refuses without a code, which would leave the client in doubt about an answer that went nowhere.
  if (!isAnswerTo(question.input, answers)) throw invalidInput('请回答全部问题。')
  // An operation's id may be longer than a submission's, and may hold an underscore.
  const submissionId = `cloud-${/^[a-zA-Z0-9-]{1,94}$/.test(operation_id) ? operation_id : sha256Hex(operation_id)}`
  step.beginEffect()
  await step.after(connection.hitl.action({ key, operation: 'submit', answers, submissionId }))
  return { session_id: id }
}

export async function stopTurn(step: OperationStep, { id, thread }: ScopedSession, { state }: AgentConnection) {
  // Without a live turn the newest one in the history is compared. A draft has no thread, so it
  // has no turn and is refused.
  requireTurn(step, state.turnId ?? (thread && (await newestTurns(step.context, id))[0]?.id))
  step.beginEffect()
  await stopNow(step.context, id)
  return { session_id: id }
}

function requireTurn({ operation }: OperationStep, turnId: string | null | undefined): void {
  if (!turnId || turnId !== operation.turn_id)
    throw new DesktopError('REMOTE_TURN_CHANGED', '该轮次已结束，请刷新会话。')
}
