/*
 * Turns a stored reward into what an account would get, and hands it out. grant builds on preview,
 * so the receipt shows the same figures as the preview would at that moment. Points go to the
 * ledger, memberships and refresh cards to their own services. A new type of reward needs a branch
 * in both methods.
 */
import type { Memberships } from '../membership/memberships.ts'
import { isTier, plans, type QuotaKind, type Tier } from '../membership/plans.ts'
import type { RefreshCards } from '../membership/refresh-cards.ts'
import { periodAfter } from '../membership/schedule.ts'
import { dayMs, isoTime } from '../store/durations.ts'
import type { Points } from './points.ts'
import { rewardRefusal } from './refusals.ts'

/** As the staff have set it up. It is stored, so the plan that it names may since have gone. */
export type Reward =
  | { type: 'points'; points: number }
  | { type: 'refresh_card'; card_kind: QuotaKind; quantity: number; valid_days: number }
  | { type: 'membership'; plan: string; months: number }

interface RewardsDependencies {
  points: Points
  memberships: Memberships
  refreshCards: RefreshCards
  now(): number
}

/** Hands out what points have bought or an activity code has won. */
export class Rewards {
  constructor(private readonly dependencies: RewardsDependencies) {}

  /** The reward as this account would get it now. */
  preview(accountId: number, reward: Reward) {
    const { points, memberships, now } = this.dependencies
    if (reward.type === 'points') return { ...reward, balance_after: points.balance(accountId) + reward.points }
    if (reward.type === 'refresh_card') return reward
    // If the account has periods ahead, the new one is placed with regard to them and reported as
    // deferred. With none it is immediate.
    const ahead = memberships.periodsAhead(accountId)
    const { startsAt, endsAt } = periodAfter(ahead, { tier: tierOf(reward), months: reward.months, source: '' }, now())
    const activation = ahead.length > 0 ? 'deferred' : 'immediate'
    return { ...listedReward(reward), starts_at: isoTime(startsAt), ends_at: isoTime(endsAt), activation }
  }

  /** Returns the reward as the receipt shows it. */
  grant(accountId: number, reward: Reward, { name, source }: { name: string; source: string }): object {
    const { points, memberships, refreshCards, now } = this.dependencies
    // This has to come before the booking. With a balance of 100 and a reward of 50 it gives 150,
    // but after the booking it would count the 50 twice and give 200. A plan that is gone is also
    // refused here, before anything is added.
    const granted = this.preview(accountId, reward)
    switch (reward.type) {
      case 'points':
        points.book(accountId, reward.points, name)
        return granted
      case 'membership':
        memberships.addReward(accountId, { tier: tierOf(reward), months: reward.months, source })
        return granted
      case 'refresh_card': {
        // Computed once, so that all the cards expire together and the receipt's time holds for
        // each.
        const expiresAt = now() + reward.valid_days * dayMs
        for (let count = 0; count < reward.quantity; count++) refreshCards.add(accountId, reward.card_kind, expiresAt)
        return { ...granted, expires_at: isoTime(expiresAt) }
      }
    }
  }
}

/**
 * For display, so a plan that is gone isn't refused: its stored name becomes the label. tierOf, by
 * contrast, throws.
 */
export function listedReward(reward: Reward) {
  if (reward.type !== 'membership') return reward
  const { type, plan, months } = reward
  return { type, months, ...(isTier(plan) ? { plan_name: plans[plan].name } : { label: plan }) }
}

export function tierOf({ plan }: { plan: string }): Tier {
  if (!isTier(plan)) throw rewardRefusal('PLAN_NOT_CONFIGURED')
  return plan
}
