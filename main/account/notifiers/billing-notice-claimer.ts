/*
 * Claims billing notices from the service at intervals and passes at most one of each batch to
 * `show`. `reconcile` is meant to be called again and again: each call first brings `claims` into
 * line with the signed-in account, then starts a claim unless one is running or the pause lasts.
 * `deliver` does the asynchronous part and checks the settings and the account again after
 * waiting. After `close` nothing new starts.
 */
import * as v from 'valibot'
import type { NotificationPreferences } from '../../../common/settings/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import {
  BackgroundRequests,
  type BackgroundRequestsDependencies,
  backgroundOwners,
} from '../business/background-requests.ts'
import { NotificationSettingsCache } from './notification-settings-cache.ts'

interface BillingNoticeClaimerDependencies extends BackgroundRequestsDependencies {
  clock: Clock
  preferences: () => Promise<NotificationPreferences>
  /** A claimed notice is gone from the service, so nothing is claimed where it couldn't be shown. */
  supported: () => boolean
  show: (message: string, silent: boolean, revision: number) => void
}

/**
 * Belongs to one sign-in and is replaced as a whole, so a claim that ends late resets only the
 * `isRunning` of its own object.
 */
interface Claims {
  requests: BackgroundRequests
  pause?: Cooldown
  isRunning: boolean
}

const claimIntervalMs = 15_000
const noticeLifetimeMs = 600_000
const claim = { method: 'POST', path: '/cloud-computers/v1/billing/notices/claim', body: {} } as const
const billingNotice = v.object({ message: v.pipe(v.string(), v.maxLength(500)), created_at: v.number() })

/** Fetches the billing notices of the user's cloud computers, and shows the newest. */
export class BillingNoticeClaimer {
  private readonly settings: NotificationSettingsCache
  private claims: Claims | undefined
  private closed = false

  constructor(private readonly dependencies: BillingNoticeClaimerDependencies) {
    this.settings = new NotificationSettingsCache(dependencies.preferences)
  }

  reconcile(): void {
    if (this.closed) return
    const claims = this.followAccount()
    if (!claims || claims.isRunning || claims.pause?.isRunning || !this.dependencies.supported()) return
    // The pause starts before the request, so a failed claim waits its 15 seconds too. `isRunning`
    // covers a claim that takes longer than that.
    claims.pause = new Cooldown(this.dependencies.clock, claimIntervalMs)
    claims.isRunning = true
    this.deliver(claims.requests)
      // Nobody waits for a claim, and the next one follows shortly.
      .catch(() => {})
      .finally(() => {
        claims.isRunning = false
      })
  }

  preferencesChanged(settings: NotificationPreferences): void {
    this.settings.changed(settings)
  }

  close(): void {
    this.closed = true
    this.claims?.requests.close()
  }

  private followAccount(): Claims | undefined {
    const revision = this.dependencies.account.signedInRevision
    // Also true when nobody is signed in and there are no claims; undefined is returned then.
    if (revision === this.claims?.requests.revision) return this.claims
    this.claims?.requests.close()
    this.claims = undefined
    this.settings.reset()
    if (revision === undefined) return undefined
    const requests = new BackgroundRequests(this.dependencies, backgroundOwners.billingClaimer, revision)
    this.claims = { requests, isRunning: false }
    return this.claims
  }

  private async deliver(requests: BackgroundRequests): Promise<void> {
    const settings = await this.settings.snapshot()
    // Has to come before the request, because a claim made with notifications switched off would
    // use the notices up unseen.
    if (!settings.current() || !settings.value.taskNotificationsEnabled) return
    const { items } = await requests.json(claim)
    // The account or the settings may have changed during the request; what was claimed is then
    // dropped.
    if (!requests.isCurrent || !settings.current() || !Array.isArray(items)) return
    const now = this.dependencies.clock.now()
    // Takes the last suitable item and so relies on the order of the list. `created_at` is in
    // seconds: a notice 599 seconds old gives 599,000 and passes, one of 600 doesn't.
    const newest = items
      .filter(item => v.is(billingNotice, item))
      .findLast(notice => now - notice.created_at * 1000 < noticeLifetimeMs)
    if (newest) this.dependencies.show(newest.message, !settings.value.notificationSoundEnabled, requests.revision)
  }
}
