/*
 * Follows the lease of one protected file and tells the view through `status` whether it may show
 * it. `retry` opens a cycle and `watch` runs it: one timer asks the service again, a faster one
 * tests the known end against the clock. Each cycle has its own abort controller, and `revoke`
 * ends the cycle for good until `retry` is called.
 */
import { isLeaseOver, longestLeaseMs } from '../../../common/collaboration/index.ts'
import { apiMediaPath, desktopFetch, onWindowEvent, Store, ViewTimers } from '../../base/index.ts'
import { requestLeases } from './media-leases.ts'
import { mediaInvalidationMatches } from './window-media.ts'

const checkEveryMs = 15_000
/**
 * How late, at most roughly, the end of a lease is noticed between two requests.
 */
const expiryTestMs = 500

/** Says for how long a view may go on showing a protected file that isn't in the image store. */
export class MediaLeaseKeeper extends Store<{ status: 'allowed' | 'checking' | 'unavailable' }> {
  private readonly paths: string[]
  private cycle = new AbortController()

  /** Only the first path is leased; the others are withdrawn with it. */
  constructor(
    paths: (string | null | undefined)[],
    private readonly onAccountChange: () => void,
  ) {
    const given = paths.map(apiMediaPath).filter(Boolean)
    // Without a path that needs a lease there is nothing to ask, and the view may show its content
    // at once.
    super({ status: given.length > 0 ? 'checking' : 'allowed' })
    this.paths = given
  }

  protected override onStart(): void {
    if (this.paths.length === 0) return
    // Hiding the window withdraws the file. Becoming visible again starts nothing here; `retry`
    // has to be called.
    document.addEventListener('visibilitychange', () => document.hidden && this.revoke(), { signal: this.signal })
    this.endWithView(
      () => this.cycle.abort(),
      onWindowEvent('vrd:media-invalidated', detail => {
        if (this.paths.some(path => mediaInvalidationMatches(detail, path))) this.revoke()
      }),
      onWindowEvent('vrd:account-changed', () => {
        this.cycle.abort()
        this.onAccountChange()
      }),
    )
    this.retry()
  }

  readonly retry = (): void => {
    const [path] = this.paths
    if (!path) return
    // Ends the previous cycle, so that two never set the status in turn.
    this.cycle.abort()
    this.cycle = new AbortController()
    this.set({ status: document.hidden ? 'unavailable' : 'checking' })
    if (!document.hidden) this.watch(path, this.cycle.signal)
  }

  private watch(path: string, signal: AbortSignal): void {
    const timers = new ViewTimers(signal)
    // A provisional end: if the first request never answers, the fast timer still revokes.
    let expires = Date.now() + longestLeaseMs
    const check = async () => {
      const until = await leaseEnd(path, signal).catch(() => 0)
      // An answer can arrive after `retry` or `revoke` and must not change the status of a newer
      // cycle.
      if (signal.aborted) return
      expires = until
      if (isLeaseOver(expires, Date.now())) return this.revoke()
      this.set({ status: 'allowed' })
      // Set only after an answer, so requests don't overlap.
      timers.after(checkEveryMs, check)
    }
    timers.every(expiryTestMs, () => isLeaseOver(expires, Date.now()) && this.revoke())
    void check()
  }

  private revoke(): void {
    this.cycle.abort()
    this.set({ status: 'unavailable' })
  }
}

/** A service without leases shows that the file may be read by giving it. */
async function leaseEnd(path: string, signal: AbortSignal): Promise<number> {
  // Taken before the request, so that the time spent waiting shortens the lease and doesn't
  // prolong it.
  const askedAt = Date.now()
  const leases = await requestLeases([path], signal)
  if (leases) return leases.get(path) ?? 0
  return (await desktopFetch(path, { signal })).ok ? askedAt + longestLeaseMs : 0
}
