/*
 * Combines the requests, the cache, the receipts and the delivery loop into one `state`, and emits
 * `change` when a new one is shown. The first use loads the installation id and the cache, and
 * shows a fresh cache before the network has answered. A refresh then sends waiting receipts,
 * fetches policy and announcements side by side, saves them and shows them. What belongs to an
 * account is kept in a reader, whose fence is checked after waiting so that a late answer doesn't
 * reach the next account.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import {
  type Announcement,
  type AnnouncementReceipt,
  defaultReleasePolicy,
  initialNoticeState,
  type NoticeState,
  type ReleasePolicy,
} from '../../../common/updates/index.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { AccountServices } from '../../account/index.ts'
import { NoticeDeliveryLoop } from './delivery-loop.ts'
import { loadInstallationId } from './installation-id.ts'
import { type CachedNotices, NoticeCache } from './notice-cache.ts'
import { normalizeAnnouncements, readPolicyAnswer, unknownReleasePolicy } from './notice-records.ts'
import { checkReceipt, Receipts, receiptEventId } from './receipts.ts'

interface NoticeServiceDependencies extends Pick<AccountServices, 'account' | 'noticeRequests'> {
  cachePath: string
  installationIdPath: string
  sealer: Sealer
  clock: Clock
  client: { version: string; platform: string; architecture: string; locale: string }
  /**
   * Asked again for each request, so a change of channel needs no restart.
   */
  readChannel(): string
  /** Such an instance asks the services nothing. */
  development: boolean
}

/** All that belongs to one account, or to nobody. Its work is dropped when the fence no longer holds. */
interface Reader {
  fence: Fence
  accountHash: string
  isSignedIn: boolean
  receipts: Receipts
  /**
   * Each reader has its own, so a refresh for a new account doesn't join one still running for the
   * last.
   */
  work: KeyedSingleFlight<void>
}

/** Keeps the release policy and the account's announcements current. `README.md` says what is shown when. */
export class NoticeService {
  readonly events = new Emitter<{ change: [NoticeState] }>()
  state = initialNoticeState
  private readonly cache: NoticeCache
  private readonly loop: NoticeDeliveryLoop
  /**
   * Holds the promise and not its result, so callers that come at the same time share one
   * initialization.
   */
  private initialized: Promise<string> | undefined
  private reader: Reader | undefined
  private closed = false

  constructor(private readonly dependencies: NoticeServiceDependencies) {
    const { cachePath: path, sealer, clock, client, noticeRequests } = dependencies
    this.cache = new NoticeCache({ path, sealer, clock, version: client.version })
    this.loop = new NoticeDeliveryLoop({
      clock,
      fence: () => this.fence(),
      isSignedIn: () => this.isSignedIn,
      refresh: () => this.refresh(),
      // The loop waits for the running refresh to end before it starts another. Joining it could
      // return a list read before the change.
      untilRefreshed: async () => this.reader?.work.find('refresh'),
      watch: (since, signal) => noticeRequests.watchAnnouncementChanges(since, signal),
    })
  }

  /** Also reads the cache, so it waits until the local data is open. */
  getInstallationId(): Promise<string> {
    this.initialized ??= this.initialize()
    return this.initialized
  }

  start(): void {
    if (!this.dependencies.development) this.loop.start()
  }

  wake(): void {
    this.loop.wake()
  }

  async refresh(): Promise<NoticeState> {
    // The cache must be loaded before a reader is selected, since the reader takes its unsent
    // receipts from there.
    const installationId = await this.getInstallationId()
    if (this.closed) return this.state
    if (this.dependencies.development) {
      const message = '开发实例不读取生产公告与版本策略。'
      this.show({ phase: 'ready', policy: defaultReleasePolicy, items: [], offline: false, message })
      return this.state
    }
    const reader = this.selectReader()
    // Later refreshes leave what is shown in place until they have something better.
    if (this.state.phase === 'idle') this.show({ ...this.state, phase: 'loading' })
    await reader.work.run('refresh', () => this.performRefresh(reader, installationId))
    return this.state
  }

  async record(given: unknown): Promise<null> {
    // Comes first, so a malformed receipt is refused even where a sound one would be ignored.
    const receipt = checkReceipt(given)
    if (this.dependencies.development || !this.isSignedIn) return null
    // Taken before the wait: if the account changes meanwhile, the receipt is dropped and not
    // credited to the next one.
    const fence = this.fence()
    await this.getInstallationId()
    if (!fence.holds) return null
    const reader = this.selectReader()
    reader.receipts.add(receipt)
    // Shown, then saved, then sent. The user sees the effect at once, and a receipt that can't be
    // sent is in the cache for a later try.
    this.show({ ...this.state, items: reader.receipts.applyTo(this.state.items) })
    await this.saveReceipts(reader)
    await this.flushReceipts(reader)
    return null
  }

  async accountChanged(): Promise<void> {
    // The old account's items go at once, without waiting for the refresh.
    this.show({ ...this.state, items: [] })
    this.loop.wake()
    await this.refresh()
  }

  async close(): Promise<void> {
    // Set first, because the fences depend on it: work under way stops at its next check, and
    // `show` does nothing more.
    this.closed = true
    this.loop.close()
    // Initialization may still be writing the installation id.
    await this.initialized
    await this.cache.idle()
  }

  private get isSignedIn(): boolean {
    return this.dependencies.account.signedInRevision !== undefined
  }

  private get client() {
    return { ...this.dependencies.client, channel: this.dependencies.readChannel() }
  }

  private get accountHash(): string {
    // The cache gets a hash in place of the key. The word for nobody can't equal a hash, which has
    // hexadecimal digits alone.
    const key = this.dependencies.account.findAccountKey()
    return key ? sha256Hex(key) : 'anonymous'
  }

  private fence(): Fence {
    const { account } = this.dependencies
    // A change in any of these values ends the fence, so closing stops work in the same way as a
    // change of account.
    return new Fence(() => [account.findAccountKey(), this.isSignedIn, account.generation, this.closed])
  }

  private async initialize(): Promise<string> {
    const { installationIdPath, sealer } = this.dependencies
    // Neither depends on the other, and neither fails when its file can't be read.
    const [installationId] = await Promise.all([loadInstallationId(installationIdPath, sealer), this.cache.load()])
    const cached = this.cache.findFresh()
    if (cached) this.showCached(cached, '当前显示本地公告缓存，联网后会自动刷新。')
    return installationId
  }

  private selectReader(): Reader {
    // A new reader starts from the receipts cached for its own account. Those of another account
    // aren't found by `findFor` and so aren't sent.
    if (this.reader?.fence.holds) return this.reader
    const { accountHash, isSignedIn } = this
    const cached = this.cache.findFor(accountHash)
    const receipts = new Receipts(cached?.items, cached?.pendingReceipts)
    this.reader = { fence: this.fence(), accountHash, isSignedIn, receipts, work: new KeyedSingleFlight() }
    return this.reader
  }

  private async performRefresh(reader: Reader, installationId: string): Promise<void> {
    const { fence, receipts, isSignedIn } = reader
    // Sent first, so the list fetched below can already take them into account.
    await this.flushReceipts(reader)
    if (!fence.holds) return
    // Settled separately, since a failure of the announcements must not cost the policy. Nobody
    // signed in means an empty list without a request.
    const [policy, fetched] = await Promise.allSettled([
      this.fetchPolicy(installationId),
      isSignedIn ? this.fetchAnnouncements() : [],
    ])
    if (!fence.holds) return
    // Without a policy the answer is incomplete, and the cache is shown even if the announcements
    // arrived.
    if (policy.status === 'rejected') return this.showUnavailable(policy.reason)

    const offline = fetched.status === 'rejected'
    // The new policy is used even so, together with the items from the cache and marked as
    // offline.
    const items = offline ? this.cachedItems() : fetched.value
    const answer = { policy: policy.value, fetchedAt: this.now() }
    await this.save(reader, { ...answer, items })
    // The user may have dismissed something while the cache was written.
    if (fence.holds) this.show({ phase: 'ready', ...answer, items: receipts.applyTo(items), offline })
  }

  private async fetchPolicy(installationId: string): Promise<ReleasePolicy> {
    const client = { ...this.client, appId: 'vrd-desktop', installationId }
    return readPolicyAnswer(await this.dependencies.noticeRequests.clientReleasePolicy(client))
  }

  private async fetchAnnouncements(): Promise<Announcement[]> {
    return normalizeAnnouncements(
      fieldsOf(await this.dependencies.noticeRequests.clientAnnouncements(this.client)).items,
    )
  }

  private flushReceipts(reader: Reader): Promise<void> {
    const { fence, receipts, accountHash } = reader
    const send = (receipt: AnnouncementReceipt) => {
      // Several receipts may go out in one flush, and the account can change between two of them.
      fence.check()
      const { version: clientVersion, platform, architecture } = this.dependencies.client
      // The event's id is derived from the account and the receipt, so a repeat after a lost
      // answer carries the same id and can be recognized.
      const ids = { announcementId: String(receipt.announcementId), eventId: receiptEventId(accountHash, receipt) }
      const event = { ...receipt, ...ids, clientVersion, platform, architecture }
      return this.dependencies.noticeRequests.clientAnnouncementEvent(event)
    }
    // It needs a key of its own: `performRefresh` waits for it while `refresh` is running, and
    // under that key it would wait for itself.
    return reader.work.run('flush', async () => {
      if (!reader.isSignedIn || receipts.pending.length === 0) return
      await receipts.sendSome(send)
      if (fence.holds) await this.saveReceipts(reader)
    })
  }

  /**
   * Keeps the time of the answer that it saves again. With the present time, each receipt would
   * make an old policy look fresh for another 72 hours.
   */
  private saveReceipts(reader: Reader): Promise<void> {
    // Just after a sign-in the state has no items yet, and the cache is the better witness.
    const { policy, items, fetchedAt = this.now() } = this.cache.findFor(reader.accountHash) ?? this.state
    return this.save(reader, { policy, items, fetchedAt })
  }

  /**
   * Signed out, with a fresh cache, the new policy and time are saved but the account hash, items
   * and receipts stay as they were. In any other case the reader's own are written, with its
   * receipts applied to the items.
   */
  private save(reader: Reader, answer: Pick<CachedNotices, 'policy' | 'items' | 'fetchedAt'>): Promise<void> {
    const { accountHash, receipts, isSignedIn } = reader
    const own = {
      accountKeyHash: accountHash,
      items: receipts.applyTo(answer.items),
      pendingReceipts: receipts.pending,
    }
    // At a start the policy may arrive before the account is restored, whose unsent receipts must outlast that.
    const { accountKeyHash, items, pendingReceipts } = (!isSignedIn && this.cache.findFresh()) || own
    return this.cache.save({ ...answer, accountKeyHash, items, pendingReceipts })
  }

  private cachedItems(): Announcement[] {
    // The cache may hold another account's items, or be read before anybody has signed in; both
    // give an empty list.
    return (this.isSignedIn && this.cache.findFor(this.accountHash)?.items) || []
  }

  private showCached({ policy, fetchedAt }: CachedNotices, message: string): void {
    this.show({ phase: 'ready', policy, items: this.cachedItems(), fetchedAt, offline: true, message })
  }

  private showUnavailable(failure: unknown): void {
    // A fresh cache goes before the error, so a known block stays in force while the service is
    // away. Without one, the unknown policy blocks nothing.
    const cached = this.cache.findFresh()
    const message = failure instanceof DesktopError ? failure.message : '公告服务暂时不可用，已允许继续使用。'
    if (cached) this.showCached(cached, '公告服务暂时不可用，正在使用本地缓存。')
    else this.show({ phase: 'error', policy: unknownReleasePolicy, items: [], offline: true, message })
  }

  private show(state: NoticeState): void {
    // Work that ends after closing must not reach the listeners any more.
    if (this.closed) return
    this.state = state
    this.events.emit('change', state)
  }

  private now(): string {
    return new Date(this.dependencies.clock.now()).toISOString()
  }
}
