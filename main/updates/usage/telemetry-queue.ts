/*
 * Passes product events on to the diagnostics queue as `desktop.metric` events. An event is
 * filtered and gets its id at once, but is handed over on a serial chain, where an account's first
 * event has to wait for the import of its older file. The owner is compared again after waiting,
 * because the account may have changed meanwhile.
 */
import { rm } from 'node:fs/promises'
import type { ObservationEvent } from '../../../common/observation.ts'
import type { TelemetryEvent } from '../../../common/updates/index.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { deterministicEventId } from '../../core/index.ts'
import type { DiagnosticsQueue } from '../diagnostics/diagnostics-queue.ts'
import { readLegacyTelemetry } from './legacy-telemetry.ts'
import { accountFile } from './stored-events.ts'
import { filterTelemetryEvent } from './telemetry-event.ts'

interface TelemetryQueueDependencies {
  /** Where older versions kept their events. */
  root: string
  sealer: Sealer
  clock: Clock
  sink: DiagnosticsQueue
}

const heartbeatMs = 60_000

/** Hands product events to the diagnostics queue, after those that an older version has left for the account. */
export class TelemetryQueue {
  private readonly chain = new SerialQueue()
  private readonly timers = new Timers()
  /**
   * An owner is added once the import has gone through, so a failed one is tried again with the
   * next event. The set lives in memory, which makes `session_started` come once for an owner in
   * each instance.
   */
  private readonly importedOwners = new Set<string>()
  private closed = false

  constructor(private readonly dependencies: TelemetryQueueDependencies) {
    this.timers.every(heartbeatMs, () => {
      this.record({ name: 'heartbeat' })
      void this.flush()
    })
  }

  /** The same fact under the same key is one event. */
  record(given: TelemetryEvent, deduplicationKey?: string): void {
    const { sink } = this.dependencies
    const owner = sink.owner()
    const event = filterTelemetryEvent(given)
    if (this.closed || !owner || !event) return
    const id = deduplicationKey ? deterministicEventId(owner, event.name, deduplicationKey) : newId()
    const handOver = async () => {
      if (!this.importedOwners.has(owner)) await this.importLegacy(owner)
      if (sink.owner() === owner) sink.record(asMetric(event, id), owner)
    }
    // An older file that can't be read costs this event. The next one tries again, until the file has expired.
    this.chain.run(handOver).catch(() => {})
  }

  async flush(): Promise<void> {
    // Events still on the chain haven't reached the sink, so flushing it first would leave them
    // behind.
    await this.chain.idle()
    await this.dependencies.sink.flush()
  }

  close(): Promise<void> {
    this.closed = true
    this.timers.close()
    return this.chain.idle()
  }

  private async importLegacy(owner: string): Promise<void> {
    const { root, sealer, clock, sink } = this.dependencies
    const path = accountFile(root, owner)
    const { events, seen } = await readLegacyTelemetry(path, owner, sealer, clock.now())
    if (sink.owner() !== owner) return
    for (const { metric, stamp } of events) sink.record(asMetric(metric, stamp.event_id), owner, stamp)
    if (events.length > 0) await sink.persist()
    // While the sink still holds an imported event as pending, the file stays and the owner isn't
    // marked. The next event then repeats the import with the same stored ids.
    if (sink.owner() !== owner || events.some(({ stamp }) => sink.isPending(owner, stamp.event_id))) return
    sink.seedSeen(seen)
    this.importedOwners.add(owner)
    sink.record(asMetric({ name: 'session_started' }, newId()), owner)
    await rm(path, { force: true })
  }
}

/**
 * The presence of `error_code`, not the name, makes an event a failure. The code moves out of the
 * attributes to the top level.
 */
function asMetric({ error_code, ...attributes }: TelemetryEvent, id: string): ObservationEvent {
  return {
    event_name: 'desktop.metric',
    event_id: id,
    report_id: attributes.name === 'client_error' ? id : undefined,
    ...(error_code ? { error_code, level: 'error', result: 'failed' } : { level: 'info', result: 'success' }),
    attributes,
  }
}
