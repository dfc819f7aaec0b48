/*
 * Turns the arguments of the agent's create tool into a cloud plan configuration, without calling
 * a service. It starts from the shared defaults and fills in the target, the session policy and
 * the schedule, with a condition unless time is the trigger. A missing target or source raises an
 * error that names what to supply.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import {
  type CloudPlanCondition,
  type CloudPlanConfig,
  defaultCloudPlanConfig,
  newSessionPolicy,
} from '../../../common/plans/index.ts'
import type { CreateArguments } from '../tools/plan-tool-arguments.ts'

/** Dates and times are passed on unchecked: the service judges them. `ownNodeId` is how it knows this computer. */
export function proposedConfig(args: CreateArguments, ownNodeId: string | undefined): CloudPlanConfig {
  // An explicit `target_id` wins over this computer; if both are missing, the next line refuses
  // the plan.
  const { title, note, result_required, project_id, repeat, trigger, target_id = ownNodeId } = args
  if (!project_id || !target_id) throw new DesktopError('PLAN_TARGET_REQUIRED', '请明确执行电脑与项目，再提出计划。')
  const defaults = defaultCloudPlanConfig()
  // Only a plan for a point in time can continue an existing session. In other modes, `existing`
  // is passed over and the new-session policy applies.
  const continues = args.schedule_mode === 'point' && args.session_target === 'existing'
  // Later keys override the defaults. `schedule` spreads its own defaults again, because replacing
  // it whole would lose the fields not set here.
  return {
    ...defaults,
    type: 'agent',
    status: 'active',
    title,
    note,
    result_required,
    max_run_minutes: args.duration_minutes,
    execution_target: { kind: args.execution_kind ?? 'desktop', target_id, project_id },
    session_policy: continues
      ? { mode: 'existing', session_id: args.session_id ?? null }
      : newSessionPolicy(args.schedule_mode),
    schedule: {
      ...defaults.schedule,
      repeat,
      trigger,
      mode: args.schedule_mode,
      time_zone: args.time_zone ?? defaults.schedule.time_zone,
      start_date: args.date ?? null,
      local_time: args.time ?? null,
      end_date: args.end_date ?? null,
      end_time: args.end_time ?? null,
      interval_minutes: args.interval_minutes ?? defaults.schedule.interval_minutes,
      condition: trigger === 'time' ? null : conditionOf(args),
    },
  }
}

function conditionOf(args: CreateArguments): CloudPlanCondition {
  const {
    predicate = 'confirmed',
    source_kind: kind,
    source_target_id: target_id,
    source_project_id: project_id,
  } = args
  const condition = { predicate, source: null, session_id: args.source_session_id ?? null, path: args.artifact ?? null }
  // This predicate needs no source. Source fields that were given are dropped, but the session id
  // and the path stay.
  if (predicate === 'confirmed') return condition
  // Any other predicate needs all four: `turn` with a session id but no source project is refused.
  if (!kind || !target_id || !project_id || !condition.session_id) {
    throw new DesktopError('PLAN_SOURCE_REQUIRED', '请明确触发条件的来源电脑、项目和会话。')
  }
  return { ...condition, source: { kind, target_id, project_id } }
}
