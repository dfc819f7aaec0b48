/*
 * Describes a reward in up to three lines: what it is, when it applies and what to know about its
 * use. The shop, its receipts and the history share this component, so the same reward reads alike
 * in each. The period and month texts are exported as well, for records that carry those fields
 * without a reward.
 */
import type { Reward } from './records.ts'
import { useWording, type Wording } from './wording.ts'

/**
 * Kept to the two optional ends, so that rewards, previews, receipts and history records all fit.
 */
interface Period {
  starts_at?: string | null
  ends_at?: string | null
}

export function RewardSummary({ reward }: { reward: Reward }) {
  const wording = useWording()
  const period = periodText(reward, wording.time)
  // Shown only together with a period, because the words lead up to its dates.
  const start = reward.activation === 'deferred' ? wording.say('顺延生效：', 'Starts after existing membership: ') : ''
  const note = noteOn(reward, wording)
  return (
    <div className="vrd-reward-summary">
      <span>{headlineOf(reward, wording)}</span>
      {period && <small>{start + period}</small>}
      {note && <small>{note}</small>}
    </div>
  )
}

/** Empty unless both ends are known. */
export function periodText({ starts_at, ends_at }: Period, time: (isoTime: string) => string): string {
  return starts_at && ends_at ? `${time(starts_at)} — ${time(ends_at)}` : ''
}

export function monthsText(months: number, { say }: Wording): string {
  return say(`${months} 个自然月`, `${months} calendar month(s)`)
}

function headlineOf(reward: Reward, wording: Wording): string {
  const { say } = wording
  // The cases cover the whole union, as rewards of other kinds became undefined when the answer
  // was parsed.
  switch (reward.type) {
    case 'points':
      return say(`${reward.points} 积分`, `${reward.points} points`)
    case 'refresh_card': {
      const kind = reward.card_kind === '5h' ? say('5 小时', '5-hour') : say('周', 'Weekly')
      return `${kind} ${say('额度刷新卡', 'quota refresh card')} × ${reward.quantity}`
    }
    case 'membership':
      return [reward.plan_name || reward.label, monthsText(reward.months, wording)].filter(Boolean).join(' · ')
  }
}

function noteOn(reward: Reward, { say, time }: Wording): string | undefined {
  // Tested by type so that a balance of 0 is still shown.
  if (reward.type === 'points' && typeof reward.balance_after === 'number') {
    return say('领取后积分：', 'Points after claim: ') + reward.balance_after
  }
  if (reward.type !== 'refresh_card') return undefined
  const { expires_at, valid_days } = reward
  const use = say(
    '进入卡包后手动使用，不会立即刷新额度。',
    'Use it from your card wallet when needed; receiving it does not reset usage.',
  )
  // A fixed expiry date takes precedence over a number of days. With neither, the note is just the
  // advice on use.
  if (expires_at) return `${say('有效期至 ', 'Valid until ')}${time(expires_at)} ${use}`
  return valid_days
    ? `${say(`领取后 ${valid_days} 天内有效。`, `Valid for ${valid_days} days after receipt.`)} ${use}`
    : use
}
