/*
 * Lets a user enter an activity code, look at the reward and then claim it. The typed code is
 * local state, while `ClaimStore` holds the preview, the pending claim, the receipt and the error.
 * Submitting the form asks for a preview, and a second button claims what was previewed. A pending
 * claim replaces the form and hides the preview until it is settled, so no other claim can be
 * started from here.
 */
import { type SubmitEvent, useState } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Field, Input, Notice } from '../../ui/index.ts'
import { ClaimStore } from './claim-store.ts'
import { RewardSummary } from './reward-summary.tsx'
import { PendingBox, ReceiptBox } from './settling-notices.tsx'
import type { SectionDependencies } from './settling-store.ts'
import { useWording } from './wording.ts'

interface ActivityCodeClaimProps extends SectionDependencies {
  enabled: boolean
  onBenefits: () => void
}

/**
 * `enabled` blocks new previews while pending claims and receipts stay visible. The remaining
 * props are passed to the store unchanged.
 */
export function ActivityCodeClaim({ enabled, onBenefits, ...dependencies }: ActivityCodeClaimProps) {
  const { say } = useWording()
  const [code, setCode] = useState('')
  // The field belongs to this component, so the store gets a callback to empty it when a claim
  // finishes.
  const store = useOwnedStore(() => new ClaimStore({ ...dependencies, clearCode: () => setCode('') }))
  const { pending, preview, receipt, error, busy } = useStore(store)
  const confirm = say('确认领取', 'Confirm claim')

  // Changing the code discards its preview at once. Without that, the confirm button would still
  // claim the reward of the code typed before.
  function edit(typed: string) {
    setCode(typed)
    store.dropPreview()
  }

  function submit(event: SubmitEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    void store.previewCode(code)
  }

  // Confirmation needs a `preview_token`, because the claim is made with that token and not with
  // the code. The receipt box offers the way to benefits unless the reward is points: a membership
  // receipt passes `onBenefits`, a points receipt passes `undefined`. The error sits above the
  // choice between form and pending box, so it shows with either.
  return (
    <div className="vrd-rewards-section">
      <p>
        {say(
          '输入活动码，领取会员、积分或额度刷新卡。个人邀请码用于新用户注册，请勿在这里填写。',
          'Enter an activity code for membership, points or quota refresh cards. Personal invitation codes belong in registration.',
        )}
      </p>
      {!enabled && (
        <Notice>
          {say(
            '活动码领取暂未开放，已有领取记录和奖励保留。',
            'Code claims are paused. Previous rewards and receipts remain available.',
          )}
        </Notice>
      )}
      {error && <Notice role="alert">{say(...error)}</Notice>}
      {pending ? (
        <PendingBox store={store} busy={busy} />
      ) : (
        <form className="vrd-activity-code" onSubmit={submit}>
          <Field label={say('活动码', 'Activity code')}>
            {control => (
              <Input
                {...control}
                value={code}
                onChange={event => edit(event.currentTarget.value)}
                // The preview that is on its way must be that of the code in the field.
                readOnly={busy}
                autoComplete="off"
                autoCapitalize="characters"
                spellCheck={false}
                maxLength={40}
                placeholder="XXXX-XXXX-XXXX-XXXX-XXXX-XXXX"
              />
            )}
          </Field>
          <Button type="submit" disabled={busy || !enabled || !code.trim()}>
            {say('查看奖励', 'Preview reward')}
          </Button>
        </form>
      )}
      {preview?.preview_token && !pending && (
        <section className="vrd-rewards-box" aria-label={confirm}>
          <div className="vrd-rewards-confirmation">
            <b>{preview.name}</b>
            {preview.reward && <RewardSummary reward={preview.reward} />}
          </div>
          <Button variant="primary" disabled={busy} onClick={() => store.submitClaim()}>
            {confirm}
          </Button>
        </section>
      )}
      {receipt && (
        <ReceiptBox
          title={say('奖励已到账', 'Reward received')}
          onBenefits={receipt.reward?.type === 'points' ? undefined : onBenefits}
        >
          {receipt.reward && <RewardSummary reward={receipt.reward} />}
        </ReceiptBox>
      )}
    </div>
  )
}
