import type { AppSnapshot } from '../../../common/app-snapshot.ts'
import type { BridgeResult, DesktopApi } from '../../../common/bridge/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { LocalStorageProgress } from '../../../common/local-storage-progress.ts'
import type { AnnouncementReceipt } from '../../../common/updates/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, endAll, LatestRun, type Navigation, onWindowEvent, Store } from '../../base/index.ts'
import { needsSignIn, pageOf } from './pages.ts'
import { createRetryWaker } from './retry-waker.ts'

interface RootState {
  snapshot?: AppSnapshot
  /** Shown above the page until the path changes. */
  alert: string
  busy: boolean
  /** The user has put a ready update off. */
  updateDeferred: boolean
}

/** The window's picture of the desktop, and the one way in which the root's own screens act on it. */
export class RootStore extends Store<RootState> {
  private readonly snapshotReads = new LatestRun(this.signal)
  private newestRead = Promise.resolve(false)

  constructor(
    private readonly desktop: DesktopApi,
    private readonly navigation: Navigation,
  ) {
    super({ alert: '', busy: false, updateDeferred: false })
  }

  get revision(): number | undefined {
    return this.state.snapshot?.account.revision
  }

  protected override onStart(): void {
    const { desktop, navigation } = this
    this.refresh()
    this.endWithView(
      desktop.onUpdate(update => this.patch({ update })),
      desktop.onNotice(notices => this.patch({ notices })),
      desktop.onLocalStorageProgress(progress => this.showStorageProgress(progress)),
      desktop.onAccountRestored(() => this.refresh()),
      onWindowEvent('vrd:account-changed', () => this.refresh()),
      onWindowEvent('online', () => this.refresh()),
      navigation.onNavigationGuardFailure(alert => this.set({ alert })),
      this.clearAlertOnMove(),
    )
  }

  async runDesktopAction(action: () => Promise<BridgeResult<unknown>>): Promise<void> {
    if (!(await this.navigation.requestLeave())) return
    this.set({ busy: true, alert: '' })
    await this.alertOnFailure(action)
    await this.readSnapshot()
    this.set({ busy: false })
  }

  readonly deferUpdate = (updateDeferred: boolean): void => this.set({ updateDeferred })

  dropAlert(): void {
    this.set({ alert: '' })
  }

  openExternalLink(url: string): Promise<void> {
    return this.alertOnFailure(() => this.desktop.openExternalLink(url))
  }

  /** Asks again first: just after a sign-in, the held snapshot is behind the page that the card opened. */
  async moveToSignIn(): Promise<void> {
    const { router } = this.navigation
    const account = (await this.readSnapshot()) && this.state.snapshot?.account
    if (account && needsSignIn(pageOf(router.state.location.pathname), account)) {
      router.navigate('/login', { replace: true })
    }
  }

  retryConnection(): Unsubscribe {
    const { wake, dispose } = createRetryWaker(this.desktop.recoverConnection, () => this.readSnapshot())
    return endAll(
      dispose,
      this.desktop.onConnectionResume(wake),
      onWindowEvent('online', wake),
      onWindowEvent('focus', wake),
    )
  }

  async refreshNotices(): Promise<void> {
    // The desktop would refuse. The account's restore follows the local data, and asks again.
    if (this.state.snapshot?.localStoragePreparing) return
    const account = this.accountFence()
    const answer = await askDesktop(this.desktop.refreshNotices)
    if (answer.ok && account.holds) this.patch({ notices: answer.value })
  }

  async recordNoticeEvent(receipt: AnnouncementReceipt): Promise<void> {
    if ((await askDesktop(() => this.desktop.recordNoticeEvent(receipt))).ok) await this.readSnapshot()
  }

  private refresh(): void {
    // In this order, so that the notices are known to be those of the account that is shown.
    void this.readSnapshot().then(() => this.refreshNotices())
  }

  /**
   * Returns whether the held snapshot is fresh. A read that a later one has overtaken could bring an account back that
   * has signed out, so its caller waits for the later one.
   */
  private readSnapshot(): Promise<boolean> {
    const read = this.snapshotReads.run(
      () => askDesktop(this.desktop.snapshot),
      answer => {
        if (answer.ok) this.showSnapshot(answer.value)
        return answer.ok
      },
    )
    this.newestRead = read.then(isFresh => isFresh ?? (!this.ended && this.newestRead))
    return this.newestRead
  }

  private showSnapshot(snapshot: AppSnapshot): void {
    this.navigation.resetNavigationGuard(snapshot.account.revision ?? 0)
    this.set({ snapshot })
  }

  private async alertOnFailure(action: () => Promise<BridgeResult<unknown>>): Promise<void> {
    const account = this.accountFence()
    const answer = await askDesktop(action)
    if (!answer.ok && account.holds) this.set({ alert: answer.message || '操作未完成' })
  }

  private showStorageProgress(localStorageProgress: LocalStorageProgress): void {
    const isReady = localStorageProgress.phase === 'ready'
    this.patch({ localStorageProgress, localStoragePreparing: !isReady })
    if (isReady) void this.readSnapshot()
  }

  private patch(change: Partial<AppSnapshot>): void {
    if (this.state.snapshot) this.set({ snapshot: { ...this.state.snapshot, ...change } })
  }

  private accountFence(): Fence {
    return new Fence(() => [this.revision])
  }

  private clearAlertOnMove(): Unsubscribe {
    const { router } = this.navigation
    let { pathname } = router.state.location
    return router.subscribe(() => {
      if (router.state.location.pathname !== pathname) this.dropAlert()
      pathname = router.state.location.pathname
    })
  }
}
