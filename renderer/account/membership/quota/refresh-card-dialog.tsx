/*
 * Asks for confirmation before a refresh card is used, showing the quota before and after. The
 * preview supplies the outcome, while the present usage, the card's expiry, the error and the busy
 * flag come from the page's store, through which the card store runs its actions. A refused
 * preview shows a reason in place of the effect and has no confirm button.
 */
import { quotaKindWords, quotaRemainingPercent, quotaRemainingText, useStore } from '../../../base/index.ts'
import { Button, DialogDescription, DialogFooter, DialogHeader, DialogTitle, InlineError } from '../../../ui/index.ts'
import { formatMembershipTime } from '../labels.ts'
import type { MembershipStore } from '../membership-store.ts'
import { PageDialog } from '../page-dialog.tsx'
import type { RefreshCardPreview, UsageWindow } from '../records.ts'
import { QuotaBar } from './quota-bar.tsx'
import type { RefreshCardStore } from './refresh-card-store.ts'
import './quota.css'

const unitsInYuan = 100_000_000

interface RefreshCardDialogProps {
  page: MembershipStore
  store: RefreshCardStore
  preview: RefreshCardPreview
}

export function RefreshCardDialog({ page, store, preview }: RefreshCardDialogProps) {
  const { cards, windows, error, busy } = useStore(page)
  const { card_id, kind } = preview
  // Just an explicit false refuses. A preview that leaves the field out can be confirmed, and the
  // card store applies the same test.
  const isRefused = preview.can_redeem === false
  // The preview carries no expiry, so it is looked up in the page's cards; the card may no longer
  // be in that list.
  const expiry = formatMembershipTime(cards.find(({ id }) => id === card_id)?.expires_at)
  return (
    <PageDialog
      className="vrd-card-dialog"
      label="刷新卡使用确认"
      closeLabel="关闭"
      maskLabel="关闭刷新卡弹窗"
      onClose={store.dropPreview}
    >
      <DialogHeader>
        <DialogTitle>{isRefused ? '无法使用刷新卡' : '使用刷新卡'}</DialogTitle>
        <DialogDescription>{`${quotaKindWords[kind]}额度刷新卡 · ${expiry} 到期`}</DialogDescription>
      </DialogHeader>
      {isRefused ? (
        <p>{preview.message || '暂时无法使用，请稍后重新查看。'}</p>
      ) : (
        <Effect preview={preview} usage={windows?.[kind]} />
      )}
      {error && <InlineError>{error}</InlineError>}
      <DialogFooter>
        <Button disabled={busy} onClick={store.dropPreview}>
          {isRefused ? '关闭' : '取消'}
        </Button>
        <Button disabled={busy} onClick={() => store.previewRefreshCard(card_id)}>
          重新查看
        </Button>
        {!isRefused && (
          <Button variant="primary" disabled={busy} onClick={() => store.redeemRefreshCard()}>
            确认使用
          </Button>
        )}
      </DialogFooter>
    </PageDialog>
  )
}

function Effect({ preview, usage }: { preview: RefreshCardPreview; usage?: UsageWindow | null }) {
  const { kind, remaining_after, advance_repayment, cloud_pending_after_refresh, reset_at } = preview
  // Missing usage becomes a limit of zero, which also sends the calculation below to its fallback.
  const before = usage ?? { limit: 0, used: 0 }
  const { limit } = before
  // The service tells what remains, but the helper expects what is used, so it is turned round: a
  // limit of 100 with 58 remaining is 42 used, which gives 58%. Without a limit or a known
  // remainder, a full quota is shown.
  const after =
    limit > 0 && remaining_after !== null ? quotaRemainingPercent({ limit, used: limit - remaining_after }) : 100
  return (
    <>
      <div className="vrd-card-effect">
        <b>{quotaKindWords[kind]}额度</b>
        <span>当前</span>
        <QuotaBar percent={quotaRemainingPercent(before)} label="当前" />
        <span>剩余 {quotaRemainingText(before)}%</span>
        <span>使用后</span>
        <QuotaBar percent={after} label="使用后" />
        <span>剩余 {Math.floor(after)}%</span>
      </div>
      {advance_repayment !== 0 && (
        <small>{`本次刷新先抵扣云电脑预支 ${inYuan(advance_repayment)} 元等值额度，上方已显示抵扣后的可用额度。`}</small>
      )}
      {cloud_pending_after_refresh !== 0 && (
        <small>{`另有 ${inYuan(cloud_pending_after_refresh)} 元等值额度用于云电脑待结算片段，上方可用额度已扣除这部分占用，回执到达后按实际用量核算。`}</small>
      )}
      <small>{`重置时间 ${formatMembershipTime(reset_at)} 保持不变，与本次刷新无关`}</small>
    </>
  )
}

/**
 * One unit is 0.00000001 yuan, hence eight digits. The default of three would round small amounts
 * to 0.
 */
function inYuan(units: number): string {
  return (units / unitsInYuan).toLocaleString('zh-CN', { maximumFractionDigits: 8 })
}
