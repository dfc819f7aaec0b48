/*
 * Defines the three kinds of event the application may report: telemetry, activity and
 * observations. They share an id, an application version and a time, and differ in how strict they
 * are. Telemetry keeps members that aren't named here, while the other two refuse them.
 * Observations go furthest and hold their texts to narrow patterns.
 */
import * as v from 'valibot'
import { appVersion, integerIn, matching, platform, textUpTo, timestamp, uuid } from '../http/schemas.ts'

/**
 * Has neither spaces nor slashes, so a sentence or a path doesn't pass. It also serves for the
 * names of an observation's attributes.
 */
const label = matching(/^[\w.:-]{1,128}$/)
/**
 * Uppercase only: `REMOTE_DISABLED` passes, a message such as `Not found` doesn't.
 */
const errorCode = matching(/^[A-Z0-9_.:-]{1,80}$/)
const requestId = matching(/^[\w-]{8,128}$/)
/**
 * Sixteen hex digits here and thirty-two for `trace_id` are the lengths W3C Trace Context uses.
 */
const spanId = matching(/^[0-9a-f]{16}$/)
/**
 * Spread into each schema below, so a change here alters all three kinds.
 */
const everyEvent = { event_id: uuid, app_version: appVersion, occurred_at: timestamp }

/**
 * Loose, so an event with additional members is accepted and those members stay in the parsed
 * value. `name` must still be one of the list.
 */
export const telemetryEvent = v.looseObject({
  ...everyEvent,
  name: v.picklist([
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
  ]),
  session_id: uuid,
  platform,
  error_code: v.optional(errorCode),
})

/**
 * Strict, with literals for the contract, the initiator and the entry point, so an event with
 * another value there is refused as a whole. `visible_ms` ends at 86,400,000, which is 24 hours.
 */
export const activityEvent = v.strictObject({
  ...everyEvent,
  contract: v.literal('retention-v1'),
  operation_id: label,
  action: v.picklist([
    'agent_message',
    'collaboration_message',
    'file_upload',
    'file_download',
    'file_preview',
    'project_created',
    'plan_created',
    'plan_run',
    'conversation_read',
  ]),
  initiator: v.literal('user'),
  entrypoint: v.literal('desktop'),
  runtime_platform: platform,
  visible_ms: v.optional(integerIn(0, 86_400_000)),
})

/**
 * The schema below doesn't consult this list. It checks just the form of `event_name`, lowercase
 * words joined by at least one dot: `auth.result` and an unlisted `auth.other` both pass,
 * `heartbeat` doesn't. Whoever needs a known name has to compare it with this list separately.
 */
export const supportedObservations = [
  'app.start',
  'app.unclean_exit_detected',
  'auth.submit',
  'auth.result',
  'auth.profile',
  'auth.credentials',
  'network.request.result',
  'client.error',
  'desktop.metric',
  'diagnostic.report.created',
  'preview.ready',
  'preview.failed',
  'image.reference.result',
  'agent.turn.result',
  'runtime.exit',
  'runtime.rpc.result',
  'tool.call.result',
  'browser.tool.started',
  'browser.tool.result',
  'browser.recovery',
]

/** No member takes free text: an observation must not be able to carry what the user wrote. */
export const observation = v.strictObject({
  ...everyEvent,
  event_name: matching(/^[a-z_]+(\.[a-z_]+)+$/),
  schema_version: v.literal(2),
  schema_revision: v.picklist([1, 2]),
  level: v.picklist(['info', 'warn', 'error']),
  category: v.picklist(['diagnostic', 'product', 'performance']),
  result: v.picklist(['success', 'failed', 'cancelled', 'pending', 'unknown']),
  process: v.picklist(['main', 'renderer', 'runtime']),
  attributes: v.optional(v.record(label, v.union([matching(/^[\w.:/-]{1,256}$/), v.number(), v.boolean()]))),
  monotonic_ms: integerIn(0),
  sequence: integerIn(1),
  installation_id: label,
  app_session_id: uuid,
  traffic_class: v.picklist(['user', 'development']),
  platform,
  arch: label,
  build_id: textUpTo(200),
  sampling_probability: v.pipe(v.number(), v.gtValue(0), v.maxValue(1)),
  occurrence_count: integerIn(1),
  ...v.partial(
    v.object({
      account_session_id: uuid,
      report_id: uuid,
      operation_id: uuid,
      request_id: requestId,
      service_request_id: requestId,
      trace_id: matching(/^[0-9a-f]{32}$/),
      span_id: spanId,
      parent_span_id: spanId,
      error_code: errorCode,
      duration_ms: integerIn(0),
    }),
  ).entries,
})
