import type { BusinessReply, BusinessRequest } from '../../../common/account/index.ts'
import { Fence } from '../../../common/fence.ts'
import { type ActivityAction, pickActivityOperationId } from '../../../common/updates/index.ts'
import { readSealedJson, type Sealer, writeSealedJson } from '../../../lib/files/sealed-store.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { type AccountServices, parseJsonBytes } from '../../account/index.ts'
import { type ActivityAdapter, ActivityQueue } from './activity-queue.ts'
import { classifyActivityRequest } from './classify-activity.ts'
import { accountFile } from './stored-events.ts'

interface ActivityTrackerDependencies extends Pick<AccountServices, 'account' | 'reportRequests'> {
  root: string
  sealer: Sealer
  clock: Clock
  version: string
  platform: string
}

const flushIntervalMs = 60_000
const limitBytes = 256 * KiB

/** Notes that the user has done something of a few kinds, and never what. Nothing here fails its caller. */
export class ActivityTracker {
  private readonly timers = new Timers()
  /** Shared by the queues, since the old and the new one of an account that returns have the same file. */
  private readonly disk = new SerialQueue()
  private selected: { accountKey: string; queue: ActivityQueue } | undefined
  private closed = false

  constructor(private readonly dependencies: ActivityTrackerDependencies) {
    this.timers.every(flushIntervalMs, () => this.flush())
  }

  /** Ignored unless `accountKey` is still the current account. Resolves when the upload has been tried. */
  async record(action: ActivityAction, accountKey: string, operationId = newId(), visibleMs?: number): Promise<void> {
    if (accountKey !== this.dependencies.account.findAccountKey()) return
    // What can't be stored is only a statistic the less.
    await this.findQueue()
      ?.record(action, operationId, visibleMs)
      .catch(() => {})
    await this.flush()
  }

  accepted(accountKey: string, { path, method, body, key }: BusinessRequest, reply: BusinessReply): void {
    // A reply can only take an action away, so the many that have none are spared the parsing.
    if (!classifyActivityRequest(path, method, body, undefined)) return
    const response = parseJsonBytes(reply.bytes)
    const action = classifyActivityRequest(path, method, body, response)
    const operationId = pickActivityOperationId(body, response, key)
    if (action && operationId) void this.record(action, accountKey, operationId)
  }

  async flush(): Promise<void> {
    // The events stay for the next minute.
    await this.findQueue()
      ?.flush()
      .catch(() => {})
  }

  close(): Promise<void> {
    this.closed = true
    this.timers.close()
    return this.disk.idle()
  }

  private findQueue(): ActivityQueue | undefined {
    const accountKey = this.dependencies.account.findAccountKey()
    if (this.closed || !accountKey) return undefined
    if (this.selected?.accountKey !== accountKey) {
      this.selected = { accountKey, queue: new ActivityQueue(this.adapterFor(accountKey)) }
    }
    return this.selected.queue
  }

  private adapterFor(owner: string): ActivityAdapter {
    const { root, sealer, account, reportRequests, platform, version, clock } = this.dependencies
    const path = accountFile(root, owner)
    const fence = new Fence(() => [account.findAccountKey(), this.closed])
    const guarded = <Result>(work: () => Promise<Result>) => {
      fence.check()
      return work()
    }
    return {
      platform,
      version,
      clock,
      read: async () => {
        // A file that can't be read must not keep all later activities from being noted.
        const read = () => readSealedJson(path, sealer, limitBytes).catch(() => undefined)
        const stored = fieldsOf(await this.disk.run(() => guarded(read)))
        return stored.owner === owner && Array.isArray(stored.events) ? stored.events : []
      },
      write: async events => {
        await this.disk.run(() => guarded(() => writeSealedJson(path, sealer, { owner, events })))
      },
      send: async events => guarded(() => reportRequests.sendActivityEvents(events, owner)),
    }
  }
}
