import { dayMs, hourMs } from '../store/durations.ts'
import type { Quotas } from './quotas.ts'
import type { RefreshCards } from './refresh-cards.ts'

interface SampleDependencies {
  quotas: Quotas
  refreshCards: RefreshCards
  now(): number
}

/** Some use in each of the two windows, and a card for each. */
export function addMembershipSamples({ quotas, refreshCards, now }: SampleDependencies, accountId: number): void {
  quotas.charge(accountId, 9_500_000, now() - 2 * dayMs)
  quotas.charge(accountId, 1_200_000, now() - hourMs)
  refreshCards.add(accountId, '5h', now() + 25 * dayMs)
  refreshCards.add(accountId, 'week', now() + 40 * dayMs)
}
