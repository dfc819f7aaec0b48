import * as v from 'valibot'
import {
  type BusinessChangePage,
  type BusinessChangesEvent,
  type BusinessDomain,
  isBusinessChangePage,
} from '../../../common/account/index.ts'
import type { AccountDrafts } from '../account-drafts.ts'
import { type BackgroundRequests, UnexpectedStatusError } from '../business/background-requests.ts'
import { isUnsupportedStatus } from '../http/service-answer.ts'

export interface PollDependencies {
  drafts: AccountDrafts
  /** Lets the caches of the main process take a page in before anybody is told of it. */
  apply?: (domain: BusinessDomain, page: BusinessChangePage, revision: number) => Promise<void>
  emit: (event: BusinessChangesEvent) => Promise<void>
  random?: () => number
}

export const feedTimeoutMs = 30_000
const holdSeconds = 20
const pauseBetweenPagesMs = 200
const longestBackOffMs = 60_000

const storedCursor = v.object({ cursor: v.string(), generation: v.pipe(v.number(), v.safeInteger()) })
type BusinessSyncCursor = v.InferOutput<typeof storedCursor>

/** Follows the changes of one domain, page by page. The cursor moves last, so every page is seen at least once. */
export class DomainPoll {
  private readonly key: string
  private position: BusinessSyncCursor | undefined
  private isLoaded = false
  private isFirstPage = true
  private failures = 0

  constructor(
    private readonly domain: BusinessDomain,
    userId: string,
    private readonly requests: BackgroundRequests,
    private readonly dependencies: PollDependencies,
  ) {
    this.key = `business-sync-${domain}-user-${userId}`
  }

  /** Never fails, and returns how long to wait before the next step. */
  async step(): Promise<number> {
    try {
      const page = await this.fetchPage()
      await this.deliver(page)
      this.isFirstPage = false
      this.failures = 0
      return page.has_more ? 0 : pauseBetweenPagesMs
    } catch (error) {
      const refusal = error instanceof UnexpectedStatusError ? error : undefined
      if (refusal?.status === 422) this.position = undefined
      // Being offline is all there is to tell, and the next step tells it again.
      await this.publish({ generation: this.position?.generation ?? 0, online: false }).catch(() => {})
      return this.backOffMs(refusal)
    }
  }

  private async fetchPage(): Promise<BusinessChangePage> {
    this.requests.check()
    if (!this.isLoaded) {
      // A cursor that can't be read is tried only once: the feed can do without it, and the next page replaces it.
      this.isLoaded = true
      const stored = await this.dependencies.drafts.action({ kind: 'read', key: this.key })
      if (v.is(storedCursor, stored)) this.position = stored
    }
    const query = this.position
      ? `wait_seconds=${holdSeconds}&cursor=${encodeURIComponent(this.position.cursor)}`
      : 'wait_seconds=0'
    const path = `/v1/${this.domain}/changes?${query}`
    const page = await this.requests.json({ method: 'GET', path, timeoutMs: feedTimeoutMs })
    if (!isBusinessChangePage(page)) throw new TypeError('Not a page of changes')
    // It would be fetched again at once, and for ever.
    if (page.has_more && page.next_cursor === this.position?.cursor) throw new TypeError('The changes lead nowhere')
    return page
  }

  private async deliver(page: BusinessChangePage): Promise<void> {
    const { apply, drafts } = this.dependencies
    this.requests.check()
    await apply?.(this.domain, page, this.requests.revision)
    const matters = page.reset_required || page.items.length > 0 || this.isFirstPage
    const next = { cursor: page.next_cursor, generation: (this.position?.generation ?? 0) + (matters ? 1 : 0) }
    await this.publish({ generation: next.generation, online: true, baseline: this.isFirstPage, page })
    this.requests.check()
    // An idle feed would otherwise rewrite the same record every twenty seconds.
    if (matters || next.cursor !== this.position?.cursor) {
      await drafts.action({ kind: 'write', key: this.key, value: next })
    }
    this.position = next
  }

  private async publish(event: Omit<BusinessChangesEvent, 'revision' | 'domain'>): Promise<void> {
    this.requests.check()
    await this.dependencies.emit({ revision: this.requests.revision, domain: this.domain, ...event })
  }

  private backOffMs(refusal: UnexpectedStatusError | undefined): number {
    const growingMs = Math.min(longestBackOffMs, 1000 * 2 ** Math.min(this.failures++, 6))
    if (isUnsupportedStatus(refusal?.status)) return longestBackOffMs
    const spread = 0.9 + 0.2 * (this.dependencies.random ?? Math.random)()
    return Math.max(refusal?.retryAfterMs ?? 0, growingMs * spread)
  }
}
