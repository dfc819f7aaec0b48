import { dayMs, hourMs } from '../store/durations.ts'
import type { Memberships } from './memberships.ts'

interface SampleDependencies {
  memberships: Memberships
  now(): number
}

/** Some use in each of the two windows. */
export function addMembershipSamples({ memberships, now }: SampleDependencies, accountId: number): void {
  memberships.charge(accountId, 9_500_000, now() - 2 * dayMs)
  memberships.charge(accountId, 1_200_000, now() - hourMs)
}
