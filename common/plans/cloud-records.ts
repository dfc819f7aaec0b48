import * as v from 'valibot'
import { matches } from '../../lib/pure/records.ts'
import { cloudPlanConfigSchema, executionTargetSchema } from './cloud-plan-config.ts'
import { planTargetKinds } from './plan-values.ts'

export const plansContract = 'virelo.plans/v1'

/** Of a cloud plan, run, proposal or migration. Local ids never have this form. */
export const isCloudPlanId = (value: unknown): value is string => matches(value, /^[0-9a-f]{32}$/)

// Times are Unix seconds. States are plain text, because an unknown one is shown as it is.
const text = v.string()
const maybeText = v.nullish(text)
const maybeFlag = v.nullish(v.boolean())

export function planPageSchema<Item extends v.GenericSchema>(item: Item) {
  return v.object({ items: v.array(item), next_cursor: maybeText })
}

export const planCapabilitiesSchema = v.object({
  contract: maybeText,
  enabled: maybeFlag,
  writable: maybeFlag,
  dispatch_enabled: maybeFlag,
  migration_enabled: maybeFlag,
  automatic_migration_v1: maybeFlag,
})

const runResultSchema = v.object({
  status: text,
  summary: maybeText,
  detail: maybeText,
  artifacts: v.nullish(v.array(v.unknown())),
})

export const cloudPlanRunSchema = v.object({
  id: text,
  plan_id: text,
  state: text,
  created_at: v.number(),
  session_id: maybeText,
  execution_target: v.nullish(executionTargetSchema),
  latest_result: v.nullish(runResultSchema),
  result_revision: v.number(),
  reason: maybeText,
  cancel_requested: maybeFlag,
})

export const cloudPlanSchema = v.object({
  id: text,
  revision: v.number(),
  config: cloudPlanConfigSchema,
  next_due_at: v.nullish(v.number()),
  latest_run: v.nullish(cloudPlanRunSchema),
  migration_id: maybeText,
})

export const cloudPlanProposalSchema = v.object({
  id: text,
  config: cloudPlanConfigSchema,
  expires_at: v.number(),
  state: maybeText,
  plan_id: maybeText,
})

export const cloudPlanOccurrenceSchema = v.object({
  id: text,
  scheduled_at: v.number(),
  state: text,
  reason: maybeText,
  run_id: maybeText,
})

export const planTargetSchema = v.object({
  kind: v.picklist(planTargetKinds),
  id: text,
  name: text,
  state: text,
  plans_v1: maybeFlag,
  projects: v.array(v.object({ id: text, name: maybeText, archived: maybeFlag })),
  sessions: v.array(
    v.object({
      id: text,
      /** Those that it had while it was empty. */
      former_ids: v.nullish(v.array(text)),
      title: maybeText,
      project_id: maybeText,
      archived: maybeFlag,
    }),
  ),
  /** Of a cloud computer that a plan may start. */
  billing: v.nullish(
    v.object({ billing_rules_version: v.union([text, v.number()]), tariff_version: v.number(), label: text }),
  ),
})

export type PlanCapabilities = v.InferOutput<typeof planCapabilitiesSchema>
export type CloudPlanRun = v.InferOutput<typeof cloudPlanRunSchema>
export type CloudPlan = v.InferOutput<typeof cloudPlanSchema>
export type PlanTarget = v.InferOutput<typeof planTargetSchema>
