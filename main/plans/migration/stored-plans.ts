import { fieldsOf } from '../../../lib/pure/records.ts'
import { sha256Hex } from '../../../lib/sha256.ts'

/** As it lies in the store. The cloud keeps it like that, with whatever this version doesn't understand. */
export type StoredPlan = Record<string, unknown>

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const storedPlansOf = (workspace: unknown): StoredPlan[] => listOf(fieldsOf(workspace).plans).map(fieldsOf)

/** Follows the order of the members. */
export const hashPlanJson = (value: unknown): string => sha256Hex(JSON.stringify(value))

/** Equal for values that differ only in the order of their members, or in absent ones. */
export function canonicalPlanJson(value: unknown): string {
  return JSON.stringify(value ?? null, (_name, member: unknown) => {
    const entries = Object.entries(fieldsOf(member)).sort(([one], [other]) => (one < other ? -1 : 1))
    return entries.length > 0 ? Object.fromEntries(entries) : member
  })
}

/** The backup may hold results and log lines that the plan has dropped since. */
export function mergedWithBackup(plan: StoredPlan, backup: unknown): StoredPlan {
  const saved = storedPlansOf(backup).find(({ id }) => id === plan.id) ?? plan
  const executionHistory = mergePlanRuns(listOf(saved.executionHistory), listOf(plan.executionHistory))
  return { ...saved, ...plan, executionHistory, logs: saved.logs ?? plan.logs }
}

function mergePlanRuns(first: unknown[], second: unknown[]): unknown[] {
  const keyOf = (run: unknown) => fieldsOf(run).id || fieldsOf(run).runId
  const merged = [...first]
  for (const run of second) {
    const key = keyOf(run)
    const index = merged.findIndex(known =>
      key ? keyOf(known) === key : JSON.stringify(known) === JSON.stringify(run),
    )
    if (index < 0) merged.push(run)
    else if (key) merged[index] = { ...fieldsOf(merged[index]), ...fieldsOf(run) }
  }
  return merged
}
