/*
 * Checks the shape of a usage answer and turns it into a short and a long text on what is left.
 */
import * as v from 'valibot'

const usageWindow = v.nullish(v.object({ limit: v.nullish(v.number()), used: v.nullish(v.number(), 0) }))

export const usageLimitsSchema = v.object({ windows: v.nullish(v.object({ '5h': usageWindow, week: usageWindow })) })

type UsageLimits = v.InferOutput<typeof usageLimitsSchema>

const windowLabels = [
  ['5h', '五小时'],
  ['week', '周'],
] as const

export interface RemainingQuota {
  short: string
  long: string
}

export function describeRemainingQuota(limits: UsageLimits | undefined): RemainingQuota | undefined {
  const figures = windowLabels.flatMap(([kind, label]) => {
    const usage = limits?.windows?.[kind]
    // A limit that is missing, null or 0 gives no figure, which also rules out dividing by zero.
    if (!usage?.limit) return []
    // Multiplied first: 29 / 100 * 100 is a hair below 29.
    const percent = Math.floor(((usage.limit - usage.used) * 100) / usage.limit)
    // Kept within 0 and 100: 120 used of 100 gives -20, shown as 0%.
    return { label, text: `${Math.min(100, Math.max(0, percent))}%` }
  })
  if (figures.length === 0) return undefined
  return {
    short: figures.map(({ text }) => text).join(' · '),
    long: figures.map(({ label, text }) => `${label}剩余 ${text}`).join(' · '),
  }
}
