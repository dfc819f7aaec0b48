/*
 * Rebuilds an event from nothing, copying over only what passes a check, so a field that no rule
 * mentions can't slip through. The catalogue decides which events exist and which attributes each
 * may have; `mayTravel` then judges each attribute's value by its name. A bad value is left out
 * without a word, while an unknown event name refuses the whole event.
 */
import type { ObservationEvent } from '../../../common/observation.ts'
import { observationCatalogue } from '../../../common/observation-catalogue.ts'
import { telemetryIdPattern } from '../../../common/updates/index.ts'
import { isIntegerBetween, isTextBetween, matches, oneOf } from '../../../lib/pure/records.ts'

export type SanitizedEvent = ObservationEvent & Required<Pick<ObservationEvent, 'result' | 'attributes'>>

const requestId = /^[\w-]{8,128}$/
/**
 * The lookahead refuses an id of zeros alone.
 */
const spanId = /^(?!0+$)[0-9a-f]{16}$/

const identifiers = Object.entries({
  event_id: telemetryIdPattern,
  report_id: telemetryIdPattern,
  operation_id: telemetryIdPattern,
  request_id: requestId,
  service_request_id: requestId,
  trace_id: /^(?!0+$)[0-9a-f]{32}$/,
  span_id: spanId,
  parent_span_id: spanId,
  error_code: /^[A-Z0-9_.:-]{1,80}$/,
}) as [keyof ObservationEvent, RegExp][]

const flags = new Set(['exists', 'restored', 'account_changed', 'tombstone_applied', 'expected'])
const counts = new Set([
  'attempt',
  'revision',
  'count',
  'bytes',
  'announcement_id',
  'recovery_count',
  'control_epoch',
  'ledger_inflight',
  'ledger_cached',
  'ledger_bytes',
  'dropped_events',
])

/** The only way into the queue. What is left are the catalogue's names, bounded identifiers, flags and integers. */
export function sanitizeObservation(event: ObservationEvent): SanitizedEvent | undefined {
  // A missing duration becomes -1, which the check for negative values below leaves out.
  const { event_name, attributes: given = {}, duration_ms = -1 } = event
  const allowed = observationCatalogue.events.get(event_name)
  if (!allowed) return undefined
  const sanitized: SanitizedEvent = {
    event_name,
    category: oneOf(event.category, ['product', 'performance']) ?? 'diagnostic',
    result: oneOf(event.result, ['success', 'failed', 'cancelled', 'pending']) ?? 'unknown',
    process: oneOf(event.process, ['renderer', 'runtime']) ?? 'main',
    attributes: {},
  }
  for (const [name, pattern] of identifiers) {
    if (matches(event[name], pattern)) Object.assign(sanitized, { [name]: event[name] })
  }
  // Goes through the allowed names, not the given ones, so an attribute the catalogue doesn't list
  // is never even looked at.
  for (const name of allowed) {
    if (mayTravel(name, given[name])) sanitized.attributes[name] = given[name]
  }
  if (Number.isFinite(duration_ms) && duration_ms >= 0) sanitized.duration_ms = Math.round(duration_ms)
  // Has to come after the identifiers: `error` holds only if a well-formed `error_code` survived,
  // and otherwise falls to `info`. `warn` needs no code.
  sanitized.level = event.level === 'warn' || (event.level === 'error' && sanitized.error_code) ? event.level : 'info'
  return sanitized
}

function mayTravel(name: string, value: unknown): boolean {
  // The catalogue's choices come first and settle the matter, even for a name that a later rule
  // would cover.
  const choices = observationCatalogue.attribute_enums.get(name)
  if (choices) return typeof value === 'string' && choices.includes(value)
  if (flags.has(name)) return typeof value === 'boolean'
  if (counts.has(name)) return isIntegerBetween(value, 0)
  if (name === 'exit_code') return isIntegerBetween(value, -128)
  if (name === 'http_status') return isIntegerBetween(value, 0, 599)
  // `/v1/drive/nodes/:id` splits into an empty part, `v1`, `drive`, `nodes` and `:id`. Each must
  // be a known word or the placeholder, so a real id in the path fails the whole value.
  if (name === 'endpoint') return isTextBetween(value, 1, 256) && value.split('/').every(isRouteSegment)
  // Any other attribute must be one short token: spaces, slashes and letters beyond ASCII fail.
  return matches(value, /^[\w.:-]{1,128}$/)
}

function isRouteSegment(segment: string): boolean {
  return segment === '' || segment === ':id' || observationCatalogue.route_words.has(segment)
}
