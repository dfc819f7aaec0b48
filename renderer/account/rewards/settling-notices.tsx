/*
 * Draws the two notices around an operation that spends or collects a reward: one while its
 * outcome is unknown, one once there is a receipt. The first serves redemptions and claims alike,
 * since its wording comes from the store's `kind`.
 */
import type { ReactNode } from 'react'
import { Button, Notice, NoticeFooter } from '../../ui/index.ts'
import type { ClaimStore } from './claim-store.ts'
import type { RedemptionStore } from './redemption-store.ts'
import { rewardsDialogTexts } from './texts.ts'
import { useWording } from './wording.ts'

/**
 * `check` only looks the operation up, while `retry` sends the stored one again under the same id.
 * `busy` disables both buttons, as the store would drop a second action anyway.
 */
export function PendingBox({ store, busy }: { store: RedemptionStore | ClaimStore; busy: boolean }) {
  const { say } = useWording()
  const { texts } = store.kind
  return (
    <Notice tone="warning" icon="Clock">
      <b>{say(...texts.pending)}</b>
      <NoticeFooter>
        <Button size="sm" disabled={busy} onClick={() => store.check()}>
          {say(...texts.check)}
        </Button>
        <Button size="sm" disabled={busy} onClick={() => store.retry()}>
          {say(...texts.retry)}
        </Button>
      </NoticeFooter>
    </Notice>
  )
}

interface ReceiptBoxProps {
  title: string
  /** Absent for a reward that the membership page doesn't show. */
  onBenefits?: () => void
  children: ReactNode
}

export function ReceiptBox({ title, onBenefits, children }: ReceiptBoxProps) {
  const { say } = useWording()
  return (
    <Notice tone="success" icon="CircleCheck">
      <b>{title}</b>
      {children}
      {onBenefits && (
        <NoticeFooter>
          <Button size="sm" onClick={onBenefits}>
            {say(...rewardsDialogTexts.benefits)}
          </Button>
        </NoticeFooter>
      )}
    </Notice>
  )
}
