/*
 * Holds the field rules, the age test and the file naming for usage events kept on disk.
 */
import { join } from 'node:path'
import * as v from 'valibot'
import { activityClockToleranceMs, telemetryIdPattern } from '../../../common/updates/index.ts'
import { sha256Hex } from '../../../lib/sha256.ts'

export const storedId = v.pipe(v.string(), v.regex(telemetryIdPattern))

/** What telemetry and activity events have in common on disk. */
export const storedEventEntries = {
  event_id: storedId,
  app_version: v.pipe(v.string(), v.regex(/^[\w.+-]{1,64}$/)),
  occurred_at: v.pipe(v.string(), v.isoTimestamp()),
}

export function isWithinRetention({ occurred_at }: { occurred_at: string }, now: number, retentionMs: number): boolean {
  // Negative for an event dated ahead of `now`, which is accepted up to the tolerance. A date that
  // can't be parsed gives `NaN`, fails both comparisons and counts as outside.
  const ageMs = now - Date.parse(occurred_at)
  return ageMs <= retentionMs && ageMs >= -activityClockToleranceMs
}

/**
 * The hash gives a name of fixed length, whatever characters the key contains.
 */
export function accountFile(root: string, accountKey: string): string {
  return join(root, `${sha256Hex(accountKey)}.encrypted`)
}
