/*
 * Turns a lease and the user's leave into the answer that the agent gets about resuming.
 * findBlocker names the first thing that stops the agent from going on by itself, and
 * authorizationOf judges the leave separately. describeResume joins the two, as accepted leave can
 * open a way that the blocker closes.
 */
import type { BrowserControlLease, ResumeIntent } from './lease.ts'

const askTheUser = 'Ask the user whether you may go on, and wait for the answer.'

const nextActions = {
  BROWSER_NOT_ACTIVE: 'Open or activate a tab.',
  ALREADY_RESUMED: 'Observe the page, and go on.',
  RESUME_IN_PROGRESS: 'Wait until the hand-over has ended.',
  PAUSE_UNCONFIRMED: 'Wait until the pause is confirmed.',
  APPROVAL_PENDING: 'Wait until the user has decided on the open approval.',
  USER_HOLD: askTheUser,
  AUTH_REQUIRED: 'Ask the user to sign in on the page, and wait until they say so.',
  RECOVERY_CONFIRMATION_REQUIRED: askTheUser,
}

type Blocker = keyof typeof nextActions

/** What the agent is told about getting the browser back. */
export function describeResume(lease: BrowserControlLease | undefined, intent: ResumeIntent | undefined, now: number) {
  const blocker = findBlocker(lease)
  const authorization = authorizationOf(lease, intent, now)
  const isAccepted = authorization === 'accepted'
  // Wider than can_agent_resume: under a user hold this is true while the blocker is USER_HOLD,
  // and accepted leave then changes the advice to the user_authorized mode.
  const canResume = lease?.phase === 'human' && !lease.approvalPending
  const advice = blocker ? nextActions[blocker] : 'Resume in the autonomous mode.'
  // While a resume runs, phase names its stage, if one has begun, instead of the plain lease
  // phase.
  return {
    blocker,
    can_resume: canResume,
    can_agent_resume: blocker === null,
    reason: lease?.reason,
    phase: lease?.resumePhase ?? lease?.phase,
    handoff_operation_id: lease?.operationId,
    user_message_id: isAccepted ? intent?.messageId : undefined,
    authorization,
    needs_resume: lease?.phase === 'human',
    next_action: canResume && isAccepted ? 'Resume in the user_authorized mode, with user_message_id.' : advice,
  }
}

export function authorizationOf(lease: BrowserControlLease | undefined, intent: ResumeIntent | undefined, now: number) {
  if (!intent) return 'missing'
  // Judged before the time, so leave for an earlier operation is stale even if it has also
  // expired.
  if (intent.operationId !== lease?.operationId) return 'stale_handoff'
  // Leave that expires at 121000 is accepted at 120999 and expired at 121000.
  return intent.expires > now ? 'accepted' : 'expired'
}

function findBlocker(lease: BrowserControlLease | undefined): Blocker | null {
  if (!lease || lease.phase === 'idle') return 'BROWSER_NOT_ACTIVE'
  if (lease.phase === 'agent') return 'ALREADY_RESUMED'
  if (lease.phase === 'resuming') return 'RESUME_IN_PROGRESS'
  if (lease.phase === 'pausing') return 'PAUSE_UNCONFIRMED'
  // The phases before this have returned, so from here on the user has control. An open approval
  // comes first because it bars every resume, even one that the user wants.
  if (lease.approvalPending) return 'APPROVAL_PENDING'
  if (lease.userHold) return 'USER_HOLD'
  if (lease.reason === 'auth_required') return 'AUTH_REQUIRED'
  return lease.reason === 'recovery' ? 'RECOVERY_CONFIRMATION_REQUIRED' : null
}
