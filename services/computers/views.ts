/*
 * Shapes stored records into the bodies that the routes send. Nothing is written here: the
 * functions take a record, and the time or the meter where they need it, then rename fields, turn
 * milliseconds into seconds and derive states that aren't stored. A field is `undefined` where
 * there is nothing to tell.
 */
import { secondMs } from '../store/durations.ts'
import { advanceLimitSeconds, type Meter, rateOf } from './meter.ts'
import { capabilitiesOf, isOfferId, offerRevision, offers, specOf } from './offers.ts'
import type { Entry } from './operations/ledger.ts'
import { type SubmissionEntry, sendingIdOf } from './operations/submission.ts'
import { scheduledStop } from './power.ts'
import { type Computer, isOff } from './registry.ts'

const secondsPerHour = 3600

export function offerViews(tariffVersion: number) {
  return Object.keys(offers)
    .filter(isOfferId)
    .map(id => ({ id, revision: offerRevision, name: offers[id].name, available: true, ...specOf(id, tariffVersion) }))
}

export function computerView(computer: Computer, now: number) {
  const { id, name, state, offerId, tariffVersion } = computer
  // Uses the tariff version kept with the computer, which can differ from the one that the
  // catalogue shows for the same offer.
  const service = specOf(offerId, tariffVersion)
  // Left undefined until the first start, while the epoch is still 0.
  const shutdown = computer.epoch > 0 ? shutdownView(computer, now) : undefined
  return { id, name, state, offer_id: offerId, service, capabilities: capabilitiesOf(offerId), shutdown }
}

/** The service keeps the plan and carries it out itself, so it is never waiting for the computer's word. */
function shutdownView({ epoch, shutdownRevision, stopAt, stopReason, state }: Computer, now: number) {
  const stop_at = stopAt === null ? undefined : Math.floor(stopAt / secondMs)
  // Matters only if the scheduled shutdown was what stopped the computer, and that is tested
  // before `stopAt`. Such a computer is 'triggered' while it is stopping and 'completed' in any
  // other state; otherwise a null `stopAt` reads as 'cancelled' and a set one as 'scheduled'.
  const whenDue = state === 'stopping' ? 'triggered' : 'completed'
  return {
    supported: true,
    epoch,
    revision: shutdownRevision,
    status: stopReason === scheduledStop ? whenDue : stopAt === null ? 'cancelled' : 'scheduled',
    pending: false,
    stop_at,
    confirmed_stop_at: stop_at,
    server_time: Math.floor(now / secondMs),
  }
}

export function receiptView({ id, computerId, status, result }: Entry) {
  return {
    operation_id: id,
    computer_id: computerId,
    status: status === 'left_uncertain' ? 'uncertain' : status,
    result,
  }
}

export function submissionView(entry: Entry) {
  // The cast isn't checked, so callers must pass a submission. The session in the result wins over
  // the one asked for, and a null becomes undefined.
  const { body, result, revision } = entry as SubmissionEntry
  return {
    ...receiptView(entry),
    project_id: body.project_id,
    session_id: result.session_id ?? body.session_id ?? undefined,
    revision,
    client_message_id: `mobile-${sendingIdOf(entry)}`,
    cancel_requested: false,
  }
}

export function billingView(accountId: number, computers: Computer[], meter: Meter) {
  // Computers that are stopped or in error add nothing. Two running at 2 and 3 units a second give
  // 5, so 18,000 an hour, and 1,000 units left would last 200 seconds. A sum of 0 gives no
  // estimate, which avoids a division by zero.
  const unitsPerSecond = computers.reduce((sum, computer) => sum + (isOff(computer) ? 0 : rateOf(computer)), 0)
  const unitsLeft = meter.unitsLeft(accountId)
  const preferences = meter.preferences(accountId)
  return {
    mode: 'enforced',
    hourly_quota_units: unitsPerSecond * secondsPerHour,
    estimated_seconds: unitsPerSecond > 0 ? Math.floor(unitsLeft / unitsPerSecond) : undefined,
    computers: computers.map(computer => ({
      computer_id: computer.id,
      name: computer.name,
      state: computer.state,
      billing_state: computer.state === 'ready' && unitsLeft === 0 && preferences.allow_advance ? 'advance' : 'normal',
      advance_remaining_seconds: advanceLimitSeconds - computer.advanceSeconds,
      stop_reason: computer.stopReason ?? undefined,
    })),
    ...preferences,
  }
}
