/*
 * Turns events into complete records and keeps them in two bounded lists in memory. `record`
 * sanitizes an event, refuses what may not be kept or was seen before, and stamps the rest with
 * session, sequence and client facts. The same entry then goes to `latest`, which `recent` reads
 * for the export, and to `pending` unless sampling leaves it out. Only overflow takes entries out
 * of `pending` here; since it is a public list, other code can take them out as well.
 */
import type { ObservationEvent } from '../../../common/observation.ts'
import { observationCatalogue } from '../../../common/observation-catalogue.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { EventIds } from './event-ids.ts'
import { type SanitizedEvent, sanitizeObservation } from './sanitize-observation.ts'

export interface ObservationRecord extends SanitizedEvent {
  event_id: string
  schema_version: 2
  schema_revision: 1 | 2
  occurred_at: string
  monotonic_ms: number
  sequence: number
  /** Filled in when the record is written, since the id may not be known before. */
  installation_id?: string
  app_session_id: string
  account_session_id?: string
  traffic_class: 'user' | 'development'
  app_version: string
  platform: string
  arch: string
  build_id: string
  sampling_probability: number
  occurrence_count: 1
}

export interface ReportingClient {
  version: string
  buildId: string
  platform: string
  arch: string
  development: boolean
}

/** When and in which session an event happened, where that wasn't now. */
export interface EventContext {
  occurred_at?: string
  session_id?: string
}

export interface OwnedRecord {
  /** An account key, or empty for nobody's. */
  owner: string
  record: ObservationRecord
  /**
   * Spares the entry when `pending` overflows, as the level `error` does.
   */
  manual: boolean
}

interface RecorderDependencies {
  client: ReportingClient
  clock: Clock
  /**
   * A change of this number gives the owner a new account session id.
   */
  accountRevision(): number
}

/**
 * Holds for `latest` and `pending` separately.
 */
const mostInMemory = 1000
const recentMs = 15 * 60_000

/** Makes records of events and holds them in memory: those that wait for the disk, and the latest for the export. */
export class ObservationRecorder {
  readonly seen = new EventIds()
  pending: OwnedRecord[] = []
  dropped = 0
  private readonly latest: OwnedRecord[] = []
  private readonly appSessionId = newId()
  private readonly accountSessions = new Map<string, { revision: number; id: string }>()
  private sequence = 0

  constructor(private readonly dependencies: RecorderDependencies) {}

  record(given: ObservationEvent, owner: string, context: EventContext, manual: boolean): void {
    const event = sanitizeObservation(given)
    // Without an owner, only events that the catalogue lists as anonymous get through.
    if (!event || (!owner && !observationCatalogue.anonymous_events.has(event.event_name))) return
    const { event_id = newId() } = event
    if (this.seen.has(owner, event_id)) return
    // Marked before completion and sampling, so a repeated id uses up no sequence number and gets
    // no second chance at being kept.
    this.seen.add(owner, [event_id])

    const entry = { owner, manual, record: this.complete({ ...event, event_id }, owner, context) }
    if (this.latest.push(entry) > mostInMemory) this.latest.shift()
    // A sampled-out record stays in `latest`, so the export can show requests that never wait for
    // the disk.
    if (!isSampledOut(entry.record) && this.pending.push(entry) > mostInMemory) this.dropOne()
  }

  /** Of the last 15 minutes: the owner's and nobody's, never another account's. */
  recent(owner: string): ObservationRecord[] {
    // Compared with `occurred_at`, which the context may set: an event recorded now but dated 20
    // minutes ago is left out, and so is one whose date can't be parsed.
    const since = this.dependencies.clock.now() - recentMs
    return this.latest
      .filter(entry => (entry.owner === owner || !entry.owner) && Date.parse(entry.record.occurred_at) >= since)
      .map(entry => entry.record)
  }

  isPending(owner: string, eventId: string): boolean {
    return this.pending.some(entry => entry.owner === owner && entry.record.event_id === eventId)
  }

  private complete(
    event: SanitizedEvent & { event_id: string },
    owner: string,
    context: EventContext,
  ): ObservationRecord {
    const { client, clock } = this.dependencies
    // Only successful network requests are thinned out; failures and all other events keep the
    // probability 1.
    const isSampled = event.event_name === 'network.request.result' && event.result === 'success'
    return {
      ...event,
      schema_version: 2,
      schema_revision: event.event_name.startsWith('browser.') ? 2 : 1,
      occurred_at: context.occurred_at ?? new Date(clock.now()).toISOString(),
      monotonic_ms: Math.round(performance.now()),
      sequence: ++this.sequence,
      app_session_id: this.appSessionId,
      account_session_id: owner ? (context.session_id ?? this.accountSessionId(owner)) : undefined,
      traffic_class: client.development ? 'development' : 'user',
      app_version: client.version,
      platform: client.platform,
      arch: client.arch,
      build_id: client.buildId,
      sampling_probability: isSampled ? 0.1 : 1,
      occurrence_count: 1,
    }
  }

  private accountSessionId(owner: string): string {
    const revision = this.dependencies.accountRevision()
    const known = this.accountSessions.get(owner)
    // The id lasts while the revision does: with revision 3 stored and 4 current, a new id
    // replaces the old one. Only the last id per owner is held, so going back to 3 would make yet
    // another.
    if (known?.revision === revision) return known.id
    const id = newId()
    this.accountSessions.set(owner, { revision, id })
    return id
  }

  private dropOne(): void {
    // The oldest entry that is neither an error nor manual goes first. If there is none,
    // `findIndex` gives -1, which becomes 0, and the oldest of all goes.
    const leastMissed = this.pending.findIndex(({ record, manual }) => record.level !== 'error' && !manual)
    this.pending.splice(Math.max(leastMissed, 0), 1)
    this.dropped++
  }
}

/** By a hash, so that one operation is kept or left out as a whole. */
function isSampledOut({ sampling_probability, operation_id, request_id, event_id }: ObservationRecord): boolean {
  if (sampling_probability === 1) return false
  // Eight hex digits make a 32-bit integer. A hash that starts with 0000000a is 10, leaves 0 and
  // is kept; 0000000b is 11, leaves 1 and is left out. The 10 has to agree with the 0.1 set in
  // `complete`.
  return Number.parseInt(sha256Hex(operation_id ?? request_id ?? event_id).slice(0, 8), 16) % 10 !== 0
}
