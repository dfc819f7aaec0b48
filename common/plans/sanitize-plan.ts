/*
 * Rebuilds plans from stored data of unknown shape, so that the rest of the code can rely on their
 * types. One reader, `readPlan`, does the work for two callers and takes the points where they
 * differ as a `Reading`. The strict one normalizes or drops what isn't valid, while the lenient
 * one, for the scheduler, keeps more as it was stored. Entries that can't be read at all are left
 * out of the workspace instead of failing it.
 */
import { clamp } from '../../lib/pure/clamp.ts'
import { fieldsOf, matches, oneOf } from '../../lib/pure/records.ts'
import { cutText } from '../../lib/pure/text/cut-text.ts'
import {
  type LocalPlan,
  type LocalPlanWorkspace,
  type PlanAssociation,
  type PlanResult,
  planHistoryLimit,
  planLogLimit,
} from './local-plan.ts'
import {
  parsePlanDate,
  parsePlanTime,
  planDateShape,
  planPredicates,
  planRepeats,
  planTimeShape,
  planTriggers,
  trimmedText,
} from './plan-values.ts'
import { readableItems, sanitizePlanAssociation, sanitizePlanResult, textUpTo } from './sanitize-result.ts'

/** Where the two readings of a stored plan differ. */
interface Reading {
  date(value: unknown): string | undefined
  time(value: unknown): string | undefined
  text(value: unknown, limit: number): string | undefined
  predicate(value: unknown): LocalPlan['predicate']
  association(value: unknown): PlanAssociation | null
  result(value: unknown): PlanResult | undefined
  /**
   * Just the strict reading fills in `target`; the scheduler's plans have it undefined.
   */
  olderTarget(continues: boolean): LocalPlan['target']
}

const strict: Reading = {
  date: parsePlanDate,
  time: parsePlanTime,
  text: trimmedText,
  predicate: value => oneOf(value, planPredicates),
  association: sanitizePlanAssociation,
  result: sanitizePlanResult,
  olderTarget: continues => (continues ? 'continue' : 'new'),
}

// The scheduler never looks into associations and results, so it writes them back as they were stored.
const lenient: Reading = {
  // Form only, so a day like 2023-02-29 passes unchanged.
  date: value => (matches(value, planDateShape) ? value : undefined),
  time: value => (matches(value, planTimeShape) ? value : undefined),
  text: textUpTo,
  // An unknown predicate becomes `artifact` instead of vanishing; an empty one stays absent.
  predicate: value => (value ? (oneOf(value, planPredicates) ?? 'artifact') : undefined),
  // The sanitizer serves only as a test here. The stored object itself is returned, including
  // fields that the type doesn't know.
  association: value => (sanitizePlanAssociation(value) ? (value as PlanAssociation) : null),
  // A text `summary` is the one requirement; the other fields go unchecked despite the cast.
  result: value => (typeof fieldsOf(value).summary === 'string' ? (value as PlanResult) : undefined),
  olderTarget: () => undefined,
}

export const sanitizeLocalPlan = (value: unknown): LocalPlan | null => readPlan(value, strict)

export const normalizeScheduledPlan = (value: unknown): LocalPlan | null => readPlan(value, lenient)

export function normalizePlansWorkspace(value: unknown): LocalPlanWorkspace {
  const stored = fieldsOf(value)
  // A fraction, a string or a missing value gives 0, and so does a negative number.
  const storageRevision = Number.isSafeInteger(stored.storageRevision) ? Math.max(0, Number(stored.storageRevision)) : 0
  // The stored members come first so that the checked ones replace them. Others, such as
  // `cloudAuthority`, pass through unchecked.
  return { ...stored, schemaVersion: 1, storageRevision, plans: readableItems(stored.plans, sanitizeLocalPlan) }
}

/** The scheduler's view of the workspace. The members beside `plans` stay as stored. */
export type ScheduledWorkspace = Record<string, unknown> & { plans: LocalPlan[] }

export function normalizeScheduledWorkspace(value: unknown): ScheduledWorkspace {
  const stored = fieldsOf(value)
  // Unlike `normalizePlansWorkspace`, this neither adds nor corrects the version and the revision.
  return { ...stored, plans: readableItems(stored.plans, normalizeScheduledPlan) }
}

function readPlan(value: unknown, read: Reading): LocalPlan | null {
  const stored = fieldsOf(value)
  const { id, title } = stored
  // An empty title is accepted, an empty id isn't: occurrence keys begin with the id.
  if (typeof id !== 'string' || !id || typeof title !== 'string') return null
  // Anything but `agent` reads as `human`, and a human plan ends up with `resultRequired` false
  // whatever was stored.
  const type = stored.type === 'agent' ? 'agent' : 'human'
  // Either form is enough, so an older record with only `target` still continues its session.
  const continues = stored.sessionTarget === 'existing' || stored.target === 'continue'
  // Limits apply after unreadable entries are gone, so those don't use up places. Associations
  // keep the first 100, while history and logs keep their ends, where the newest entries are.
  return {
    id: cutText(id, 180),
    type,
    title: cutText(title, 100),
    ...readSchedule(stored, read),
    note: textUpTo(stored.note, 10_000) ?? '',
    status: oneOf(stored.status, ['paused', 'done']) ?? 'active',
    target: read.olderTarget(continues),
    sessionTarget: continues ? 'existing' : 'new',
    sessionId: read.text(stored.sessionId, 200),
    projectId: read.text(stored.projectId, 200),
    ...readRunMarkers(stored, read),
    associations: readableItems(stored.associations, read.association).slice(0, 100),
    resultRequired: type === 'agent' && stored.resultRequired !== false,
    latestResult: read.result(stored.latestResult),
    executionHistory: readableItems(stored.executionHistory, read.result).slice(-planHistoryLimit),
    logs: readableItems(stored.logs, line => (typeof line === 'string' ? line : null)).slice(-planLogLimit),
  }
}

function readSchedule(stored: Record<string, unknown>, read: Reading) {
  // A plan without a valid date or time gets null, and `planOccurrence` then finds nothing due by
  // time. Duration falls back to 60 minutes, but an absent interval stays absent.
  return {
    date: read.date(stored.date) ?? null,
    time: read.time(stored.time) ?? null,
    duration: clamped(stored.duration, 1, 1440) ?? 60,
    scheduleMode: oneOf(stored.scheduleMode, ['window']) ?? 'point',
    endDate: read.date(stored.endDate),
    endTime: read.time(stored.endTime),
    intervalMinutes: clamped(stored.intervalMinutes, 1, 1440),
    repeat: oneOf(stored.repeat, planRepeats) ?? 'once',
    trigger: oneOf(stored.trigger, planTriggers) ?? 'time',
    source: read.text(stored.source, 255),
    predicate: read.predicate(stored.predicate),
    artifact: read.text(stored.artifact, 1024),
  } satisfies Partial<LocalPlan>
}

function readRunMarkers(stored: Record<string, unknown>, read: Reading) {
  // An occurrence key adds 17 characters to the plan's id, as in ':2025-03-04:09:00'. With ids
  // limited to 180 that makes 197, well within the 300 allowed.
  return {
    lastRunAt: read.text(stored.lastRunAt, 64),
    lastRunStatus: oneOf(stored.lastRunStatus, ['running', 'success', 'failed', 'skipped', 'waiting_result']),
    lastRunSessionId: read.text(stored.lastRunSessionId, 200),
    activeExecutionId: read.text(stored.activeExecutionId, 180),
    lastOccurrenceKey: read.text(stored.lastOccurrenceKey, 300),
    runCount: clamped(stored.runCount, 0, 100_000),
    eventMatchedAt: read.text(stored.eventMatchedAt, 64),
  } satisfies Partial<LocalPlan>
}

function clamped(value: unknown, least: number, most: number): number | undefined {
  // Numbers outside the range move to its nearest end, and fractions within it stay. Infinity and
  // NaN count as absent, so the caller's default applies.
  return typeof value === 'number' && Number.isFinite(value) ? clamp(value, least, most) : undefined
}
