/*
 * Reads the three accounts behind the rewards dialog side by side and returns what could be read,
 * with one problem for the whole. An account that the service doesn't offer comes back as
 * undefined without counting as a problem, while other refusals and malformed answers do count.
 * Once all three reads have ended, an eligible user without an invitation code gets one issued.
 */
import * as v from 'valibot'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { DesktopRequestClient, refusalCode, refusalStatus } from '../../base/index.ts'
import { checkedAnswer, parseAnswer } from '../service-answer.ts'
import {
  type PointsAccount,
  pointsAccountSchema,
  type Referral,
  type RewardsAccount,
  referralSchema,
  rewardsAccountSchema,
} from './records.ts'

export interface Rewards {
  referral: Referral | undefined
  points: PointsAccount | undefined
  rewards: RewardsAccount | undefined
  /** Some of the three couldn't be read. */
  problem: 'failed' | 'unavailable' | undefined
}

interface ReadOptions {
  revision: number
  signal: AbortSignal
}

/** Returns whatever can be read. It fails only when an invitation code is due and can't be issued. */
export async function readRewards(options: ReadOptions): Promise<Rewards> {
  // allSettled waits for all the reads and never rejects, so one failed account doesn't discard
  // the others.
  const outcomes = await Promise.allSettled([readReferral(options), readPoints(options), readActivityRewards(options)])
  const [referral, points, rewards] = outcomes
  // A referral refused with this code makes the problem 'unavailable', even if another read failed
  // as well.
  const isSwitchedOff = referral.status === 'rejected' && refusalCode(referral.reason) === 'REWARDS_NOT_ENABLED'
  const failure = outcomes.some(({ status }) => status === 'rejected') ? 'failed' : undefined
  return {
    referral: await withCode(resultOf(referral), options),
    points: resultOf(points),
    rewards: resultOf(rewards),
    problem: isSwitchedOff ? 'unavailable' : failure,
  }
}

function readReferral(options: ReadOptions): Promise<Referral> {
  // The schema keeps no list from this answer, so a page of one entry is enough.
  const params = { offset: 0, limit: 1 }
  return checkedAnswer(referralSchema, DesktopRequestClient.get('/v1/referrals/me', { ...options, params }))
}

async function withCode(referral: Referral | undefined, options: ReadOptions): Promise<Referral | undefined> {
  // A code is requested only for an eligible user who has none. A failure of that request isn't
  // caught here and rejects readRewards as a whole.
  if (!referral?.eligible || referral.code) return referral
  const issuing = DesktopRequestClient.post('/v1/referrals/code', undefined, options)
  return { ...referral, ...(await checkedAnswer(v.object({ code: v.string() }), issuing)) }
}

async function readPoints(options: ReadOptions): Promise<PointsAccount | undefined> {
  const account = await readAccount('/v1/activity-points/me', options)
  // A missing flag still counts as available here if there is a numeric balance. The empty record
  // that stands for a 404 has none and gives undefined.
  const isUsable = account.available !== false && typeof account.balance === 'number'
  return isUsable ? parseAnswer(pointsAccountSchema, account) : undefined
}

async function readActivityRewards(options: ReadOptions): Promise<RewardsAccount | undefined> {
  const account = await readAccount('/v1/activity-rewards/me', options)
  // Stricter than for points: the flag must be true, so a missing one means that there is no such
  // account.
  return account.available === true ? parseAnswer(rewardsAccountSchema, account) : undefined
}

/** A service that doesn't offer the account answers 404. */
async function readAccount(path: string, options: ReadOptions): Promise<Record<string, unknown>> {
  try {
    return fieldsOf(await DesktopRequestClient.get(path, options))
  } catch (error) {
    if (refusalStatus(error) === 404) return {}
    throw error
  }
}

function resultOf<Result>(outcome: PromiseSettledResult<Result>): Result | undefined {
  return outcome.status === 'fulfilled' ? outcome.value : undefined
}
