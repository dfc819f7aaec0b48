import * as v from 'valibot'
import {
  associationKinds,
  associationRoles,
  planPredicates,
  planRepeats,
  planScheduleModes,
  planTargetKinds,
  planTriggers,
  planTypes,
} from './plan-values.ts'

// Shapes only. Lengths, ranges and dates are the service's to judge, and a half-typed plan must still be readable.
const text = v.string()
const textOrNull = v.nullable(text)

export const executionTargetSchema = v.object({ kind: v.picklist(planTargetKinds), target_id: text, project_id: text })

const conditionSchema = v.object({
  predicate: v.picklist(planPredicates),
  source: v.nullable(executionTargetSchema),
  session_id: textOrNull,
  path: textOrNull,
})

const scheduleSchema = v.object({
  trigger: v.picklist(planTriggers),
  mode: v.picklist(planScheduleModes),
  start_date: textOrNull,
  /** May carry seconds. */
  local_time: textOrNull,
  end_date: textOrNull,
  end_time: textOrNull,
  time_zone: text,
  repeat: v.picklist(planRepeats),
  interval_minutes: v.number(),
  max_wait_minutes: v.number(),
  condition: v.nullable(conditionSchema),
})

const associationSchema = v.object({
  id: text,
  kind: v.picklist(associationKinds),
  role: v.picklist(associationRoles),
  label: text,
  ref: text,
  version_id: v.optional(text),
  content_digest: v.optional(text),
})

/** In the order of `defaultCloudPlanConfig`: an edit is detected by comparing JSON texts. */
export const cloudPlanConfigSchema = v.object({
  title: text,
  type: v.picklist(planTypes),
  note: text,
  status: v.picklist(['draft', 'active', 'paused', 'done', 'archived']),
  schedule: scheduleSchema,
  execution_target: v.nullable(executionTargetSchema),
  session_policy: v.object({
    mode: v.picklist(['new_per_occurrence', 'new_per_window', 'existing']),
    session_id: textOrNull,
  }),
  effort: v.picklist(['low', 'medium', 'high']),
  permission: v.picklist(['read_only', 'workspace', 'workspace_auto']),
  result_required: v.boolean(),
  max_run_minutes: v.number(),
  cloud_start_policy: v.picklist(['manual', 'automatic']),
  stop_after_run: v.boolean(),
  billing_consent: v.nullable(
    v.object({ billing_rules_version: v.union([text, v.number()]), tariff_version: v.number() }),
  ),
  associations: v.array(associationSchema),
})

export type CloudPlanConfig = v.InferOutput<typeof cloudPlanConfigSchema>
export type CloudPlanSchedule = v.InferOutput<typeof scheduleSchema>
export type CloudPlanCondition = v.InferOutput<typeof conditionSchema>
export type CloudPlanAssociation = v.InferOutput<typeof associationSchema>
export type PlanExecutionTarget = v.InferOutput<typeof executionTargetSchema>

export function defaultCloudPlanConfig(): CloudPlanConfig {
  return {
    title: '',
    type: 'human',
    note: '',
    status: 'draft',
    schedule: {
      trigger: 'time',
      mode: 'point',
      start_date: null,
      local_time: null,
      end_date: null,
      end_time: null,
      time_zone: Intl.DateTimeFormat().resolvedOptions().timeZone || 'Asia/Shanghai',
      repeat: 'once',
      interval_minutes: 5,
      max_wait_minutes: 15,
      condition: null,
    },
    execution_target: null,
    session_policy: newSessionPolicy('point'),
    effort: 'medium',
    permission: 'workspace',
    result_required: true,
    max_run_minutes: 60,
    cloud_start_policy: 'manual',
    stop_after_run: false,
    billing_consent: null,
    associations: [],
  }
}

/** A window's runs share one new session; any other run gets its own. */
export function newSessionPolicy(mode: CloudPlanSchedule['mode']): CloudPlanConfig['session_policy'] {
  return { mode: mode === 'window' ? 'new_per_window' : 'new_per_occurrence', session_id: null }
}
