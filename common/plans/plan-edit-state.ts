import * as v from 'valibot'
import { oneOf } from '../../lib/pure/records.ts'
import { cloudPlanConfigSchema } from './cloud-plan-config.ts'
import { type CloudPlan, type CloudPlanRun, cloudPlanRunSchema, cloudPlanSchema } from './cloud-records.ts'
import { isPlanRunActive } from './plan-texts.ts'

const resultEditSchema = v.object({
  /** As last read or saved. */
  run: cloudPlanRunSchema,
  status: v.picklist(['success', 'partial', 'failed']),
  summary: v.string(),
})

export const planEditStateSchema = v.object({
  /** Absent until the plan is first saved, as is `baseConfig`. */
  id: v.optional(v.string()),
  revision: v.number(),
  config: cloudPlanConfigSchema,
  /** As last read or saved. */
  baseConfig: v.optional(cloudPlanConfigSchema),
  /** By run id. */
  results: v.optional(v.record(v.string(), resultEditSchema)),
})

/** Never changed in place: it shares its records with the plan and the runs that it was made from. */
export type PlanEditState = v.InferOutput<typeof planEditStateSchema>
export type PlanResultEdit = v.InferOutput<typeof resultEditSchema>

export function resultEditOf(run: CloudPlanRun): PlanResultEdit {
  const status = oneOf(run.latest_result?.status ?? run.state, ['partial', 'failed']) ?? 'success'
  return { run, status, summary: run.latest_result?.summary ?? '' }
}

/** Makes newly finished runs editable. Returns `state` itself when there are none. */
export function mergeRunResults(state: PlanEditState, runs: readonly CloudPlanRun[]): PlanEditState {
  const added = runs.filter(run => run.plan_id === state.id && !isPlanRunActive(run.state) && !state.results?.[run.id])
  if (added.length === 0) return state
  return {
    ...state,
    results: { ...state.results, ...Object.fromEntries(added.map(run => [run.id, resultEditOf(run)])) },
  }
}

export function beginPlanEdit({ id, revision, config }: CloudPlan, runs: readonly CloudPlanRun[]): PlanEditState {
  return mergeRunResults({ id, revision, config, baseConfig: config }, runs)
}

export function isResultEdited({ run, status, summary }: PlanResultEdit): boolean {
  const saved = resultEditOf(run)
  return status !== saved.status || summary.trim() !== saved.summary.trim()
}

export function isConfigEdited({ id, config, baseConfig }: PlanEditState): boolean {
  return !id || !baseConfig || JSON.stringify(config) !== JSON.stringify(baseConfig)
}

/** Takes in the result of a settled operation on `path`. What the user has typed stays. */
export function applySavedAnswer(state: PlanEditState, path: string, result: unknown): PlanEditState {
  const plan = v.safeParse(cloudPlanSchema, result)
  if (plan.success && (path === '/plans' || path === `/plans/${state.id}`)) {
    const { id, revision, config } = plan.output
    return { ...state, id, revision, baseConfig: config }
  }
  const parsed = v.safeParse(cloudPlanRunSchema, result)
  if (!parsed.success) return state
  const run = parsed.output
  const entry = state.results?.[run.id]
  if (!entry || run.plan_id !== state.id || path !== `/runs/${run.id}/results`) return state
  return { ...state, results: { ...state.results, [run.id]: { ...entry, run } } }
}
