/*
 * Handles the user's answers to questions that the agent asked without waiting for a reply. The
 * record of an answer lives in the connection's interactions and is changed in place by drafting,
 * sending and checking alike. A submit saves the answers, looks for obstacles, marks the record as
 * `sending` and then steers the running turn or starts a new one. If the outcome stays unknown,
 * the record is locked as `uncertain` until a check of the history or the receipt settles it.
 */
import { emptyInteractions, maxMessageLength, type TurnInput } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { type AsyncAnswerRecord, isAnswerInDoubt, markAnswered, markRefused } from '../../../common/questions/index.ts'
import type { AsyncQuestion } from '../../../common/runtime/index.ts'
import { isQueueItemLocked, type WorkbenchRequestOf } from '../../../common/workbench/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { asyncAnswerText, checkAsyncAnswers, wasNotSubmitted } from '../../agent/index.ts'
import type { QueueHost, SendingConnection } from './queue-host.ts'
import { isBetweenStates } from './send-rules.ts'
import { SessionFence } from './session-fence.ts'
import { composerOf, hasAnswerInDoubt, hasFreeSlot, isOpenForInput } from './session-records.ts'

const maxAnswerLength = 20_000
const inDoubt = { status: 'uncertain', error: '发送结果未确认，请核对历史，暂不重复发送。' } as const

interface Answer {
  host: QueueHost
  fence: SessionFence
  sessionId: string
  connection: SendingConnection
  questions: AsyncQuestion[]
  record: AsyncAnswerRecord
}

/** Drafts, sends or checks the answer to questions that the agent asked without waiting. */
export async function asyncAnswer(host: QueueHost, request: WorkbenchRequestOf<'asyncAnswer'>): Promise<void> {
  const { sessionId, itemId, operation, answers } = request
  // The declared type does not bind a request at run time.
  if (!['draft', 'submit', 'reconcile'].includes(operation)) throw invalidInput('无效答复操作。')
  // The last keystrokes may arrive after the user has left the session.
  const isLateDraft = operation === 'draft' && host.runtimes.has(sessionId)
  if (!isLateDraft && !isOpenForInput(host, sessionId)) {
    throw new DesktopError('INVALID_THREAD', '请切回未归档的对应会话。')
  }
  const fence = new SessionFence(host)
  const connection = await fence.after(host.getRuntime(sessionId))
  const answer = { host, fence, sessionId, connection, ...answerTo(connection, itemId) }
  const { record, questions } = answer

  // Comes before the lock below, since locked answers are the ones that need a check.
  if (operation === 'reconcile') return settle(answer)
  if (record.status === 'answered' || isAnswerInDoubt(record)) {
    throw new DesktopError('ANSWER_LOCKED', '答复已提交或等待核对，不能重复发送。')
  }
  // A submit without answers sends those already in the record.
  if (answers !== undefined) record.answers = checkDraft(questions, answers)
  if (operation === 'submit') return submit(answer)
  record.status = 'draft'
  delete record.error
}

/** Marks the answer as sent when the conversation or the runtime's history shows its message. */
export async function reconcileAnswer(
  host: Pick<QueueHost, 'persist'>,
  connection: Pick<SendingConnection, 'hasUserMessage'>,
  record: AsyncAnswerRecord,
): Promise<void> {
  // The id is given at the first submit, so without one there is no message to look for.
  if (!record.clientUserMessageId || !(await connection.hasUserMessage(record.clientUserMessageId))) return
  markAnswered(record)
  await host.persist()
}

function answerTo({ state }: SendingConnection, itemId: string): Pick<Answer, 'questions' | 'record'> {
  const { delivery, questions } = state.items.find(({ id }) => id === itemId) ?? {}
  if (delivery !== 'async' || !questions?.length) throw invalidInput('此提问暂不可答复。')
  state.interactions ??= emptyInteractions()
  const { answers } = state.interactions
  // The first access creates the record with each question's first option: options 小鼠 and 人,
  // followed by a free question, give ['小鼠', '']. Later accesses keep what the user entered.
  answers[itemId] ??= { answers: questions.map(({ options }) => options?.[0] ?? ''), status: 'draft' }
  // Collects positions, not answers: if the second of two questions is secret, the result is [1].
  const secretAt = questions.flatMap(({ secret }, index) => (secret ? index : []))
  if (secretAt.length > 0) answers[itemId].secretAt = secretAt
  return { questions, record: answers[itemId] }
}

function checkDraft(questions: AsyncQuestion[], answers: unknown): string[] {
  // Empty answers pass, because a draft may be unfinished, and a submit checks again. The total is
  // measured as JSON, so quotes and escapes count towards the limit.
  const isValid =
    Array.isArray(answers) &&
    answers.length === questions.length &&
    answers.every(answer => isTextBetween(answer, 0, maxAnswerLength)) &&
    JSON.stringify(answers).length <= maxMessageLength
  if (!isValid) throw invalidInput('答复格式无效或过长。')
  return [...answers]
}

/** An answer that never arrived never shows in the history. Without the receipt it would block the session for good. */
async function settle({ host, fence, connection, record }: Answer): Promise<void> {
  if (isAnswerInDoubt(record)) await fence.after(reconcileAnswer(host, connection, record))
  if (!isAnswerInDoubt(record) || !record.clientUserMessageId) return
  const { state } = await fence.after(connection.checkMessageReceipt(record.clientUserMessageId))
  // Any other state leaves the answer locked. Before a refusal the record is tested again, as it
  // may have been settled during the wait.
  if (state === 'accepted') markAnswered(record)
  else if (state === 'rejected' && isAnswerInDoubt(record)) markRefused(record)
}

async function submit(answer: Answer): Promise<void> {
  const { host, fence, connection, questions, record } = answer
  // Saves the answers before the checks, so that an incomplete answer or a busy session does not
  // cost the user the input.
  await fence.after(host.persist())
  const answers = checkAsyncAnswers(questions, record.answers)
  // Nothing waits between this check and the `sending` status below, so what it found still holds
  // when the answer is locked.
  const obstacle = obstacleTo(answer)
  if (obstacle) throw new DesktopError('ANSWER_UNAVAILABLE', obstacle)

  const text = asyncAnswerText(questions, answers)
  // A refused answer goes out again under its first id, so a check of the history covers both
  // attempts.
  const clientUserMessageId = record.clientUserMessageId ?? host.newId()
  record.answers = answers
  record.clientUserMessageId = clientUserMessageId
  record.status = 'sending'
  delete record.error
  // Every reader of the conversation, on whatever device, is shown this text in place of the one that the model gets.
  const shown = answers.map((given, index) => (questions[index]?.secret ? '已填写' : given))
  connection.userMessages[clientUserMessageId] = { text: asyncAnswerText(questions, shown), attachments: [] }
  try {
    await send(answer, { text, attachments: [], clientUserMessageId })
  } finally {
    if (fence.holds) await host.persist()
    host.events.emit('change')
  }
}

function obstacleTo({ host, sessionId, connection }: Answer): string | undefined {
  const { state, connected } = connection
  // A stop ends the runtime, and the next turn starts a new one.
  if (isBetweenStates(state) || (!connected && state.status !== 'interrupted')) {
    return '当前正在启动、停止、等待审批或连接中断，答复草稿已保留。'
  }
  const hasItemInDoubt = composerOf(host.data, sessionId).items.some(isQueueItemLocked)
  if (host.data.pending[sessionId] || hasItemInDoubt || hasAnswerInDoubt(host.data, sessionId)) {
    return '请先核对其他消息的发送结果。'
  }
  // An answer to a running turn steers it and needs no free slot, unlike one that starts a turn.
  return state.status === 'running' || hasFreeSlot(host) ? undefined : '当前执行数量已达上限，答复草稿已保留。'
}

async function send({ host, fence, sessionId, connection, record }: Answer, message: TurnInput): Promise<void> {
  let mayHaveLeft = false
  try {
    await host.persist()
    host.events.emit('change')
    const accountKey = await host.authorize()
    // The save and the authorization both wait, and the user may have switched account or session
    // by then.
    if (!fence.holds || accountKey !== host.owner || host.data.sessionId !== sessionId) {
      throw new DesktopError('ACCOUNT_CHANGED', '会话或账号已切换。')
    }
    connection.permission = composerOf(host.data, sessionId).permission
    // An error before this point means that the answer was not sent. After it, the answer is in
    // doubt unless the error itself proves that nothing was submitted.
    mayHaveLeft = true
    await (connection.state.status === 'running' ? connection.steer(message) : connection.start(message))
    markAnswered(record)
  } catch (error) {
    // A confirmation that arrived during the send stands, though the caller still gets the error.
    if (record.status === 'answered') throw error
    if (mayHaveLeft && !wasNotSubmitted(error)) Object.assign(record, inDoubt)
    else markRefused(record)
    throw error
  }
}
