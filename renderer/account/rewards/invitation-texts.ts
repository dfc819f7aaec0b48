/*
 * Words the reward campaigns in Chinese and English, returned as pairs with the Chinese text
 * first. Both exported functions judge the same account data in the same order: an open points
 * rule wins over a cash programme, and without either the fallback depends on which accounts could
 * be read. campaignLine yields the sentence for the dialog, while invitationText joins a whole
 * message from single lines and takes its campaign line from ruleSentence.
 */
import type { PointsAccount, Referral } from './records.ts'
import { rewardsDialogTexts } from './texts.ts'
import type { Bilingual } from './wording.ts'

export interface Campaigns {
  referral?: Referral
  points?: PointsAccount
}

/** What the dialog says about the open campaign. */
export function campaignLine({ referral, points }: Campaigns): Bilingual | undefined {
  if (points?.rule) {
    const { inviter_points, invitee_points, daily_limit, total_limit } = points.rule
    // The account schema turns a missing figure into 0, and 0 leaves the newcomer's clause out of
    // the Chinese sentence.
    const forInvitee = invitee_points ? `，新人获 ${invitee_points} 积分` : ''
    return [
      `每位好友成功注册，邀请人获 ${inviter_points} 积分${forInvitee}。每日最多奖励 ${daily_limit} 次，累计 ${total_limit} 次，以活动预算和核验结果为准。`,
      `Each successful registration earns the inviter ${inviter_points} points and the new user ${invitee_points} points, limited to ${daily_limit} per day and ${total_limit} in total, subject to budget and verification.`,
    ]
  }
  // Reached only when no points rule is open, so a cash programme isn't mentioned beside a points
  // campaign.
  if (referral?.program) {
    const days = referral.program.completion_days
    return [
      `当前邀请红包活动：注册后 ${days} 天内完成并分享给 Tobin，按原活动规则核验领取。`,
      `Current cash campaign: complete and share within ${days} days of registration, subject to its verification rules.`,
    ]
  }
  // Without a points account the referral decides: if that is missing too, the result is undefined
  // and the dialog shows no campaign paragraph.
  if (!points) return referral && rewardsDialogTexts.noProgram
  return [
    '当前没有开放的邀请积分活动，邀请码仍可用于注册归因，已有积分保留。',
    'No invitation points campaign is open. Your code still records attribution and existing points remain available.',
  ]
}

/** What the user sends to a friend. */
export function invitationText(code: string, downloadPage: string, campaigns: Campaigns): Bilingual {
  const [chineseRule, englishRule] = ruleSentence(campaigns)
  const chinese = [
    '邀请你体验 Virelo 生物科研智能体：文献解析、科研 PPT、资料整理。',
    `下载 Virelo 电脑版：${downloadPage}`,
    `注册时填写我的邀请码：${code}`,
    chineseRule,
  ]
  const english = [
    'Try Virelo, the biology research agent, for literature analysis, research presentations, and data organization.',
    `Download Virelo Desktop: ${downloadPage}`,
    `My invitation code: ${code}`,
    englishRule,
  ]
  return [chinese.join('\n'), english.join('\n')]
}

function ruleSentence({ referral, points }: Campaigns): Bilingual {
  if (points?.rule) {
    const { inviter_points, invitee_points } = points.rule
    return [
      `好友成功注册，邀请人获 ${inviter_points} 积分，新人获 ${invitee_points} 积分；受活动预算、个人上限及核验规则约束。`,
      `Successful registration earns the inviter ${inviter_points} points and the new user ${invitee_points} points, subject to campaign budget, personal limits and verification.`,
    ]
  }
  if (referral?.program) {
    const days = referral.program.completion_days
    return [
      `注册后 ${days} 天内完成并分享给 Tobin，核验后按活动规则领取红包，名额有限。`,
      `Complete and share with Tobin within ${days} days of registration. Rewards follow campaign rules and availability.`,
    ]
  }
  // Unlike campaignLine this never yields undefined, because the message joins its lines without
  // leaving gaps out.
  return points
    ? ['目前没有开放的邀请积分活动。', 'No invitation points campaign is open.']
    : ['目前没有邀请现金活动。', 'No cash referral campaign is currently open.']
}
