// Codes leave out 0, 1, I and O, which are easily mistaken for each other.
const invitationCodePattern = /^[2-9A-HJ-NP-Z]{8}$/
const activityCodePattern = /^[2-9A-HJ-NP-Z]{24}$/

const wrongFieldHints = {
  activity: {
    chinese: '你填写的是好友邀请码格式，请让新用户在注册时填写。领取奖励请使用运营发放的活动码。',
    english:
      'This looks like a friend invitation code. New users enter it during registration. To claim a reward, use an activity code issued by the team.',
  },
  invitation: {
    chinese:
      '你填写的是奖励活动码格式。请先完成注册，再到「邀请与奖励 → 活动码」领取；此处只填写好友的邀请码，没有可留空。',
    english:
      'This looks like a reward activity code. Finish registering, then redeem it under Invitations and rewards → Activity code. Enter a friend invitation code here, or leave this optional field blank.',
  },
}

/** The field is optional: a blank one is valid and has no code. */
export function parseReferralCode(value: unknown): { valid: boolean; code?: string } {
  if (value === undefined || value === null) return { valid: true }
  if (typeof value !== 'string' || value.length > 32) return { valid: false }
  const code = value.trim().toUpperCase()
  if (!code) return { valid: true }
  return invitationCodePattern.test(code) ? { valid: true, code } : { valid: false }
}

/** What to tell someone who typed the other kind of code into this field. */
export function codeFormatHint(text: unknown, field: 'invitation' | 'activity', chinese = true): string | undefined {
  if (typeof text !== 'string' || text.length > 40) return undefined
  const isOtherKind = field === 'activity' ? parseReferralCode(text).code !== undefined : isActivityCode(text)
  return isOtherKind ? wrongFieldHints[field][chinese ? 'chinese' : 'english'] : undefined
}

function isActivityCode(text: string): boolean {
  return activityCodePattern.test(text.trim().toUpperCase().replace(/[- ]/g, ''))
}
