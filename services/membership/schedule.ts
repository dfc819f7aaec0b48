import { plans, type Tier } from './plans.ts'

export interface Period {
  tier: Tier
  startsAt: number
  endsAt: number
  /** What gave it, such as `order:<id>`. A month that a higher plan has interrupted is two periods of one source. */
  source: string
}

export interface Grant {
  tier: Tier
  months: number
  source: string
}

/** The same day and time so many months on, or the last day of a month that is too short. */
export function addMonths(ms: number, months: number): number {
  const date = new Date(ms)
  const year = date.getUTCFullYear()
  const month = date.getUTCMonth() + months
  const lastDay = new Date(Date.UTC(year, month + 1, 0)).getUTCDate()
  return date.setUTCFullYear(year, month, Math.min(date.getUTCDate(), lastDay))
}

/** The period of a reward. `ahead` are the periods that haven't ended, in order and without gaps. */
export function periodAfter(ahead: Period[], { tier, months, source }: Grant, now: number): Period {
  const startsAt = ahead.at(-1)?.endsAt ?? now
  return { tier, startsAt, endsAt: addMonths(startsAt, months), source }
}

/** A bought plan goes before the first lower one. What it displaces follows it, and loses no time. */
export function withPurchase(ahead: Period[], grant: Grant, now: number): Period[] {
  const place = ahead.findIndex(({ tier }) => plans[tier].rank < plans[grant.tier].rank)
  const lower = ahead[place]
  if (!lower) return [...ahead, periodAfter(ahead, grant, now)]

  const startsAt = Math.max(lower.startsAt, now)
  const bought = periodAfter([], grant, startsAt)
  const delayMs = bought.endsAt - startsAt
  const usedPart = lower.startsAt < startsAt ? [{ ...lower, endsAt: startsAt }] : []
  const displaced = [{ ...lower, startsAt }, ...ahead.slice(place + 1)].map(period => ({
    ...period,
    startsAt: period.startsAt + delayMs,
    endsAt: period.endsAt + delayMs,
  }))
  return [...ahead.slice(0, place), ...usedPart, bought, ...displaced]
}
