/*
 * Draws one plan of the membership page as a card, with its price, storage and, for the plan in
 * force, a badge and an end date. The tier rank decides both what is marked as current and whether
 * a purchase button appears; the click itself is left to the caller.
 */
import { GiB } from '../../../lib/pure/sizes.ts'
import { Button, Icon } from '../../ui/index.ts'
import { formatFen, formatMembershipTime } from './labels.ts'
import type { SubscriptionPlan } from './records.ts'

interface PlanCardProps {
  plan: SubscriptionPlan
  /** The membership in force. */
  active?: { rank: number; endsAt?: string | null }
  hasPendingOrder: boolean
  busy: boolean
  onPurchase: () => void
}

/**
 * With rank 1 active, the card of rank 1 has the badge and no button, and one of rank 2 has a
 * button. Without a membership, each card has one.
 */
export function PlanCard({ plan, active, hasPendingOrder, busy, onPurchase }: PlanCardProps) {
  const { display_name, price_fen, cloud_storage_bytes, tier_rank, purchasable } = plan
  // Without a membership the right side is undefined, which equals no rank.
  const isCurrent = tier_rank === active?.rank
  const purchaseLabel = hasPendingOrder ? '继续支付' : '购买一个月'
  return (
    <article data-slot="card" className="vrd-plan-card" aria-label={display_name} aria-current={isCurrent || undefined}>
      <header>
        <h3>{display_name}</h3>
        {isCurrent && (
          <span className="vrd-badge" data-tone="brand">
            <Icon name="Check" size={12} />
            当前套餐
          </span>
        )}
      </header>
      <p>
        <b>{formatFen(price_fen)}</b> / 月
      </p>
      <small>{cloud_storage_bytes === null ? '权益配置中' : `${Math.round(cloud_storage_bytes / GiB)} GB 云盘`}</small>
      {isCurrent && (
        <small className="vrd-plan-card-end">
          <Icon name="Clock" size={14} />
          {active.endsAt ? `有效期至 ${formatMembershipTime(active.endsAt)}` : '长期有效'}
        </small>
      )}
      {(!active || tier_rank > active.rank) && (
        <Button variant="primary" disabled={busy || !purchasable} onClick={onPurchase}>
          {purchasable ? purchaseLabel : '尚未开放'}
        </Button>
      )}
    </article>
  )
}
