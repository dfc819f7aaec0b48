/*
 * Defines how an activity code is previewed and claimed, on top of `SettlingStore`, which does the
 * settling. The `claim` object supplies what is particular to this kind of operation: storage key,
 * schemas, request and texts. `previewCode` has to succeed first, because `submitClaim` takes its
 * token from the preview in the state.
 */
import type * as v from 'valibot'
import { codeFormatHint } from '../../../common/account/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { type ClaimReceipt, type CodePreview, claimReceiptSchema, codePreviewSchema } from './records.ts'
import { type OperationKind, type SectionDependencies, SettlingStore, storedOperation } from './settling-store.ts'

type PendingClaim = v.InferOutput<typeof storedOperation>

const claim: OperationKind<PendingClaim, ClaimReceipt> = {
  storageKey: 'vrd:activity-code:v1:',
  pendingSchema: storedOperation,
  receiptSchema: claimReceiptSchema,
  // The pending operation is itself the request body, so its `operation_id` reaches the service
  // with the claim.
  request: body => ({ path: '/v1/activity-rewards/claims', body }),
  texts: {
    pending: ['有一笔活动码领取需要确认结果', 'An activity-code claim needs confirmation'],
    check: ['查询领取结果', 'Check claim'],
    retry: ['重试原领取', 'Retry original claim'],
    lookupFailed: [
      '领取结果正在确认，请查询原操作，暂勿重新领取。',
      'The result is uncertain. Check the original claim before starting another.',
    ],
    unconfirmed: [
      '领取结果暂未确认，可查询或重试原领取。',
      'The result is uncertain. Check or retry the original claim.',
    ],
    notFound: [
      '暂未查到结果，可重试原领取，不会重复发放。',
      'No receipt yet. Retry the original claim without duplicate rewards.',
    ],
  },
}

interface ClaimDependencies extends SectionDependencies {
  clearCode: () => void
}

export class ClaimStore extends SettlingStore<PendingClaim, CodePreview, ClaimReceipt> {
  /**
   * Redeclaring `dependencies` with the narrower type is what lets `finish` reach `clearCode`.
   */
  constructor(protected override readonly dependencies: ClaimDependencies) {
    super(claim, dependencies)
  }

  previewCode(typed: string): Promise<void> {
    return this.run(async () => {
      this.set({ receipt: undefined, preview: undefined })
      const hint = codeFormatHint(typed, 'activity')
      // A malformed code stops here and is never posted. The second call asks for the other
      // wording of the hint, and the first hint fills both places if there is none.
      if (hint) return this.set({ error: [hint, codeFormatHint(typed, 'activity', false) ?? hint] })
      const preview = await this.post('/v1/activity-rewards/codes/preview', codePreviewSchema, { code: typed.trim() })
      // A code claimed earlier goes straight to its receipt. If it is marked as claimed but has no
      // receipt, the preview is stored like any other.
      if (preview.already_claimed && preview.receipt) this.finish(preview.receipt)
      else this.set({ preview })
    })
  }

  submitClaim(): Promise<void> {
    return this.run(async () => {
      const { preview, pending } = this.state
      // Does nothing without a token or while another claim is pending. Each new claim gets an id
      // of its own.
      if (preview?.preview_token && !pending)
        await this.settle({ operation_id: newId(), preview_token: preview.preview_token })
    })
  }

  /**
   * Empties the code field for a claim that has just settled as well as for one that the preview
   * found already claimed.
   */
  protected override finish(receipt: ClaimReceipt): void {
    this.dependencies.clearCode()
    super.finish(receipt)
  }
}
