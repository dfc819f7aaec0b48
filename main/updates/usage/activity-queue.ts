/*
 * Keeps a bounded list of user activities in memory and on disk, and uploads it in batches.
 * `record` and `flush` read and change the list inside `chain`, so that their changes can't
 * overwrite each other, while the upload runs outside it and doesn't hold up recording. An event
 * leaves the list when the service's answer names it, when it fails validation or grows too old,
 * or when newer ones push it out.
 */
import * as v from 'valibot'
import { type ActivityAction, activityActions, activityRetentionMs } from '../../../common/updates/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { isWithinRetention, storedEventEntries } from './stored-events.ts'

const mostEvents = 200
const eventsPerUpload = 100
/**
 * The reading tracker reports exactly this value, so the schema's comparison has to include it.
 */
export const leastReadingMs = 10_000

/**
 * Applied to new events and to stored ones alike. A `conversation_read` without `visible_ms`
 * counts as 0 and is rejected; one with 10000 passes.
 */
const retentionEvent = v.pipe(
  v.object({
    ...storedEventEntries,
    contract: v.literal('retention-v1'),
    operation_id: v.pipe(v.string(), v.regex(/^[\w.:-]{1,128}$/)),
    action: v.picklist(activityActions),
    initiator: v.literal('user'),
    entrypoint: v.literal('desktop'),
    runtime_platform: v.picklist(['darwin', 'win32', 'linux', 'web', 'ios', 'android']),
    visible_ms: v.optional(v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(86_400_000))),
  }),
  v.check(({ action, visible_ms = 0 }) => action !== 'conversation_read' || visible_ms >= leastReadingMs),
)

type RetentionEvent = v.InferOutput<typeof retentionEvent>

const activityAck = v.object(v.entriesFromList(['accepted', 'duplicates', 'expired', 'ignored'], v.array(v.unknown())))

/** Each call fails once its account is no longer the current one. */
export interface ActivityAdapter {
  platform: string
  version: string
  clock: Clock
  read(): Promise<unknown[]>
  write(events: RetentionEvent[]): Promise<void>
  send(events: RetentionEvent[]): Promise<unknown>
}

/** One account's latest activities, until the service has them. */
export class ActivityQueue {
  private readonly chain = new SerialQueue()
  private readonly flushing = new SingleFlight<void>()
  /**
   * Undefined until the first load, after which the adapter isn't read again.
   */
  private events: RetentionEvent[] | undefined

  constructor(private readonly adapter: ActivityAdapter) {}

  record(action: ActivityAction, operationId: string, visibleMs?: number): Promise<void> {
    const { platform, version, clock } = this.adapter
    // Built before waiting for `chain`, so the time is that of the call. An event that doesn't fit
    // the schema gives an empty list, and `record` then resolves without storing anything.
    const added = this.sound([
      {
        contract: 'retention-v1',
        event_id: newId(),
        operation_id: operationId,
        action,
        initiator: 'user',
        entrypoint: 'desktop',
        runtime_platform: platform,
        app_version: version,
        occurred_at: new Date(clock.now()).toISOString(),
        visible_ms: visibleMs || undefined,
      },
    ])
    return this.chain.run(async () => {
      const events = await this.load()
      // Finds a repeat only while the earlier event is still queued.
      const isKnown = events.some(event => event.action === action && event.operation_id === operationId)
      // With 200 events queued, the oldest makes way for the new one.
      if (added.length > 0 && !isKnown) await this.store([...events, ...added].slice(-mostEvents))
    })
  }

  flush(): Promise<void> {
    return this.flushing.run(async () => {
      const due = (await this.chain.run(() => this.load())).slice(0, eventsPerUpload)
      if (due.length === 0) return
      // An ID in any of the four lists is settled, duplicates and expired ones included. If
      // sending or parsing fails, nothing is removed and the events stay for a later flush.
      const answered = new Set(Object.values(v.parse(activityAck, await this.adapter.send(due))).flat())
      // Loaded again because `record` may have added events during the upload. Of 120 queued
      // events with 100 answered, 20 remain, plus the newcomers.
      await this.chain.run(async () => this.store((await this.load()).filter(event => !answered.has(event.event_id))))
    })
  }

  private async load(): Promise<RetentionEvent[]> {
    this.events = this.sound(this.events ?? (await this.adapter.read())).slice(-mostEvents)
    return this.events
  }

  private store(events: RetentionEvent[]): Promise<void> {
    // Set before writing, so an event whose write fails can still be uploaded from memory.
    this.events = events
    return this.adapter.write(events)
  }

  private sound(events: unknown[]): RetentionEvent[] {
    const now = this.adapter.clock.now()
    return events.flatMap(event => {
      const { success, output } = v.safeParse(retentionEvent, event)
      return success && isWithinRetention(output, now, activityRetentionMs) ? [output] : []
    })
  }
}
