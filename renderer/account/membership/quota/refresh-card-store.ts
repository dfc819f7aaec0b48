/*
 * Previews and redeems refresh cards on behalf of the membership page. Both public actions run
 * through the page's runPageAction, and the page also sends the requests, shows the messages and
 * reloads the membership. A preview has to be held before a card can be redeemed, since its
 * revision and request id go with the request.
 */
import * as v from 'valibot'
import { newId } from '../../../../lib/pure/clock.ts'
import { quotaKindWords, refusalCode, Store } from '../../../base/index.ts'
import type { MembershipStore } from '../membership-store.ts'
import { cardPreviewSchema, type RefreshCardPreview } from '../records.ts'

/** The card dialog is open while a preview is held. However often one preview is confirmed, it is one redemption. */
export class RefreshCardStore extends Store<{ preview?: RefreshCardPreview }> {
  constructor(private readonly page: MembershipStore) {
    super({})
  }

  previewRefreshCard(cardId: string): Promise<void> {
    return this.page.runPageAction(() => this.preview(cardId))
  }

  redeemRefreshCard(): Promise<void> {
    return this.page.runPageAction(async () => {
      const { preview } = this.state
      if (!preview || preview.can_redeem === false) return
      const { card_id, kind, revision, request_id } = preview
      try {
        // A failure that is rethrown leaves the preview in place, so confirming again sends the
        // same request id.
        await this.page.post(`/v1/benefits/cards/${card_id}/redeem`, v.unknown(), { revision, request_id })
      } catch (error) {
        return this.explainRefusal(error, card_id)
      }
      this.dropPreview()
      this.page.showInfo(`${quotaKindWords[kind]}额度已恢复，原重置时间保持不变。`)
      await this.page.loadMembership()
    })
  }

  /**
   * An arrow property keeps its "this" when the dialog passes it on as a bare callback.
   */
  readonly dropPreview = (): void => this.set({ preview: undefined })

  private async preview(cardId: string): Promise<void> {
    this.dropPreview()
    // Usage is read along with the preview, so that the dialog compares the outcome with fresh
    // figures. If either fails, no preview is set.
    const [answer] = await Promise.all([
      this.page.post(`/v1/benefits/cards/${cardId}/preview`, cardPreviewSchema),
      this.page.updateUsage(),
    ])
    this.set({ preview: { ...answer, request_id: newId() } })
  }

  /**
   * A stale preview is replaced before the message appears, and the user must confirm the new one,
   * which has its own request id. Other codes go on to runPageAction.
   */
  private async explainRefusal(error: unknown, cardId: string): Promise<void> {
    switch (refusalCode(error)) {
      case 'PREVIEW_STALE':
        await this.preview(cardId)
        return this.page.showError('额度状态已变化，已更新使用效果，请重新确认。刷新卡尚未消耗。')
      case 'CARD_ALREADY_REDEEMED':
        this.dropPreview()
        await this.page.loadMembership()
        return this.page.showError('这张刷新卡已经使用，会员状态已更新。')
      default:
        throw error
    }
  }
}
