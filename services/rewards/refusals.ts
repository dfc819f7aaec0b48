/*
 * Holds the HTTP status and the user's message for each reason to refuse a reward operation, and
 * builds the error from them by code.
 */
import { HttpRefusal } from '../http/http-refusal.ts'

/**
 * The keys are sent to clients as error codes, and the tests compare them. Being constant, the
 * table also gives the compiler the list of valid codes, so a misspelt one doesn't compile.
 */
const refusals = {
  REWARDS_NOT_ENABLED: [403, '邀请奖励暂未开放。'],
  REFERRAL_CODE_INVALID: [400, '邀请码无效或已停用'],
  POINTS_NOT_ENABLED: [403, '积分活动尚未开放。'],
  POINTS_ACCOUNT_INELIGIBLE: [403, '此账号暂不参加积分活动。'],
  POINTS_REDEMPTIONS_PAUSED: [403, '积分兑换暂时关闭。'],
  POINTS_ITEM_UNAVAILABLE: [409, '此商品已下架或兑完。'],
  POINTS_REDEMPTION_LIMIT: [409, '已达到个人兑换上限。'],
  POINTS_INSUFFICIENT: [409, '积分不足。'],
  POINTS_DOWNGRADE_NOT_ALLOWED: [409, '当前或待生效会员高于此套餐。'],
  POINTS_PREVIEW_CHANGED: [409, '预览之后情况已变化。'],
  POINTS_PREVIEW_EXPIRED: [409, '预览已过期。'],
  PLAN_NOT_CONFIGURED: [409, '此奖励对应的套餐暂不可用。'],
  REWARD_OPERATION_CONFLICT: [409, '此预览已用于另一笔操作。'],
  REWARD_OPERATION_NOT_FOUND: [404, '未找到这笔操作。'],
  ACTIVITY_REWARDS_NOT_ENABLED: [403, '活动奖励尚未开放。'],
  ACTIVITY_CODES_PAUSED: [403, '活动码领取已暂停。'],
  ACTIVITY_CODE_INVALID: [400, '活动码无效。'],
  ACTIVITY_CODE_NOT_STARTED: [409, '此活动尚未开始。'],
  ACTIVITY_CODE_EXPIRED: [410, '此活动码已过期。'],
  ACTIVITY_CODE_INELIGIBLE: [403, '注册时间不符合活动条件。'],
  ACTIVITY_CODE_EXHAUSTED: [409, '此码已领完。'],
  ACTIVITY_CODE_USER_LIMIT: [409, '已达到本次活动的领取上限。'],
  ACTIVITY_CODE_RATE_LIMITED: [429, '尝试次数较多，请稍后再试。'],
} as const

/**
 * The error is returned and not thrown. The throw stays with the caller, where the compiler can
 * see that the path ends.
 */
export function rewardRefusal(code: keyof typeof refusals): HttpRefusal {
  const [status, message] = refusals[code]
  return new HttpRefusal(status, code, message)
}
