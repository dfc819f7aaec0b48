/*
 * Reads a proposed plan out of the detail of a tool call, and words its schedule for display. An
 * item of the right type and tool is unwrapped in two layers of JSON: the detail itself, then the
 * text of one entry in its result. The schema decides last, and a detail that does not fit gives
 * undefined instead of an error.
 */
import * as v from 'valibot'
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { lenient } from '../../../lib/pure/lenient.ts'
import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'

const createTool = 'vrd_local_plan_create'
const longestDetail = 200_000

/** The user judges the plan by it. */
const shownText = v.pipe(v.string(), v.transform(withoutDirectionMarks))
const textIfGiven = lenient(shownText)

// The card is the only way to decide a local proposal, so an odd detail is left out rather than costing the card.
const proposalSchema = v.object({
  proposalId: v.pipe(
    v.string(),
    v.nonEmpty(),
    v.transform(id => cutText(id, 180)),
  ),
  requiresConfirmation: v.literal(true),
  expiresAt: v.string(),
  plan: v.object({
    id: v.string(),
    title: shownText,
    note: shownText,
    date: textIfGiven,
    time: textIfGiven,
    repeat: textIfGiven,
    trigger: textIfGiven,
    scheduleMode: textIfGiven,
    endDate: textIfGiven,
    endTime: textIfGiven,
    timeZone: textIfGiven,
    executionTarget: lenient(v.object({ kind: v.string(), target_id: shownText })),
    executionLabel: textIfGiven,
    sessionTarget: textIfGiven,
    projectId: textIfGiven,
    resultRequired: lenient(v.boolean()),
  }),
})

export type PlanProposal = v.InferOutput<typeof proposalSchema>

/** What the agent has proposed with this item. A call that failed, or is still running, proposes nothing. */
export function findPlanProposal({ type, text, detail }: Pick<DisplayItem, 'type' | 'text' | 'detail'>) {
  return type === 'dynamicToolCall' && text === createTool ? parsePlanProposal(detail) : undefined
}

function parsePlanProposal(detail: unknown): PlanProposal | undefined {
  // The length is checked before parsing, so an oversized detail costs no work.
  if (typeof detail !== 'string' || detail.length > longestDetail) return undefined
  const { tool, success, result } = fieldsOf(parseJson(detail))
  if (tool !== createTool || success !== true || !Array.isArray(result)) return undefined
  // Entries can be of any shape, hence fieldsOf for each. The first inputText with a string
  // counts, and later ones are ignored.
  const answer = result.map(fieldsOf).find(({ type, text }) => type === 'inputText' && typeof text === 'string')
  // Without such an entry the text is the word undefined, which is not JSON and cannot give the
  // object that the schema asks for.
  const proposal = v.safeParse(proposalSchema, parseJson(String(answer?.text)))
  return proposal.success ? proposal.output : undefined
}

/**
 * A Map knows just these keys, whereas a plain object would also answer to inherited names such as
 * constructor.
 */
const repeatLabels = new Map(Object.entries({ once: '执行一次', daily: '每天', workdays: '工作日', weekly: '每周' }))
const triggerLabels = new Map(Object.entries({ time: '按时间', event: '按事件', both: '时间与条件都满足' }))

/**
 * Missing and empty parts leave no separator behind: a time of 09:00 without a date gives 09:00.
 */
const joined = (separator: string, ...parts: (string | undefined)[]) => parts.filter(Boolean).join(separator)

export function planScheduleText({ plan }: PlanProposal): string {
  // The empty defaults let a missing repeat or trigger drop out of the text.
  const { date, time, repeat = '', trigger = '', scheduleMode, endDate, endTime, timeZone } = plan
  const start = joined(' ', date, time) || '满足事件条件'
  // A word without a label is shown as it stands, so the user still sees what was proposed.
  const rule = joined(' · ', start, repeatLabels.get(repeat) ?? repeat, triggerLabels.get(trigger) ?? trigger)
  // An end date counts only in window mode, and an end time only together with an end date.
  const end = scheduleMode === 'window' && endDate ? `，持续到 ${joined(' ', endDate, endTime)}` : ''
  // A daily plan at 09:00 by time, with no date and the zone UTC, reads 09:00 · 每天 · 按时间 · UTC.
  return joined(' · ', rule + end, timeZone)
}
