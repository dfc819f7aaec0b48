import { randomBytes } from 'node:crypto'
import type { ObservationEvent } from '../../common/observation.ts'
import { newId } from '../../lib/pure/clock.ts'
import { uuidOf } from '../../lib/sha256.ts'

export type ObservationSink = (event: ObservationEvent, owner?: string) => void

export interface TraceContext {
  readonly context: { operation_id: string; request_id: string; trace_id: string; span_id: string }
  readonly owner: string
  readonly headers: Record<'X-Request-ID' | 'X-VRD-Operation-ID' | 'traceparent', string>
  record(event: ObservationEvent): void
}

// Like the console, observations are reachable from everywhere: nothing may depend on whether anyone listens.
let sink: ObservationSink | undefined
let readOwner = () => ''

export function setObservationSink(newSink: ObservationSink | undefined, newReadOwner = readOwner): void {
  sink = newSink
  readOwner = newReadOwner
}

export function recordObservation(event: ObservationEvent, owner?: string): void {
  try {
    sink?.(event, owner)
  } catch {
    // Diagnostics must never fail the work that they describe.
  }
}

export function createTraceContext(requestId = newId()): TraceContext {
  const owner = readOwner()
  const context = {
    operation_id: newId(),
    request_id: requestId,
    trace_id: randomBytes(16).toString('hex'),
    span_id: randomBytes(8).toString('hex'),
  }
  return {
    context,
    owner,
    headers: {
      'X-Request-ID': requestId,
      'X-VRD-Operation-ID': context.operation_id,
      traceparent: `00-${context.trace_id}-${context.span_id}-01`,
    },
    record: event => recordObservation({ ...event, ...context }, owner),
  }
}

/** The same fact gets the same id, however often it is reported. It has the fixed digits of an id that is drawn. */
export function deterministicEventId(owner: string, eventName: string, key: string): string {
  const id = uuidOf([owner, eventName, key].join('\n'))
  return `${id.slice(0, 14)}4${id.slice(15, 19)}8${id.slice(20)}`
}
