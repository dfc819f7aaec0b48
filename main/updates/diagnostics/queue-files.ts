import { join } from 'node:path'
import * as v from 'valibot'
import { observationCatalogue } from '../../../common/observation-catalogue.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { BatchFolder } from './batch-folder.ts'
import type { ObservationRecord } from './observation-recorder.ts'

export interface ObservationBatch {
  schema: 2
  owner: string
  manual: boolean
  events: ObservationRecord[]
}

const storedBatch = v.object({
  schema: v.literal(2),
  owner: v.string(),
  events: v.array(v.object({ event_id: v.string() })),
})

const prefixOf = (owner: string) => `${sha256Hex(owner || 'anonymous')}-`

/** The batches that wait in `queue`, and those in `history` that the service has answered. One change at a time. */
export class QueueFiles {
  /** Events whose file had to go for the limits. */
  dropped = 0
  private readonly changes = new SerialQueue()
  private readonly queue: BatchFolder
  private readonly history: BatchFolder
  private readonly eventCounts = new Map<string, number>()
  private readonly clock: Clock

  constructor({ root, sealer, clock }: { root: string; sealer: Sealer; clock: Clock }) {
    const limitBytes = observationCatalogue.limits.queue_bytes
    this.clock = clock
    this.queue = new BatchFolder({ path: join(root, 'queue'), sealer, clock, limitBytes, mostFiles: 400 })
    this.history = new BatchFolder({
      path: join(root, 'history'),
      sealer,
      clock,
      limitBytes: 60 * MiB,
      mostFiles: 1200,
    })
  }

  /** Of the files that were written or opened in this run. `countAll` opens the rest. */
  get eventCount(): number {
    return [...this.eventCounts.values()].reduce((sum, count) => sum + count, 0)
  }

  add(batch: ObservationBatch): Promise<void> {
    const name = `${prefixOf(batch.owner)}${this.clock.now()}-${newId()}.encrypted`
    return this.changes.run(() => this.write(name, batch))
  }

  /** Oldest first. */
  async namesOf(owner: string): Promise<string[]> {
    const prefix = prefixOf(owner)
    return (await this.changes.run(() => this.queue.names())).filter(name => name.startsWith(prefix))
  }

  /** Fails for a file that can't be opened. One that holds anything but a batch of this owner is removed. */
  open(name: string, owner: string): Promise<ObservationBatch | undefined> {
    return this.changes.run(async () => {
      if (!(await this.queue.names()).includes(name)) return undefined
      const batch = await this.read(name)
      if (batch?.owner === owner) return batch
      await this.remove(name)
      return undefined
    })
  }

  /** Moves the answered events to the history. A crash in between only has them sent again. */
  settle(name: string, batch: ObservationBatch, answered: ReadonlySet<string>): Promise<void> {
    const part = (isAnswered: boolean) => batch.events.filter(event => answered.has(event.event_id) === isAnswered)
    const done = part(true)
    const rest = part(false)
    return this.changes.run(async () => {
      if (rest.length === 0) {
        await this.queue.moveTo(this.history, name)
        this.eventCounts.delete(name)
      } else if (done.length > 0) {
        await this.history.write(name.replace('.encrypted', `-partial-${newId()}.encrypted`), {
          ...batch,
          events: done,
        })
        await this.write(name, { ...batch, events: rest })
      }
    })
  }

  prune(): Promise<void> {
    return this.changes.run(async () => {
      for (const name of await this.queue.surplus()) {
        // What can't be opened can't be counted either.
        if (!this.eventCounts.has(name)) await this.read(name).catch(() => {})
        this.dropped += this.eventCounts.get(name) ?? 0
        await this.remove(name)
      }
      for (const name of await this.history.surplus()) await this.history.remove(name)
    })
  }

  /** Fails at its end when a file couldn't be opened. */
  async countAll(): Promise<void> {
    const names = await this.changes.run(() => this.queue.names())
    const failures: unknown[] = []
    for (const name of names.filter(name => !this.eventCounts.has(name))) {
      await this.changes.run(() => unlessMissing(this.read(name))).catch(error => failures.push(error))
    }
    if (failures.length > 0) throw failures[0]
  }

  private async read(name: string): Promise<ObservationBatch | undefined> {
    const stored = await this.queue.read(name)
    const batch = v.is(storedBatch, stored) ? (stored as ObservationBatch) : undefined
    this.eventCounts.set(name, batch?.events.length ?? 0)
    return batch
  }

  private async write(name: string, batch: ObservationBatch): Promise<void> {
    await this.queue.write(name, batch)
    this.eventCounts.set(name, batch.events.length)
  }

  private async remove(name: string): Promise<void> {
    await this.queue.remove(name)
    this.eventCounts.delete(name)
  }
}
