/*
 * Polls the desktop's outbox and keeps the shares that go to one recipient. A read begins at the
 * start, at a tick, or when an event says the outbox changed, unless one is in flight; if its
 * filtered result differs from the state, it is stored and passed to the deliveries. A change of
 * account clears the state and begins again. Retry and ignore send a request, then raise the event
 * that asks for a new read.
 */
import {
  isSettled,
  type ShareJobSummary,
  type ShareRecipient,
  type ShareTargetSummary,
} from '../../../common/sharing/index.ts'
import { askDesktop, keepUnchanged, onWindowEvent, raiseWindowEvent, Store } from '../../base/index.ts'
import { findRevision } from '../share-requests.ts'
import { ConfirmedDeliveries, type DeliveryHost } from './confirmed-deliveries.ts'

const tickMs = 1500

export interface OutgoingShare {
  job: ShareJobSummary
  target: ShareTargetSummary
}

interface OutboxState {
  /** Those for this recipient, oldest first. */
  shares: OutgoingShare[]
  error: string
}

/**
 * A confirmed target has no card even while its job is paused; a failed or unknown one keeps its
 * card until the job is settled.
 */
export const isUnderWay = ({ job, target }: OutgoingShare): boolean =>
  !isSettled(job) && target.status !== 'confirmed' && target.status !== 'cancelled'

/** Follows the outbox for one conversation. It only reads: nothing is sent again unless the user asks. */
export class OutboxStore extends Store<OutboxState> {
  private deliveries: ConfirmedDeliveries
  private revision: number | undefined
  /** Stands for the read in flight, which a change of account disowns. */
  private reading: object | undefined

  constructor(
    private readonly recipient: ShareRecipient,
    private readonly host: DeliveryHost,
  ) {
    super({ shares: [], error: '' })
    this.deliveries = new ConfirmedDeliveries(host)
  }

  protected override onStart(): void {
    // The last callback looks the deliveries up when it runs, so it stops the current ones even
    // after a change of account has replaced them.
    this.endWithView(
      onWindowEvent('vrd:share-outbox-changed', () => this.read()),
      onWindowEvent('vrd:account-changed', () => this.startOver()),
      () => this.deliveries.stop(),
    )
    // The tick also sets the grain of the hand-over's pauses: one that is due after 2 s is tried
    // at 3 s.
    this.timers.every(tickMs, () => {
      void this.read()
      this.deliveries.handOver()
    })
    void this.read()
  }

  retry(id: string): Promise<void> {
    return this.act('enqueue-resume', id, '重试未完成')
  }

  ignore(id: string): Promise<void> {
    return this.act('cancel', id, '忽略未完成')
  }

  private async act(kind: 'enqueue-resume' | 'cancel', id: string, messageIfUnanswered: string): Promise<void> {
    const { revision } = this
    if (revision === undefined) return
    this.set({ error: '' })
    const result = await askDesktop(() => window.desktop.share({ kind, id, revision }), messageIfUnanswered)
    // A failure that comes back under another revision is dropped, so it can't show up after a
    // change of account.
    if (result.ok) raiseWindowEvent('vrd:share-outbox-changed')
    else if (revision === this.revision) this.set({ error: result.message })
  }

  /**
   * Stopping aborts the old deliveries for good, so new ones are made. The token must be cleared
   * before `read`, which would otherwise return at once.
   */
  private startOver(): void {
    this.deliveries.stop()
    this.deliveries = new ConfirmedDeliveries(this.host)
    this.reading = undefined
    this.revision = undefined
    this.set({ shares: [], error: '' })
    void this.read()
  }

  private async read(): Promise<void> {
    if (this.reading) return
    const reading = {}
    this.reading = reading
    const revision = await findRevision()
    const result =
      revision === undefined ? undefined : await askDesktop(() => window.desktop.share({ kind: 'jobs', revision }))
    // After a change of account `reading` belongs to the newer read, so this one must leave it
    // alone.
    if (this.reading !== reading || this.ended) return
    this.reading = undefined
    this.revision = revision
    // A failed read is silent: the next tick tries again.
    if (!result || result.ok) this.show(result?.value.jobs ?? [])
  }

  private show(jobs: readonly ShareJobSummary[]): void {
    const { kind, id } = this.recipient
    const listed = jobs.toReversed().flatMap(job => {
      const target = job.targets.find(each => each.kind === kind && each.id === id)
      return target ? { job, target } : []
    })
    const shares = keepUnchanged(this.state.shares, listed)
    // An equal listing keeps the old array, so nothing is redrawn. The deliveries aren't told
    // either, so a hand-over already begun goes on even when the share is over a minute old.
    if (shares === this.state.shares) return
    this.set({ shares })
    this.deliveries.follow(shares)
  }
}
