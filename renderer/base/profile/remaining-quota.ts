/*
 * Validates the usage windows and words what is left of them. Both texts rest on
 * quotaRemainingPercent, which holds the share between 0 and 100; rounding down is left to the
 * callers.
 */
import * as v from 'valibot'
import { clamp } from '../../../lib/pure/clamp.ts'

const figure = v.pipe(v.number(), v.finite())
/**
 * A missing use counts as 0, but a missing limit stays missing, so that its window can be left
 * out.
 */
const usageWindow = v.nullish(v.object({ limit: v.nullish(figure), used: v.nullish(figure, 0) }))

export const usageLimitsSchema = v.object({ windows: v.nullish(v.object({ '5h': usageWindow, week: usageWindow })) })

type UsageLimits = v.InferOutput<typeof usageLimitsSchema>

export const quotaKinds = ['5h', 'week'] as const
export const quotaKindWords = { '5h': '五小时', week: '周' }

interface Usage {
  limit: number
  used: number
}

export function quotaRemainingPercent({ limit, used }: Usage): number {
  // Multiplied first: 29 / 100 * 100 is a hair below 29.
  return limit > 0 ? clamp(((limit - used) * 100) / limit, 0, 100) : 0
}

/** Without the percent sign. */
export function quotaRemainingText(usage: Usage): string {
  const percent = quotaRemainingPercent(usage)
  // A remainder of 0.5 would be cut to 0 and read as used up, so it gets words of its own.
  return percent > 0 && percent < 1 ? '小于 1' : String(Math.floor(percent))
}

export interface RemainingQuota {
  short: string
  long: string
}

export function describeRemainingQuota(limits: UsageLimits | undefined): RemainingQuota | undefined {
  const figures = quotaKinds.flatMap(kind => {
    const usage = limits?.windows?.[kind]
    // A limit of 0 is left out like a missing one, where quotaRemainingPercent alone would say 0.
    // An empty list lets flatMap drop the window.
    if (!usage?.limit) return []
    const percent = quotaRemainingPercent({ limit: usage.limit, used: usage.used })
    return { label: quotaKindWords[kind], text: `${Math.floor(percent)}%` }
  })
  if (figures.length === 0) return undefined
  return {
    short: figures.map(({ text }) => text).join(' · '),
    long: figures.map(({ label, text }) => `${label}剩余 ${text}`).join(' · '),
  }
}
