/*
 * Builds the plan behind a new proposal from the arguments of the create tool, and throws at the
 * first rule that they break. Text fields and the project come first, then the times, which a
 * helper settles together because the window rules need start and end at once. Nothing is stored
 * here; the caller keeps the result.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { type LocalPlan, localInstant, parsePlanDate, parsePlanTime, trimmedText } from '../../../common/plans/index.ts'
import type { CreateArguments } from '../tools/plan-tool-arguments.ts'

/** From checked arguments. Whether the project exists shows only when the plan runs. */
export function makePlan(id: string, args: CreateArguments): LocalPlan {
  const title = trimmedText(args.title, 100)
  const note = trimmedText(args.note, 10_000)
  if (!title || !note) throw invalidInput('计划名称和计划事项不能为空。')
  const projectId = trimmedText(args.project_id, 200)
  if (!projectId) throw new DesktopError('PROJECT_REQUIRED', '智能体计划需要选择一个本地项目。')
  const times = timesOf(args)
  const { repeat, trigger, predicate } = args
  // Each trigger other than 'time' needs a predicate.
  if (trigger !== 'time' && !predicate) throw invalidInput('事件计划需要条件模板。')
  return {
    id,
    type: 'agent',
    title,
    note,
    status: 'active',
    projectId,
    repeat,
    trigger,
    predicate,
    ...times,
    duration: args.duration_minutes,
    scheduleMode: args.schedule_mode,
    intervalMinutes: args.interval_minutes,
    source: trimmedText(args.source, 255),
    artifact: trimmedText(args.artifact, 1024),
    target: args.session_target === 'existing' ? 'continue' : 'new',
    sessionTarget: args.session_target,
    sessionId: trimmedText(args.session_id, 200),
    resultRequired: args.result_required,
    associations: [],
    executionHistory: [],
    logs: [],
  }
}

function timesOf(args: CreateArguments): Pick<LocalPlan, 'date' | 'time' | 'endDate' | 'endTime'> {
  const isTimed = args.trigger !== 'event'
  // For an event the array is empty, so both defaults apply and the plan has no start, whatever
  // date and time were passed.
  const [date = null, time = null] = isTimed ? [parsePlanDate(args.date), parsePlanTime(args.time)] : []
  if (isTimed && !date) throw invalidInput('按时间执行的计划需要日期。')
  if (isTimed && !time) throw invalidInput('按时间执行的计划需要时间。')
  const endDate = parsePlanDate(args.end_date)
  const endTime = parsePlanTime(args.end_time)
  if (args.schedule_mode === 'window') {
    // This also refuses a window for an event plan, whose date and time are null by now.
    if (!date || !time || !endDate || !endTime) throw invalidInput('持续执行计划需要完整的开始和结束时间。')
    // Date and time are compared as one instant, so 22:00 to 06:00 on the next day passes, while
    // 09:00 to 09:00 on the same day is refused.
    if (localInstant(endDate, endTime) <= localInstant(date, time)) {
      throw invalidInput('持续执行计划的结束时间必须晚于开始时间。')
    }
  }
  return { date, time, endDate, endTime }
}
