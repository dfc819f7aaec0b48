import type { DesktopError, ErrorCode } from '../../../common/errors/index.ts'
import type { ObservationEvent } from '../../../common/observation.ts'
import { textOf } from '../../../lib/pure/records.ts'
import { errorFingerprint } from '../error-fingerprint.ts'
import { logEvent } from '../log.ts'
import { recordObservation } from '../observations.ts'

/** Every pointer that passes over a file asks for a drag, so these are no news. */
const routineCodes: ErrorCode[] = ['DRAG_DEFERRED', 'DRAG_BUSY']

/** A failure of reporting must not be reported, or one would feed the next. */
const reportingChannels = /diagnostic|report-error|telemetry/

const channelModules: [RegExp, string][] = [
  [/login|register|account/, 'account'],
  [/file|preview/, 'preview'],
  [/browser/, 'browser'],
  [/collaboration/, 'collaboration'],
]

/** Records a failed request once: as a line on the console and as an observation. */
export function reportFailure(channel: string, error: DesktopError, thrown: unknown): void {
  if (routineCodes.includes(error.code)) return
  if (!reportingChannels.test(channel)) recordObservation(toObservation(channel, error, thrown))
  logEvent('desktop-operation-failed', { time: new Date().toISOString(), channel, code: error.code })
}

function toObservation(channel: string, { code, details }: DesktopError, thrown: unknown): ObservationEvent {
  // Details may be a service's own error object, whatever their type promises.
  const diagnostic = details?.diagnostic
  return {
    event_name: 'client.error',
    level: 'error',
    result: code === 'CANCELLED' ? 'cancelled' : 'failed',
    error_code: code,
    operation_id: textOf(diagnostic?.operation_id),
    request_id: textOf(diagnostic?.request_id),
    trace_id: textOf(diagnostic?.trace_id),
    span_id: textOf(diagnostic?.span_id),
    attributes: {
      source: 'main',
      module: textOf(diagnostic?.module) ?? channelModules.find(([pattern]) => pattern.test(channel))?.[1] ?? 'ui',
      stage: textOf(diagnostic?.stage) ?? 'execute',
      reason_code: code,
      fingerprint: errorFingerprint(thrown),
    },
  }
}
