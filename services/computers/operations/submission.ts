import { HttpRefusal } from '../../http/http-refusal.ts'
import { minuteMs, secondMs } from '../../store/durations.ts'
import { isAtWork } from '../catalogue.ts'
import { isComingUp } from '../registry.ts'
import type { Submission } from '../schemas.ts'
import { type Errand, interrupted, notDispatched } from './errand.ts'
import type { Entry, Progress, Result } from './ledger.ts'

export type SubmissionEntry = Entry<Submission & { attachments: object[] }>

const lifetimeMs = 10 * minuteMs
const betweenAttemptsMs = secondMs
/** A session that keeps refusing while it looks idle has something else in its way, such as a paused queue. */
const mostAttempts = 8

const rejected = (code?: string): Progress => ({ status: 'rejected', result: { code } })
const stopRequested: Progress = { status: 'cancelled', result: { code: 'CLOUD_COMPUTER_STOP_REQUESTED' } }

/** The id of the operation that carries the message now. */
export function sendingIdOf({ id, attempt }: Entry): string {
  return attempt === 1 ? id : `again${attempt}_${id}`
}

/** A message that starts its computer, and waits for the turn ahead of it. */
export function submissionProgress(entry: SubmissionEntry, errand: Errand): Progress {
  if (entry.status === 'accepted') return startComputer(entry, errand)
  if (entry.status === 'waiting_computer') return awaitComputer(entry, errand)
  return entry.status === 'waiting_turn' ? awaitTurn(entry, errand) : send(entry, errand)
}

function startComputer(entry: SubmissionEntry, errand: Errand): Progress {
  if (errand.computer.state === 'stopping') return entry
  try {
    errand.start(entry.body)
    return { status: 'waiting_computer' }
  } catch (error) {
    if (error instanceof HttpRefusal) return rejected(error.code)
    throw error
  }
}

function awaitComputer(entry: SubmissionEntry, { computer, now }: Errand): Progress {
  if (computer.state === 'ready') return { status: entry.body.session_id ? 'dispatching' : 'preparing_session' }
  if (computer.state === 'stopping') return stopRequested
  if (!isComingUp(computer)) return rejected('CLOUD_START_INTERRUPTED')
  const isOverdue = now - entry.createdAt > lifetimeMs
  return isOverdue ? { status: 'expired', result: { code: 'CLOUD_TASK_SUBMISSION_EXPIRED' } } : entry
}

/** The window can do nothing else while its message waits, so the wait ends when the user is needed there. */
function awaitTurn(entry: SubmissionEntry, errand: Errand): Progress {
  const { computer, now } = errand
  if (isComingUp(computer)) return entry
  if (computer.state !== 'ready') return stopRequested
  if (now - entry.createdAt > lifetimeMs) return { status: 'expired' }
  // The catalogue follows a refusal a moment later.
  if (now - entry.changedAt < betweenAttemptsMs) return entry
  const status = findSession(entry, errand)?.status
  if (status === 'waiting_input') return rejected()
  if (isAtWork(status)) return entry
  return entry.attempt < mostAttempts ? { status: 'dispatching', attempt: entry.attempt + 1 } : rejected()
}

function send(entry: SubmissionEntry, errand: Errand): Progress {
  const { project_id, text, effort, permission, attachments } = entry.body
  let session_id: unknown = entry.body.session_id
  if (!session_id) {
    const made = errand.send({ operation_id: `session_${entry.id}`, kind: 'session.create', project_id })
    if (made.status === 'rejected') return refused(made.result, entry, errand)
    if (made.status !== 'applied') return { status: made.status === 'uncertain' ? 'uncertain' : 'preparing_session' }
    session_id = made.result.session_id
  }
  const message = { kind: 'session.send', project_id, session_id, text, effort, permission, attachments }
  const { status, result } = errand.send({ operation_id: sendingIdOf(entry), ...message })
  if (status === 'applied') return { status: 'accepted_by_runtime', result }
  if (status === 'rejected') return refused(result, entry, errand)
  return { status: status === 'uncertain' ? 'uncertain' : 'dispatching' }
}

/** The window has words for the service's codes only. For any other, no code says more. */
function refused({ code }: Result, entry: SubmissionEntry, errand: Errand): Progress {
  if (code === 'REMOTE_SESSION_BUSY') return { status: 'waiting_turn' }
  if (code === notDispatched) return stopRequested
  if (code === 'REMOTE_PROJECT_UNAVAILABLE') return rejected('CLOUD_PROJECT_NOT_FOUND')
  if (code !== 'REMOTE_SESSION_UNAVAILABLE') return rejected(code === interrupted ? code : undefined)
  return rejected(findSession(entry, errand)?.archived ? 'CLOUD_SESSION_ARCHIVED' : 'CLOUD_SESSION_NOT_FOUND')
}

function findSession({ body }: SubmissionEntry, errand: Errand) {
  return errand.catalogue().sessions.find(({ id }) => id === body.session_id)
}
