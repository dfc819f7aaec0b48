/*
 * Fills the services with sample shop items, activity codes, and the points and referral of one
 * account. The data goes in through the services' own methods. Nothing looks for earlier samples,
 * so a second run would add the shop items again under new ids.
 */
import { type EnrolmentDependencies, enrol } from '../account/enrolment.ts'
import type { QuotaKind } from '../membership/plans.ts'
import { dayMs } from '../store/durations.ts'
import { newSecret } from '../store/tokens.ts'
import type { ActivityCodes, NewCode } from './activity-codes.ts'
import type { Points } from './points.ts'
import type { Referrals } from './referrals.ts'
import type { Reward } from './rewards.ts'
import type { NewItem, Shop } from './shop.ts'

interface SampleDependencies extends EnrolmentDependencies {
  points: Points
  referrals: Referrals
  shop: Shop
  activityCodes: ActivityCodes
  now(): number
}

const month = (plan: string): Reward => ({ type: 'membership', plan, months: 1 })
/**
 * With the defaults, cards('week') is one card with valid_days 30, while cards('5h', 3, 60) is
 * three with 60.
 */
const cards = (card_kind: QuotaKind, quantity = 1, valid_days = 30): Reward => ({
  type: 'refresh_card',
  card_kind,
  quantity,
  valid_days,
})

/**
 * The shop lists items in this order. Without perUserLimit there is no limit for an account, and
 * the item with remaining 0 is listed but can't be redeemed.
 */
const items: NewItem[] = [
  { catalog: 'points', name: 'Pro 会员一个月', reward: month('pro'), price: 3600, remaining: 48, perUserLimit: 1 },
  { catalog: 'points', name: 'Ultra 会员一个月', reward: month('ultra'), price: 9800, remaining: 12, perUserLimit: 1 },
  { catalog: 'rewards', name: '周额度刷新卡', reward: cards('week'), price: 800, remaining: 126, perUserLimit: 2 },
  { catalog: 'rewards', name: '五小时刷新卡', reward: cards('5h'), price: 200, remaining: 540 },
  { catalog: 'rewards', name: '五小时刷新卡三张装', reward: cards('5h', 3, 60), price: 540, remaining: 0 },
]

const codes: NewCode[] = [
  { name: '开学季积分', reward: { type: 'points', points: 1200 }, remaining: 100 },
  { name: '组会加油卡', reward: cards('5h', 2), remaining: 100 },
  { name: '年会赠礼', reward: month('pro'), remaining: 100 },
]

const colleague = { phone: '13800000098', nickname: '苏晴', avatarId: 'lab-v1-12' }
const feedbackWeeks = 12

/** The catalogues, a code for each kind of reward, and 2,480 points: from feedback, and for inviting a colleague. */
export function addRewardSamples(dependencies: SampleDependencies, accountId: number): void {
  const { points, referrals, shop, activityCodes, now } = dependencies
  for (const item of items) shop.addItem(item)
  for (const code of codes) activityCodes.add(code)
  // Counts down so that the oldest entry is booked first, 84 days back, and the newest last, 7
  // days back. Twelve times 190 makes 2,280 points.
  for (let week = feedbackWeeks; week > 0; week--) points.book(accountId, 190, '每周使用反馈', now() - week * 7 * dayMs)
  referrals.record(accountId, enrol(dependencies, { ...colleague, password: newSecret() }).id, now() - 3 * dayMs)
}
