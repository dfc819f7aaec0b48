/*
 * Declares the plan tools for the model: searching and reading plans, proposing one, and recording
 * the outcome of a scheduled run. The larger argument sets are named constants above the list,
 * which keeps each tool entry down to its name, description, fields and required names. Limits and
 * choices here describe single fields; a condition between two fields is not expressed in the
 * schema.
 */
import { defineTool, integer, oneOf, text } from '../tool-definition.ts'

/**
 * Used both to read a plan and to record a result, so that the two accept the same IDs.
 */
const planId = text(180, 'Plan ID.')

/**
 * The arguments of the create tool, which requires only `title` and `note`. The rest is optional
 * even where fields belong together, such as `session_id` with an existing session target. Dates
 * and times are bounded by length alone: 10 characters fit YYYY-MM-DD and 5 fit HH:mm, while the
 * format is stated only in the description. Both minute counts run from 1 to 1440, which is one
 * full day.
 */
const proposedPlan = {
  time_zone: text(100, 'IANA time zone, for example Asia/Shanghai.'),
  source_kind: oneOf('desktop', 'cloud_computer'),
  source_target_id: text(180, 'Exact event source computer ID.'),
  source_project_id: text(180, 'Exact event source project ID.'),
  source_session_id: text(180, 'Exact event source session ID.'),
  execution_kind: oneOf('desktop', 'cloud_computer'),
  target_id: text(180, 'Execution computer ID from the plan target catalog.'),
  title: text(100, 'Plan title.'),
  note: text(10_000, 'What the agent should do when the plan runs.'),
  date: text(10, 'Optional local date in YYYY-MM-DD.'),
  time: text(5, 'Optional local time in HH:mm.'),
  repeat: oneOf('once', 'daily', 'workdays', 'weekly'),
  trigger: oneOf('time', 'event', 'both'),
  schedule_mode: oneOf('point', 'window'),
  duration_minutes: integer(1, 1440),
  end_date: text(10, 'Optional local end date in YYYY-MM-DD.'),
  end_time: text(5, 'Optional local end time in HH:mm.'),
  interval_minutes: integer(1, 1440),
  project_id: text(200, 'Execution project ID.'),
  session_target: oneOf('new', 'existing'),
  session_id: text(200, 'Optional existing execution session ID.'),
  source: text(255, 'Optional session/event name filter.'),
  predicate: oneOf('artifact', 'confirmed', 'turn'),
  artifact: text(1024, 'Optional relative artifact path used by an event trigger.'),
  result_required: { type: 'boolean' },
  proposal_id: text(180, 'Proposal ID returned by an earlier call.'),
  confirm: { type: 'boolean' },
}

/**
 * The shape of one entry in the `artifacts` list of a recorded result. No field is required, but
 * an undeclared one is ruled out. `checkToolArguments` tests only that the list is an array within
 * its limit of 50, not what its entries contain.
 */
const artifact = {
  type: 'object',
  properties: {
    label: text(255, 'Artifact label.'),
    ref: text(2000, 'Artifact reference.'),
    kind: oneOf('project', 'session', 'local-file', 'cloud-file', 'contact', 'group'),
  },
  additionalProperties: false,
}

export const localPlanToolDefinitions = [
  defineTool(
    'vrd_local_plan_list',
    'List the authenticated user cloud plans. Results include plan metadata and result summaries, never execution logs or intermediate process content.',
    {
      query: text(255, 'Optional title or note search.'),
      type: oneOf('human', 'agent'),
      status: oneOf('active', 'paused', 'done'),
      limit: integer(1, 50),
      cursor: text(128, 'Cursor returned by a previous call.'),
    },
  ),
  defineTool(
    'vrd_local_plan_get',
    'Get one authenticated user cloud plan, including related execution result summaries but not process logs or raw intermediate content.',
    { plan_id: planId },
    ['plan_id'],
  ),
  defineTool(
    'vrd_local_plan_create',
    'Propose a new cloud-saved agent plan. The desktop asks the user to confirm before persisting the plan.',
    proposedPlan,
    ['title', 'note'],
  ),
  defineTool(
    'vrd_local_plan_record_result',
    'Record the final result summary for the current scheduled local plan execution. Only the final summary is stored for this agent tool; process logs and intermediate reasoning are not accepted.',
    {
      plan_id: planId,
      execution_id: text(180, 'Execution ID supplied when this scheduled run started.'),
      status: oneOf('success', 'failed', 'partial', 'cancelled', 'missing'),
      summary: text(10_000, 'Concise final result summary for the user.'),
      artifacts: { type: 'array', maxItems: 50, items: artifact },
      metrics: { type: 'object', additionalProperties: { type: ['string', 'number', 'boolean'] } },
    },
    ['plan_id', 'execution_id', 'status', 'summary'],
  ),
]
