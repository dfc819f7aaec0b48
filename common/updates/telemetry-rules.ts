/**
 * Sets the limits for telemetry and the shape of an event, whose name type is derived from the
 * list of names, so the two can't drift apart. The retention comes to 604,800,000 milliseconds,
 * which is seven days.
 */
export const telemetryRetentionMs = 7 * 24 * 60 * 60 * 1000
export const telemetryQueueLimit = 1000
/** Of events, sessions and error reports. */
export const telemetryIdPattern = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

/** No other event is kept. */
export const telemetryEventNames = [
  'heartbeat',
  'session_started',
  'conversation_created',
  'message_sent',
  'turn_completed',
  'turn_failed',
  'tool_completed',
  'tool_failed',
  'client_error',
  'cloud_upload_completed',
  'cloud_download_completed',
  'cloud_transfer_failed',
] as const

export interface TelemetryEvent {
  name: (typeof telemetryEventNames)[number]
  conversation_id?: string
  turn_id?: string
  tool_type?: string
  error_code?: string
}
