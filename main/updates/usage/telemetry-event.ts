/*
 * Reduces an unknown value to a telemetry event that holds nothing but a known name and
 * well-formed fields. The rules decide field by field what is copied, and the table of required
 * fields then decides whether the remainder still says enough to be kept.
 */
import { type TelemetryEvent, telemetryEventNames } from '../../../common/updates/index.ts'
import { fieldsOf, matches, oneOf } from '../../../lib/pure/records.ts'

type Field = Exclude<keyof TelemetryEvent, 'name'>

const fieldRules: [Field, RegExp][] = [
  ['conversation_id', /^[\w:-]{1,128}$/],
  ['turn_id', /^[\w:-]{1,128}$/],
  ['tool_type', /^[\w.:-]{1,80}$/],
  ['error_code', /^[A-Z0-9_.:-]{1,80}$/],
]

const requiredFields: Partial<Record<TelemetryEvent['name'], Field[]>> = {
  conversation_created: ['conversation_id'],
  message_sent: ['conversation_id'],
  turn_completed: ['conversation_id'],
  turn_failed: ['conversation_id', 'error_code'],
  tool_completed: ['tool_type'],
  tool_failed: ['tool_type', 'error_code'],
  client_error: ['error_code'],
  cloud_transfer_failed: ['error_code'],
}

/** Nothing for an event that is unknown, or lacks what gives it meaning. */
export function filterTelemetryEvent(given: unknown): TelemetryEvent | undefined {
  const fields = fieldsOf(given)
  const name = oneOf(fields.name, telemetryEventNames)
  if (!name) return undefined
  const event: TelemetryEvent = { name }
  for (const [field, pattern] of fieldRules) {
    // A malformed value costs the field, not yet the event: `message_sent` with a blank in its
    // `conversation_id` fails below, while `heartbeat` requires nothing.
    const value = fields[field]
    if (matches(value, pattern)) event[field] = value
  }
  return (requiredFields[name] ?? []).every(field => event[field]) ? event : undefined
}
