import * as v from 'valibot'
import {
  type Announcement,
  type AnnouncementReceipt,
  defaultReleasePolicy,
  type ReleasePolicy,
} from '../../../common/updates/index.ts'
import { readSealedJson, type Sealer, writeSealedJson } from '../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { normalizeAnnouncements, normalizeReleasePolicy } from './notice-records.ts'
import { mostPendingReceipts } from './receipts.ts'

export interface CachedNotices {
  accountKeyHash: string
  policy: ReleasePolicy
  items: Announcement[]
  fetchedAt: string
  pendingReceipts: AnnouncementReceipt[]
}

interface NoticeCacheDependencies {
  path: string
  sealer: Sealer
  clock: Clock
  version: string
}

const schema = 'vrd.notice-cache/v1'
const noticeCacheMaxAgeMs = 72 * 60 * 60_000
const limitBytes = 8 * MiB

const positive = integerFrom(1)
const storedReceipt = v.looseObject({
  announcementId: positive,
  revision: positive,
  eventType: v.picklist(['seen', 'dismissed', 'acknowledged', 'cta_clicked']),
})
const storedCache = v.looseObject({
  schema: v.literal(schema),
  accountKeyHash: v.string(),
  fetchedAt: v.string(),
  pendingReceipts: v.fallback(v.array(v.unknown()), []),
})

/** The last answer, for a start without the services. When its file fails, it goes on in memory. */
export class NoticeCache {
  private readonly writes = new SerialQueue()
  private held: CachedNotices | undefined

  constructor(private readonly dependencies: NoticeCacheDependencies) {}

  async load(): Promise<void> {
    const { path, sealer, version } = this.dependencies
    const stored = await readSealedJson(path, sealer, limitBytes).catch(() => undefined)
    if (!v.is(storedCache, stored)) return
    const { accountKeyHash, fetchedAt, pendingReceipts, clientVersion = version } = v.parse(storedCache, stored)
    this.held = {
      accountKeyHash,
      fetchedAt,
      // A policy judges one version. The update that a block has asked for must not start blocked.
      policy: clientVersion === version ? normalizeReleasePolicy(stored.policy) : defaultReleasePolicy,
      items: normalizeAnnouncements(stored.items),
      pendingReceipts: pendingReceipts.slice(-mostPendingReceipts).filter(receipt => v.is(storedReceipt, receipt)),
    }
  }

  /** Its policy holds for anybody. */
  findFresh(): CachedNotices | undefined {
    if (!this.held) return undefined
    // An answer from a day to come, before the clock was set right, would block an old version for as long as that.
    const ageMs = Math.abs(this.dependencies.clock.now() - Date.parse(this.held.fetchedAt))
    return ageMs <= noticeCacheMaxAgeMs ? this.held : undefined
  }

  findFor(accountHash: string): CachedNotices | undefined {
    const fresh = this.findFresh()
    return fresh?.accountKeyHash === accountHash ? fresh : undefined
  }

  save(notices: CachedNotices): Promise<void> {
    const { path, sealer, version } = this.dependencies
    this.held = notices
    const write = async () => void (await writeSealedJson(path, sealer, { schema, clientVersion: version, ...notices }))
    // The next save tries again.
    return this.writes.run(write).catch(() => {})
  }

  idle(): Promise<void> {
    return this.writes.idle()
  }
}
