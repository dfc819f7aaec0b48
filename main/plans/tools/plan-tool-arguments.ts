/*
 * Turns the untyped arguments of a plan tool call into a typed call, or throws a message that
 * names the problem. Checks go from the whole to the parts: known tool and record, total size, the
 * tool's schema, then the contents of artifacts and metrics. Defaults are merged in last.
 */
import * as v from 'valibot'
import {
  associationKinds,
  type LocalPlan,
  type LocalPlanFilter,
  type PlanAssociation,
  type PlanResult,
  type PlanTarget,
} from '../../../common/plans/index.ts'
import { isRecord, isTextBetween } from '../../../lib/pure/records.ts'
import { checkToolArguments, localPlanToolDefinitions } from '../../agent/index.ts'

/**
 * Fields that are required here, such as duration_minutes, may be absent from the call itself,
 * because the defaults supply them.
 */
export interface CreateArguments
  extends Pick<LocalPlan, 'title' | 'note' | 'repeat' | 'trigger' | 'source' | 'predicate' | 'artifact'> {
  schedule_mode: LocalPlan['scheduleMode']
  session_target: LocalPlan['sessionTarget']
  duration_minutes: number
  result_required: boolean
  date?: string
  time?: string
  time_zone?: string
  end_date?: string
  end_time?: string
  interval_minutes?: number
  execution_kind?: PlanTarget['kind']
  target_id?: string
  project_id?: string
  session_id?: string
  source_kind?: PlanTarget['kind']
  source_target_id?: string
  source_project_id?: string
  source_session_id?: string
  proposal_id?: string
}

export interface ResultReport extends Pick<PlanResult, 'status' | 'summary' | 'metrics'> {
  artifacts?: { label: string; ref: string; kind?: PlanAssociation['kind'] }[]
}

export type RecordArguments = ResultReport & { plan_id: string; execution_id: string }
export type ListArguments = LocalPlanFilter & { limit: number }

type PlanToolCall =
  | { tool: 'vrd_local_plan_list'; args: ListArguments }
  | { tool: 'vrd_local_plan_get'; args: { plan_id: string } }
  | { tool: 'vrd_local_plan_create'; args: CreateArguments }
  | { tool: 'vrd_local_plan_record_result'; args: RecordArguments }

/**
 * Counted in characters of the JSON text, not in bytes. Exactly 65,536 still pass.
 */
const longestArguments = 65_536

/**
 * These are merged after the checks and are not checked themselves, so a new default has to fit
 * the schema. The arguments override them: a limit of 5 replaces 20.
 */
const defaults: Record<string, object> = {
  vrd_local_plan_list: { limit: 20 },
  vrd_local_plan_create: {
    repeat: 'once',
    trigger: 'time',
    schedule_mode: 'point',
    duration_minutes: 60,
    session_target: 'new',
    result_required: true,
  },
}

const textUpTo = (length: number) => v.pipe(v.string(), v.nonEmpty(), v.maxLength(length))
/**
 * The strict object refuses unknown keys, so an artifact with a path beside its ref fails.
 */
const artifacts = v.optional(
  v.array(
    v.strictObject({ label: textUpTo(255), ref: textUpTo(2000), kind: v.optional(v.picklist(associationKinds)) }),
  ),
)

/** Checks the arguments against the very schema that the model was given, and fills in the defaults. */
export function validatePlanToolArguments(tool: string, args: unknown): PlanToolCall {
  const definition = localPlanToolDefinitions.find(({ name }) => name === tool)
  if (!definition || !isRecord(args)) throw new Error('无效的本机计划工具参数。')
  if (JSON.stringify(args).length > longestArguments) throw new Error('本机计划工具参数过大。')
  checkToolArguments(definition, args)
  if (!v.is(artifacts, args.artifacts)) throw new Error('参数不合法：artifacts')
  // Only undefined counts as absent, so null metrics are refused.
  if (args.metrics !== undefined && !areMetrics(args.metrics)) throw new Error('参数不合法：metrics')
  return { tool, args: { ...defaults[tool], ...args } } as PlanToolCall
}

/**
 * An empty record passes, and so do 50 entries, but not 51. Names allow no spaces, so "a b" fails,
 * and a nested object is no valid value.
 */
function areMetrics(value: unknown): boolean {
  const isMetric = ([name, metric]: [string, unknown]) =>
    /^[\w.-]{1,100}$/.test(name) && (['number', 'boolean'].includes(typeof metric) || isTextBetween(metric, 0, 1000))
  return isRecord(value) && Object.keys(value).length <= 50 && Object.entries(value).every(isMetric)
}
