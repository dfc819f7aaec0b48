/*
 * Describes the shape of a plan's configuration and derives its types from that, so schema and
 * types can't drift apart. Small schemas for places, conditions and associations are put together
 * by `configWith`, which takes the rule for minutes as its argument because plans and imported
 * plans differ in that alone. The schemas judge fields one by one; how fields must fit together is
 * left to `checkConfig`.
 */
import * as v from 'valibot'
import { integerIn, matching, textUpTo } from '../../http/schemas.ts'

/**
 * Allows the empty string, so a draft's title may still be blank here.
 */
const upTo = (length: number) => v.pipe(v.string(), v.maxLength(length))

/**
 * Tests the form alone: `2030-02-31` passes here and is refused by `isOnCalendar`.
 */
const day = matching(/^\d{4}-\d\d-\d\d$/)
/**
 * Seconds are optional. `23:59:59` passes, `24:00` doesn't.
 */
const timeOfDay = matching(/^([01]\d|2[0-3]):[0-5]\d(:[0-5]\d)?$/)

/**
 * A strict object refuses unknown keys, so a new field must be added here before a client may send
 * it.
 */
const place = v.strictObject({
  kind: v.picklist(['desktop', 'cloud_computer']),
  target_id: textUpTo(180),
  project_id: upTo(200),
})

const condition = v.strictObject({
  predicate: v.picklist(['confirmed', 'turn', 'artifact']),
  source: v.nullable(place),
  session_id: v.nullable(upTo(200)),
  path: v.nullable(upTo(1024)),
})

const association = v.strictObject({
  id: upTo(180),
  kind: v.picklist(['project', 'session', 'local-file', 'cloud-file', 'contact', 'group']),
  role: v.picklist(['execution', 'context', 'input', 'watch', 'notification', 'result']),
  label: upTo(255),
  ref: upTo(2048),
  version_id: v.optional(upTo(255)),
  content_digest: v.optional(matching(/^[0-9a-f]{64}$/)),
})

/**
 * `minutes` applies to the interval, the longest wait and the longest run. For an import, 2.5
 * becomes 3 before its range is checked.
 */
function configWith(minutes: v.GenericSchema<number>) {
  return v.strictObject({
    title: upTo(100),
    type: v.picklist(['human', 'agent']),
    // The editor stops at 10,000; a migration adds its remarks to that.
    note: upTo(10_500),
    status: v.picklist(['draft', 'active', 'paused', 'done', 'archived']),
    schedule: v.strictObject({
      trigger: v.picklist(['time', 'event', 'both']),
      mode: v.picklist(['point', 'window']),
      start_date: v.nullable(day),
      local_time: v.nullable(timeOfDay),
      end_date: v.nullable(day),
      end_time: v.nullable(timeOfDay),
      time_zone: upTo(100),
      repeat: v.picklist(['once', 'daily', 'workdays', 'weekly']),
      interval_minutes: minutes,
      max_wait_minutes: minutes,
      condition: v.nullable(condition),
    }),
    execution_target: v.nullable(place),
    session_policy: v.strictObject({
      mode: v.picklist(['new_per_occurrence', 'new_per_window', 'existing']),
      session_id: v.nullable(upTo(200)),
    }),
    effort: v.picklist(['low', 'medium', 'high']),
    permission: v.picklist(['read_only', 'workspace', 'workspace_auto']),
    result_required: v.boolean(),
    max_run_minutes: minutes,
    cloud_start_policy: v.picklist(['manual', 'automatic']),
    stop_after_run: v.boolean(),
    billing_consent: v.nullable(v.strictObject({ billing_rules_version: textUpTo(100), tariff_version: integerIn(1) })),
    associations: v.pipe(v.array(association), v.maxLength(100)),
  })
}

export const planConfig = configWith(integerIn(1, 1440))

/** A local plan may hold parts of a minute. */
export const importedConfig = configWith(v.pipe(v.number(), v.transform(Math.ceil), integerIn(1, 1440)))

/**
 * The output type, after transforms: what a parse returns, not what a client sends.
 */
export type PlanConfig = v.InferOutput<typeof planConfig>
export type Schedule = PlanConfig['schedule']
export type Place = v.InferOutput<typeof place>
