/*
 * Holds the content of one place in a received share, or the failure shown in its stead. Starting
 * the store loads the content, and whatever arrives is checked against its expiry time, by a timer
 * and again when the window's visibility changes. A failed load, an expiry and a revocation all
 * end in the same step, which swaps the content for a failure.
 */
import type { ReceivedShareContent } from '../../../common/sharing/index.ts'
import { askDesktopOrThrow, LatestRun, Store } from '../../base/index.ts'
import { findRevision } from '../share-requests.ts'
import {
  readShareContent,
  type SharePlace,
  type ShareReadFailure,
  shareExpired,
  shareReadFailure,
  shareRevoked,
} from './read-share.ts'

const revokeUnconfirmed = '撤销结果未确认，请重试核对。'

interface ShareContentState {
  content?: ReceivedShareContent
  failure?: ShareReadFailure
}

/** One level of a received share, for as long as it may be seen. */
export class ShareContentStore extends Store<ShareContentState> {
  private readonly loads = new LatestRun(this.signal)
  private cancelExpiryCheck: (() => void) | undefined

  constructor(readonly place: SharePlace) {
    super({})
  }

  protected override onStart(): void {
    // Timers stand still while the computer sleeps.
    document.addEventListener('visibilitychange', () => this.checkExpiry(), { signal: this.signal })
    void this.load()
  }

  /**
   * Clears both fields first, so that a retry shows neither the old failure nor old content while
   * it reads.
   */
  async load(): Promise<void> {
    this.set({ content: undefined, failure: undefined })
    try {
      await this.loads.run(
        signal => readShareContent(this.place, signal),
        content => {
          this.set({ content })
          this.checkExpiry()
        },
      )
    } catch (error) {
      this.withdraw(shareReadFailure(error))
    }
  }

  /** Throws the sentence for the user. */
  async revoke(): Promise<void> {
    const { deliveryId } = this.place
    const revision = await findRevision()
    // The store may have ended during the wait, and then the revocation is not sent.
    if (this.ended) return
    if (revision === undefined) throw new Error('请先登录')
    const ask = () => window.desktop.share({ kind: 'revoke-delivery', deliveryId, revision })
    // Only a literal true counts. With any other answer this throws before the withdrawal, so the
    // content stays in view.
    if ((await askDesktopOrThrow(ask, revokeUnconfirmed)).revoked !== true) throw new Error(revokeUnconfirmed)
    this.withdraw(shareRevoked)
  }

  /**
   * Drops the earlier timer first, so that repeated checks leave one pending at most. With 5000 ms
   * left it looks again after 5000 ms, and at 0 or less it withdraws the content.
   */
  private checkExpiry(): void {
    this.cancelExpiryCheck?.()
    const expiresAt = this.state.content?.expires_at
    if (!expiresAt) return
    const leftMs = Date.parse(expiresAt) - Date.now()
    if (leftMs <= 0) this.withdraw(shareExpired)
    else this.cancelExpiryCheck = this.timers.after(leftMs, () => this.checkExpiry())
  }

  private withdraw(failure: ShareReadFailure): void {
    this.set({ content: undefined, failure })
  }
}
