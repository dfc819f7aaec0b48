/*
 * Turns untyped stored data into plan results and the associations they list, so that what comes
 * out has known fields and bounded texts. `sanitizePlanResult` runs its artifacts through
 * `sanitizePlanAssociation` by way of `readableItems`, which drops those that come back as null. A
 * missing required text rejects the whole record, while an unknown choice falls back to a default
 * and a bad optional field becomes undefined. Nothing here throws on its own account or changes
 * its input.
 */
import { fieldsOf, isRecord, oneOf } from '../../lib/pure/records.ts'
import { cutText } from '../../lib/pure/text/cut-text.ts'
import type { PlanAssociation, PlanResult } from './local-plan.ts'
import { associationKinds, associationRoles, planResultStatuses, trimmedText } from './plan-values.ts'

export const textUpTo = (value: unknown, limit: number): string | undefined =>
  typeof value === 'string' ? cutText(value, limit) : undefined

/** The items that `read` accepts. What isn't a list has none. */
export const readableItems = <Item>(list: unknown, read: (item: unknown) => Item | null | undefined): Item[] =>
  Array.isArray(list) ? list.flatMap(item => read(item) ?? []) : []

/**
 * Null tells `readableItems` to leave this entry out, so one bad association doesn't cost the rest
 * of a list.
 */
export function sanitizePlanAssociation(value: unknown): PlanAssociation | null {
  const stored = fieldsOf(value)
  const { id, label, ref } = stored
  // Only the type counts here: an empty text passes, and a text that is too long is cut below, not
  // refused.
  if (typeof id !== 'string' || typeof label !== 'string' || typeof ref !== 'string') return null
  return {
    id: cutText(id, 180),
    kind: oneOf(stored.kind, associationKinds) ?? 'local-file',
    role: oneOf(stored.role, associationRoles) ?? 'context',
    label: cutText(label, 255),
    ref: cutText(ref, 2000),
    path: textUpTo(stored.path, 2000),
    projectId: textUpTo(stored.projectId, 200),
    sessionId: textUpTo(stored.sessionId, 200),
    cloudNodeId: textUpTo(stored.cloudNodeId, 200),
    cloudScope: oneOf(stored.cloudScope, ['owned', 'shared']),
    versionId: textUpTo(stored.versionId, 255),
    contentDigest: textUpTo(stored.contentDigest, 255),
  }
}

/**
 * Artifacts are read first and cut to 50 afterwards, so unreadable ones don't use up places: of 60
 * entries with 15 unreadable, 45 remain. Metrics are filtered before their cut for the same
 * reason. Without a `reportedAt` the present time is filled in, so two runs over the same value
 * can differ.
 */
export function sanitizePlanResult(value: unknown): PlanResult | undefined {
  const stored = fieldsOf(value)
  const { id, runId, summary, artifacts, metrics } = stored
  if (typeof id !== 'string' || typeof runId !== 'string' || typeof summary !== 'string') return undefined
  return {
    id: cutText(id, 180),
    runId: cutText(runId, 180),
    status: oneOf(stored.status, planResultStatuses) ?? 'missing',
    summary: cutText(summary, 10_000),
    detail: textUpTo(stored.detail, 30_000),
    startedAt: trimmedText(stored.startedAt, 64),
    finishedAt: trimmedText(stored.finishedAt, 64),
    artifacts: Array.isArray(artifacts) ? readableItems(artifacts, sanitizePlanAssociation).slice(0, 50) : undefined,
    metrics: isRecord(metrics) ? Object.fromEntries(Object.entries(metrics).filter(isMetric).slice(0, 50)) : undefined,
    sessionId: trimmedText(stored.sessionId, 200),
    reportedBy: oneOf(stored.reportedBy, ['agent', 'user']) ?? 'system',
    reportedAt: trimmedText(stored.reportedAt, 64) ?? new Date().toISOString(),
  }
}

/**
 * Nested objects, lists and null are left out, which keeps each metric a single plain value.
 */
function isMetric(entry: [string, unknown]): entry is [string, string | number | boolean] {
  return ['string', 'number', 'boolean'].includes(typeof entry[1])
}
