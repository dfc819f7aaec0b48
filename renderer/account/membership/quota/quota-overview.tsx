/*
 * Summarises the membership above its quotas: what is in force, what is scheduled next and how
 * much of each usage window is left. The subscription and the usage windows arrive separately, so
 * either part can show its own fallback sentence without the other.
 */
import { quotaKinds, quotaKindWords, quotaRemainingPercent, quotaRemainingText } from '../../../base/index.ts'
import { formatMembershipTime } from '../labels.ts'
import type { MembershipState } from '../membership-store.ts'
import type { CurrentSubscription, UsageWindow } from '../records.ts'
import { QuotaBar } from './quota-bar.tsx'
import './quota.css'

interface QuotaOverviewProps extends Pick<MembershipState, 'windows'> {
  current: CurrentSubscription
}

export function QuotaOverview({ current, windows }: QuotaOverviewProps) {
  // The first entry is taken as the next to start, so the order of the list matters. An empty list
  // gives undefined, and the sentence is left out.
  const [next] = current.scheduled
  const isWelcomePending = current.welcome_offer?.status === 'pending'
  return (
    <section className="vrd-section vrd-membership-overview">
      <p>五小时额度与周额度共同生效，到期后可续购一个月会员。</p>
      {!current.active && (
        <p>
          {isWelcomePending
            ? '新用户一个月会员已登记，等待套餐开放。'
            : '当前没有生效会员。新用户赠送权益以注册时的活动为准。'}
        </p>
      )}
      {next && (
        <p>{`后续已安排 ${current.scheduled.length} 份会员权益，下次生效：${formatMembershipTime(next.starts_at)}`}</p>
      )}
      {windows ? (
        <div className="vrd-quotas">
          {quotaKinds.map(
            kind => windows[kind] && <Quota key={kind} word={quotaKindWords[kind]} usage={windows[kind]} />,
          )}
        </div>
      ) : (
        <p>开通会员后可查看五小时额度与周额度。</p>
      )}
    </section>
  )
}

/**
 * The text and the bar work from the same usage but through different helpers, as the text can say
 * "less than 1" where the bar needs a number.
 */
function Quota({ word, usage }: { word: string; usage: UsageWindow }) {
  return (
    <div className="vrd-quota">
      <b>{word}额度</b>
      <span>剩余 {quotaRemainingText(usage)}%</span>
      <QuotaBar percent={quotaRemainingPercent(usage)} label={`${word}剩余额度`} />
      <small>重置时间：{formatMembershipTime(usage.reset_at)}</small>
    </div>
  )
}
