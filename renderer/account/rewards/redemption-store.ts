/*
 * Redeems an item for points in two steps, a preview and its submission. The redemption constant
 * tells the general SettlingStore how to store, send, read and word such an operation, and the
 * class adds the steps that start it. The catalog of the chosen item travels through the preview
 * into the pending operation, so all requests for one redemption go to the same service. A
 * submission does nothing unless a preview came first.
 */
import * as v from 'valibot'
import { newId } from '../../../lib/pure/clock.ts'
import {
  type RedemptionItem,
  type RedemptionPreview,
  type RedemptionReceipt,
  redemptionPreviewSchema,
  redemptionReceiptSchema,
  rewardsCatalogPath,
} from './records.ts'
import {
  type OperationKind,
  type SectionDependencies,
  SettlingStore,
  storedId,
  storedOperation,
} from './settling-store.ts'

/**
 * A pending operation keeps its catalog, because without it a later request couldn't tell which
 * service to ask.
 */
const pendingSchema = v.object({
  ...storedOperation.entries,
  item_id: storedId,
  catalog: v.optional(v.literal('rewards')),
})

type PendingRedemption = v.InferOutput<typeof pendingSchema>

const redemption: OperationKind<PendingRedemption, RedemptionReceipt> = {
  storageKey: 'vrd:points-redemption:v1:',
  pendingSchema,
  receiptSchema: redemptionReceiptSchema,
  // The catalog selects the path and is taken out of the body; the remaining fields are sent as
  // they are.
  request: ({ catalog, ...body }) => ({ path: `${rewardsCatalogPath({ catalog })}/redemptions`, body }),
  texts: {
    pending: ['有一笔兑换需要确认结果', 'A redemption result needs confirmation'],
    check: ['查询兑换结果', 'Check result'],
    retry: ['重试原兑换', 'Retry original request'],
    lookupFailed: [
      '正在确认兑换结果。请查询原兑换，暂勿再次创建兑换。',
      'The result is not confirmed. Check the original redemption before starting another.',
    ],
    unconfirmed: [
      '兑换结果暂未确认。请查询结果或重试原兑换，不会重复扣分。',
      'The redemption is not confirmed. Check or retry the original request; points will not be debited twice.',
    ],
    notFound: [
      '暂未查到兑换结果。可重试原兑换，系统不会重复扣分。',
      'No receipt found yet. Retry the original request without a duplicate debit.',
    ],
  },
}

export class RedemptionStore extends SettlingStore<PendingRedemption, RedemptionPreview, RedemptionReceipt> {
  constructor(dependencies: SectionDependencies) {
    super(redemption, dependencies)
  }

  previewItem(item: Pick<RedemptionItem, 'id' | 'catalog'>): Promise<void> {
    return this.run(async () => {
      // The earlier receipt goes before the request starts, so it doesn't stand beside the preview
      // of another item.
      this.set({ receipt: undefined })
      const path = `${rewardsCatalogPath(item)}/redemptions/preview`
      const preview = await this.post(path, redemptionPreviewSchema, { item_id: item.id })
      // Any catalog but 'rewards' becomes undefined, the one other value that the pending schema
      // accepts.
      this.set({ preview: { ...preview, catalog: item.catalog === 'rewards' ? 'rewards' : undefined } })
    })
  }

  submitRedemption(): Promise<void> {
    return this.run(async () => {
      const { preview, pending } = this.state
      // Read inside the run, so the check sees the state of that moment. An open operation must be
      // settled before another gets its own id.
      if (!preview || pending) return
      const { item_id, preview_token, catalog } = preview
      // The id is made once per confirmation and belongs to the pending operation from then on.
      await this.settle({ operation_id: newId(), item_id, preview_token, catalog })
    })
  }

  /** Balance, price or stock are likely no longer what the dialog shows. */
  protected override refuse(failure: unknown): void {
    super.refuse(failure)
    this.dependencies.reload()
  }
}
