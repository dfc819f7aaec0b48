/*
 * Sends a batch of observations and sorts their ids by what became of them. Events of the newer
 * revision are first checked against the names the service supports; the others go up in one
 * request, which is split, rejected or turned into older telemetry depending on the status of a
 * refusal. Errors that fit none of these are thrown, so the caller gets no outcome for the batch.
 */
import * as v from 'valibot'
import type { Fence } from '../../../common/fence.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import { type AccountServices, DiagnosticsRefusedError, isUnsupportedStatus } from '../../account/index.ts'
import type { ObservationRecord } from './observation-recorder.ts'
import type { UploadBudget } from './upload-budget.ts'

export interface BatchSenderDependencies extends Pick<AccountServices, 'account' | 'reportRequests'> {
  budget: UploadBudget
  clock: Clock
  signal: AbortSignal
  droppedCount(): number
}

interface UploadOutcome {
  taken: string[]
  rejected: string[]
  /** The service takes only the older telemetry, so the rest needn't be offered again soon. */
  isLegacy?: boolean
}

/** By their ids. An event that is in no list wasn't answered, and stays in the queue like an early one. */
export interface BatchOutcome extends UploadOutcome {
  /** Not sent, since the service doesn't know such events yet. */
  early: string[]
}

const capabilitiesMs = 60_000

const observationAck = v.object({
  schema_version: v.literal(2),
  accepted: v.array(v.string()),
  duplicates: v.array(v.string()),
  rejected: v.array(v.object({ event_id: v.string() })),
})

const idsOf = (events: { event_id: string }[]) => events.map(event => event.event_id)

/** Offers one batch to the service, in whatever form and size that takes. */
export class BatchSender {
  /**
   * One answer is remembered, for one owner, for a minute and only while the account's fence
   * holds.
   */
  private capabilities: { account: Fence; owner: string; freshness: Cooldown; names: string[] } | undefined

  constructor(private readonly dependencies: BatchSenderDependencies) {}

  async send(events: ObservationRecord[], owner: string): Promise<BatchOutcome> {
    // The service is asked only if the batch has an event of revision 2. Older events count as
    // known without asking.
    const names = events.some(event => event.schema_revision === 2) ? await this.supportedEvents(owner) : []
    const isKnown = (event: ObservationRecord) => event.schema_revision !== 2 || names.includes(event.event_name)
    const known = events.filter(isKnown)
    const early = idsOf(events.filter(event => !isKnown(event)))
    // Returning here keeps a batch of early events from spending budget on an empty request.
    if (known.length === 0) return { taken: [], rejected: [], early }
    const counted = known.map(event => withDroppedCount(event, this.dependencies.droppedCount()))
    return { ...(await this.upload(counted, owner)), early }
  }

  private async supportedEvents(owner: string): Promise<string[]> {
    const { account, reportRequests, clock, signal } = this.dependencies
    const known = this.capabilities
    if (known?.account.holds && known.owner === owner && known.freshness.isRunning) return known.names
    // Taken before the request, so that if the account changes while it is under way, the fence no
    // longer holds and the names aren't reused.
    const fence = account.fence()
    const names = await reportRequests.observationCapabilities(owner, signal)
    this.capabilities = { account: fence, owner, freshness: new Cooldown(clock, capabilitiesMs), names }
    return names
  }

  private async upload(events: ObservationRecord[], owner: string): Promise<UploadOutcome> {
    const { budget, reportRequests, signal } = this.dependencies
    // Spent before each attempt, so the halves of a batch that was too large are charged again on
    // top of the whole.
    await budget.spend(Buffer.byteLength(JSON.stringify({ schema_version: 2, events })))
    try {
      const ack = v.parse(observationAck, await reportRequests.sendObservations(events, owner, signal))
      // Duplicates count as taken: the service already has them, and they needn't be offered
      // again.
      return { taken: [...ack.accepted, ...ack.duplicates], rejected: idsOf(ack.rejected) }
    } catch (error) {
      const status = error instanceof DiagnosticsRefusedError ? error.status : undefined
      // A 413 means the request was too large. Several events are split, and a single one can't
      // get smaller, so it is rejected. A 422 rejects all events of that request.
      if (status === 413 && events.length > 1) return this.uploadInHalves(events, owner)
      if (status === 413 || status === 422) return { taken: [], rejected: idsOf(events) }
      if (owner && isUnsupportedStatus(status)) return this.sendAsTelemetry(events, owner)
      throw error
    }
  }

  private async uploadInHalves(events: ObservationRecord[], owner: string): Promise<UploadOutcome> {
    // Five events become three and two. Each half may be split again, down to single events, and
    // the halves go one after the other.
    const middle = Math.ceil(events.length / 2)
    const first = await this.upload(events.slice(0, middle), owner)
    const second = await this.upload(events.slice(middle), owner)
    return { taken: [...first.taken, ...second.taken], rejected: [...first.rejected, ...second.rejected] }
  }

  private async sendAsTelemetry(events: ObservationRecord[], owner: string): Promise<UploadOutcome> {
    // Only metrics have an older form. The other events are in no list, so they stay in the queue.
    const metrics = events.filter(event => event.event_name === 'desktop.metric')
    if (metrics.length > 0) await this.dependencies.reportRequests.sendTelemetry(metrics.map(asTelemetry), owner)
    return { taken: idsOf(metrics), rejected: [], isLegacy: true }
  }
}

/** A reader of a browser task's events must know whether some may be missing. */
function withDroppedCount(event: ObservationRecord, dropped: number): ObservationRecord {
  if (!event.event_name.startsWith('browser.') || event.event_name === 'browser.recovery') return event
  // The larger count wins: an event that carries 3 while 5 were dropped gets 5, and one that
  // carries 7 keeps 7.
  const dropped_events = Math.max(Number(event.attributes.dropped_events ?? 0), dropped)
  return { ...event, attributes: { ...event.attributes, dropped_events } }
}

function asTelemetry(record: ObservationRecord) {
  const {
    attributes,
    event_id,
    account_session_id: session_id,
    app_version,
    platform,
    occurred_at,
    error_code,
  } = record
  // The attributes come first, so a record's own fields win over attributes with the same names.
  return { ...attributes, event_id, session_id, app_version, platform, occurred_at, error_code }
}
