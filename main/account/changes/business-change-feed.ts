import { type BusinessChangesEvent, type BusinessDomain, businessDomains } from '../../../common/account/index.ts'
import { invalidInput, standardError } from '../../../common/errors/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import {
  BackgroundRequests,
  type BackgroundRequestsDependencies,
  backgroundOwners,
} from '../business/background-requests.ts'
import { DomainPoll, feedTimeoutMs, type PollDependencies } from './domain-poll.ts'

/** All that runs for one signed-in revision. */
interface Loop {
  requests: BackgroundRequests
  timers: Timers
  latest: Map<BusinessDomain, BusinessChangesEvent>
}

const startRetryMs = 15_000

/** Keeps the application informed of what is changed elsewhere in the account's drive and messenger. */
export class BusinessChangeFeed {
  private loop: Loop | undefined
  private closed = false

  constructor(private readonly dependencies: BackgroundRequestsDependencies & PollDependencies) {}

  /** A window that comes to the front is told the last state of each domain again. */
  subscribe(request: unknown): void {
    const { revision, foreground } = fieldsOf(request)
    if (!Number.isSafeInteger(revision) || typeof foreground !== 'boolean') throw invalidInput('无效的同步状态。')
    if (revision !== this.dependencies.account.signedInRevision) {
      throw standardError('SESSION_CHANGED')
    }
    this.reconcile()
    if (!foreground) return
    for (const event of this.loop?.latest.values() ?? []) {
      // A repeat that fails loses nothing: the next page says the same.
      this.dependencies.emit({ ...event, baseline: true }).catch(() => {})
    }
  }

  /** Makes the loop follow the account: none while nobody is signed in, and a new one for each revision. */
  reconcile(): void {
    if (this.closed || this.loop?.requests.isCurrent) return
    this.stopLoop()
    const revision = this.dependencies.account.signedInRevision
    if (revision === undefined) return
    const requests = new BackgroundRequests(this.dependencies, backgroundOwners.changeFeed, revision)
    this.loop = { requests, timers: new Timers(), latest: new Map() }
    void this.start(this.loop)
  }

  close(): void {
    this.closed = true
    this.stopLoop()
  }

  private stopLoop(): void {
    this.loop?.timers.close()
    this.loop?.requests.close()
    this.loop = undefined
  }

  private async start(loop: Loop): Promise<void> {
    const userId = await findUserId(loop.requests)
    if (!loop.requests.isCurrent) return
    if (!userId) return void loop.timers.after(startRetryMs, () => void this.start(loop))
    const emit = async (event: BusinessChangesEvent) => {
      await this.dependencies.emit(event)
      const { page: _page, ...withoutPage } = event
      loop.latest.set(event.domain, withoutPage)
    }
    for (const domain of businessDomains) {
      void this.follow(loop, new DomainPoll(domain, userId, loop.requests, { ...this.dependencies, emit }))
    }
  }

  private async follow(loop: Loop, poll: DomainPoll): Promise<void> {
    const delayMs = await poll.step()
    if (loop.requests.isCurrent) loop.timers.after(delayMs, () => void this.follow(loop, poll))
  }
}

/** Nothing when the service can't say, for whatever reason: the caller tries again later. */
async function findUserId(requests: BackgroundRequests): Promise<string | undefined> {
  const profile = await requests.json({ method: 'GET', path: '/auth/me', timeoutMs: feedTimeoutMs }).catch(() => {})
  const id = typeof profile?.id === 'number' ? String(profile.id) : profile?.id
  return matches(id, /^[1-9][0-9]*$/) ? id : undefined
}
