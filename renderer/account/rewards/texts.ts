/*
 * Keeps the wording of the rewards dialog in Chinese and English, and turns a failed request into
 * a sentence for the user. The stores put the resulting pair in their state, and the view picks
 * the language when it draws. Errors are matched by code, so the message that an error carries
 * isn't shown.
 */
import { lookUp } from '../../../lib/pure/records.ts'
import { DesktopRequestError, refusalCode } from '../../base/index.ts'
import type { Bilingual } from './wording.ts'

/**
 * `satisfies` checks that each entry is a pair, yet keeps the exact keys, so a misspelt name fails
 * to compile. It also keeps the entries typed as pairs, without which they couldn't be spread into
 * `say(...)`. The entries `unavailable`, `failed` and `copyFailed` bear the same names as values
 * of `problem` in the state of `RewardsStore`; rename them together.
 */
export const rewardsDialogTexts = {
  title: ['邀请与奖励', 'Invitations and rewards'],
  description: ['邀请好友、积累积分，兑换适合你的奖励。', 'Invite friends, collect points and choose your rewards.'],
  code: ['我的邀请码', 'Your invitation code'],
  copy: ['复制邀请码', 'Copy code'],
  share: ['复制邀请文案', 'Copy invitation'],
  copied: ['已复制', 'Copied'],
  close: ['关闭邀请窗口', 'Close invitations'],
  retry: ['重试', 'Retry'],
  loading: ['正在读取奖励信息…', 'Loading rewards…'],
  noProgram: [
    '当前没有开放邀请红包活动。邀请码仍可用于注册归因，暂不承诺现金奖励。',
    'No cash referral campaign is open. Your code can still record attribution, with no cash reward promised.',
  ],
  ineligible: ['此账号暂不参加邀请奖励。', 'This account is not eligible for referral rewards.'],
  unavailable: ['邀请奖励暂未开放，请稍后再试。', 'Referral rewards are not available yet. Please try later.'],
  failed: ['部分信息读取未完成，请重试。', 'Some information could not be loaded. Please retry.'],
  copyFailed: ['复制未完成，可选中邀请码手动复制。', 'Copy failed. You can select and copy the code manually.'],
  benefits: ['查看会员与卡包', 'View membership and cards'],
} satisfies Record<string, Bilingual>

/**
 * The keys are compared with the code exactly as it arrives. Since that may be any string, the
 * type is an open record, and a code without an entry is no error here.
 */
const rewardsErrorTexts: Record<string, Bilingual> = {
  POINTS_INSUFFICIENT: ['积分不足，请刷新余额后重试。', 'Not enough points. Refresh your balance.'],
  POINTS_PREVIEW_CHANGED: [
    '积分、价格或会员排期已变化，请重新确认兑换。',
    'Your balance, price or membership schedule changed. Please review again.',
  ],
  POINTS_PREVIEW_EXPIRED: ['兑换预览已过期，请重新确认。', 'This preview expired. Please review again.'],
  POINTS_DOWNGRADE_NOT_ALLOWED: [
    '当前或待生效会员高于此套餐，请选择同档或更高档会员。',
    'Choose the same or a higher tier than your current or scheduled membership.',
  ],
  POINTS_ITEM_UNAVAILABLE: [
    '此兑换商品已下架或兑完，请刷新列表。',
    'This reward is no longer available. Refresh the list.',
  ],
  POINTS_REDEMPTION_LIMIT: ['已达到此商品的个人兑换上限。', 'You have reached the redemption limit for this reward.'],
  POINTS_REDEMPTIONS_PAUSED: [
    '积分兑换暂时关闭，已有积分和会员权益保留。',
    'Redemptions are paused. Your points and membership remain available.',
  ],
  POINTS_ACCOUNT_INELIGIBLE: ['此账号暂不参加积分活动。', 'This account is not eligible for points rewards.'],
  POINTS_NOT_ENABLED: ['积分活动尚未开放。', 'Points rewards are not available yet.'],
  SESSION_CHANGED: ['账号已切换，请关闭后重新打开。', 'Your account changed. Close and reopen this window.'],
  REWARD_OPERATION_CONFLICT: [
    '此操作的信息已变化，请查看兑换记录核对。',
    'This request changed. Check your redemption history.',
  ],
  ACTIVITY_REWARDS_NOT_ENABLED: [
    '活动码与刷新卡兑换尚未开放。',
    'Activity codes and card rewards are not available yet.',
  ],
  ACTIVITY_CODES_PAUSED: [
    '此活动暂未开放或已暂停，已有奖励保留。',
    'This campaign is not open or is paused. Existing rewards are retained.',
  ],
  ACTIVITY_CODE_INVALID: [
    '活动码无效，请核对后重新输入。邀请码请在注册时填写。',
    'This activity code is invalid. Invitation codes belong in registration.',
  ],
  ACTIVITY_CODE_EXPIRED: ['此活动码已过期。', 'This activity code expired.'],
  ACTIVITY_CODE_NOT_STARTED: ['此活动尚未开始。', 'This campaign has not started.'],
  ACTIVITY_CODE_INELIGIBLE: [
    '你的注册时间不符合本次活动条件。',
    'Your registration date does not qualify for this campaign.',
  ],
  ACTIVITY_CODE_EXHAUSTED: ['此码已被领取或活动名额已领完。', 'This code or campaign has no claims remaining.'],
  ACTIVITY_CODE_USER_LIMIT: ['你已达到本次活动的领取上限。', 'You have reached this campaign’s claim limit.'],
  ACTIVITY_CODE_RATE_LIMITED: ['尝试次数较多，请稍后再试。', 'Too many attempts. Please try again later.'],
  PLAN_NOT_CONFIGURED: [
    '此奖励对应的会员套餐暂不可用，请稍后重试。',
    'The membership plan for this reward is currently unavailable.',
  ],
}

/**
 * Also what the user reads when the storage is full or a preview is malformed, as neither failure
 * has an entry above.
 */
const unknownFailure: Bilingual = ['操作未完成，请稍后重试。', 'Could not complete the request. Please retry.']

/**
 * The service's own code goes first, and the code of a `DesktopRequestError` counts only when
 * there is none. A refusal with `REWARD_OPERATION_CONFLICT`, for example, gets the sentence that
 * sends the user to the redemption history.
 */
export function rewardsErrorText(error: unknown): Bilingual {
  const code = refusalCode(error) ?? (error instanceof DesktopRequestError ? error.code : '')
  // A code may equal the name of an inherited property, such as `constructor`. That must end in
  // `unknownFailure` too, and not in a function taken for a text.
  return lookUp(rewardsErrorTexts, code) ?? unknownFailure
}
