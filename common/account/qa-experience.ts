/*
 * Describes a test run and the codes in its inbox, and filters out codes that have expired.
 * `enabled` tells the two states apart, so the other fields can be read only after checking it.
 */
import * as v from 'valibot'

/**
 * Missing or null `accounts` and `initialization` become empty, while `phone` has no default and
 * may stay null.
 */
export const qaRunSchema = v.object({
  id: v.string(),
  environment_id: v.string(),
  generation: v.number(),
  state: v.string(),
  phone: v.nullish(v.string()),
  accounts: v.nullish(v.array(v.object({ user_id: v.union([v.string(), v.number()]) })), []),
  initialization: v.nullish(v.record(v.string(), v.object({ status: v.string() })), {}),
})

export type QaRun = v.InferOutput<typeof qaRunSchema>

export interface QaInboxItem {
  code: string
  /** Seconds since the epoch. */
  expires_at: number
}

export type QaExperienceRequest = { kind: 'state' | 'refresh' | 'inbox' } | { kind: 'join'; ticket: string }

export interface EnabledQaExperience {
  enabled: true
  environment: string
  /** What the tester copies into the back office. */
  pairing: string
  run?: QaRun
  codes?: QaInboxItem[]
}

export type QaExperienceState = { enabled: false } | EnabledQaExperience

/**
 * A code is dropped at the very moment it expires: 100 is kept at 99999 ms and gone at 100000 ms.
 */
export function unexpiredCodes(items: QaInboxItem[], nowMs: number): QaInboxItem[] {
  return items.filter(({ expires_at }) => expires_at * 1000 > nowMs)
}
