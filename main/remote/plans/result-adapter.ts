/*
 * Sits in front of the client's plan tools and picks out one case: a result recorded for an
 * execution id that is in the local plan runs. That result is checked against the run and saved on
 * its record, which the end of the turn later takes up. Other calls pass to the client, or are
 * refused when there is none.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import { fieldsOf, lookUp } from '../../../lib/pure/records.ts'
import type { ToolAdapter, ToolCallContext } from '../../agent/index.ts'
import {
  currentSessionId,
  isFinishedRecord,
  type PlanRunRecord,
  type SessionContext,
  type SessionManager,
} from '../../sessions/index.ts'

/**
 * A status left out means `success`. The summary needs at least one character that is not white
 * space, and artifacts may have any fields.
 */
const report = v.object({
  plan_id: v.string(),
  status: v.optional(v.picklist(['success', 'failed', 'partial', 'cancelled', 'missing']), 'success'),
  summary: v.pipe(v.string(), v.maxLength(10_000), v.regex(/\S/)),
  artifacts: v.optional(v.pipe(v.array(v.looseObject({})), v.maxLength(50))),
})

/** The plan tools of the agent. The result of a run that the cloud started is kept here; all else is the client's. */
export function cloudPlanResultAdapter({ context }: SessionManager, client?: ToolAdapter): ToolAdapter {
  return {
    async execute(tool, args, call) {
      call.check()
      const { planRuns = {} } = context.data
      // An execution id that is not on record is no error here; the call goes on to the client.
      const run = tool === 'vrd_local_plan_record_result' && lookUp(planRuns, fieldsOf(args).execution_id)
      if (run) return recordResult(context, run, args, call)
      if (!client) throw new DesktopError('PLANS_UNAVAILABLE', '计划列表请在计划页面查看。')
      return client.execute(tool, args, call)
    },
  }
}

async function recordResult(context: SessionContext, run: PlanRunRecord, args: unknown, call: ToolCallContext) {
  const parsed = v.safeParse(report, args)
  // The call must come from the run's owner, thread and turn. While no turn is known, the caller's
  // own is accepted, and storing it below binds later reports to it.
  const isOwnCall =
    call.owner === context.owner &&
    call.threadId === currentSessionId(context.data, run.session_id) &&
    call.turnId === (run.turn_id ?? call.turnId)
  if (!parsed.success || parsed.output.plan_id !== run.plan_id || !isOwnCall || isFinishedRecord(run)) {
    throw new Error('PLAN_RESULT_SCOPE')
  }
  const { status, summary, artifacts } = parsed.output
  run.turn_id = call.turnId
  // A second report before the run is finished replaces the first. The run's state is not touched
  // here.
  run.reported_result = { status, summary, artifacts: artifacts as PlanRunRecord['artifacts'] }
  await context.persist()
  call.check()
  return { id: run.id, runId: run.id, status, summary }
}
