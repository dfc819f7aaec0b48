/*
 * Turns shown errors and reports made by hand into events on the diagnostics queue, and answers
 * with a receipt that tells how far the event has come. Both ways fix the owner, record the event,
 * remember the report in a short list in memory and then wait for a delivery. The report's id
 * serves as the event's id too, and the delivery status is looked up by it.
 */
import * as v from 'valibot'
import { type ErrorReportReceipt, longestErrorReportMessage } from '../../../common/error-report.ts'
import { DesktopError, errorCodeFromMessage } from '../../../common/errors/index.ts'
import type { DiagnosticsStatus, ObservationEvent } from '../../../common/observation.ts'
import { telemetryIdPattern } from '../../../common/updates/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { lenient } from '../../../lib/pure/lenient.ts'
import type { DiagnosticsQueue } from './diagnostics-queue.ts'

const mostRecentReports = 20

const detail = lenient(v.string())
/**
 * A malformed id or an overlong message fails the whole report. Keys that aren't listed are left
 * out of the output.
 */
const errorReport = v.object({
  id: v.pipe(v.string(), v.regex(telemetryIdPattern)),
  message: v.pipe(v.string(), v.maxLength(longestErrorReportMessage)),
  ...v.entriesFromList(['errorCode', 'module', 'stage', 'reasonCode', 'fingerprint'], detail),
  ...v.entriesFromList(['conversationId', 'turnId', 'operationId', 'requestId', 'serviceRequestId', 'traceId'], detail),
})

/** The reports that have a number which the user can quote: errors that were shown, and those made by hand. */
export class ErrorReports {
  private reports: (DiagnosticsStatus['reports'][number] & { owner: string })[] = []

  constructor(
    private readonly queue: DiagnosticsQueue,
    private readonly clock: Clock,
  ) {}

  /** The current account's, newest first. */
  recent(): DiagnosticsStatus['reports'] {
    return this.reports.flatMap(({ owner, ...report }) => (owner === this.queue.owner() ? [report] : []))
  }

  async reportError(given: unknown): Promise<ErrorReportReceipt> {
    const { success, output: report } = v.safeParse(errorReport, given)
    if (!success) throw new DesktopError('INVALID_ERROR_REPORT', 'INVALID_ERROR_REPORT')
    // Read once, so an account switch during the delivery can't move the report to another owner.
    const owner = this.queue.owner()
    // All that is taken of the message, which may quote the user's work.
    const code = errorCodeFromMessage(report.message, report.errorCode)
    this.queue.record(observationOf(report, code, owner), owner)
    this.remember(owner, report.id, code)
    // A rejection is returned as a status here, whereas a report made by hand throws.
    return { id: report.id, status: await this.queue.deliver(owner, report.id) }
  }

  async createReport(): Promise<ErrorReportReceipt> {
    const owner = this.queue.owner()
    const id = newId()
    const event = { event_name: 'diagnostic.report.created', event_id: id, report_id: id, result: 'success' }
    // The last argument marks the event as manual, so it is stored in a file apart from the
    // owner's other events.
    this.queue.record({ ...event, attributes: { source: 'manual' } }, owner, {}, true)
    this.remember(owner, id, 'USER_REPORTED')
    const status = await this.queue.deliver(owner, id)
    // Still in memory after a delivery means that it wasn't stored. This must be checked as well
    // as the status, which would just say queued for an event that a restart loses.
    if (this.queue.isPending(owner, id)) {
      throw new DesktopError('LOCAL_STORAGE_UNAVAILABLE', '诊断信息暂时无法安全保存，请稍后重试。')
    }
    if (status === 'rejected')
      throw new DesktopError('DIAGNOSTIC_REPORT_REJECTED', '服务暂不接受这份诊断信息，请稍后重试。')
    return { id, status }
  }

  private remember(owner: string, id: string, code: string): void {
    // A repeated id keeps its first time and place in the list. Under another owner it is a
    // separate report.
    if (this.reports.some(report => report.owner === owner && report.id === id)) return
    const occurredAt = new Date(this.clock.now()).toISOString()
    // The limit is shared by all owners: a 21st report pushes out the oldest, whichever account
    // that belongs to.
    this.reports = [{ owner, id, code, occurredAt }, ...this.reports].slice(0, mostRecentReports)
  }
}

/**
 * With an owner the error travels as a metric named client_error, without one as an event of its
 * own. Empty strings fall back like missing values, so an empty module becomes ui and an empty
 * reason becomes the code.
 */
function observationOf(report: v.InferOutput<typeof errorReport>, code: string, owner: string): ObservationEvent {
  return {
    event_name: owner ? 'desktop.metric' : 'client.error',
    event_id: report.id,
    report_id: report.id,
    operation_id: report.operationId,
    request_id: report.requestId,
    service_request_id: report.serviceRequestId,
    trace_id: report.traceId,
    error_code: code,
    level: 'error',
    result: 'failed',
    attributes: {
      ...(owner ? { name: 'client_error', tool_type: 'desktop_ui' } : { source: 'renderer' }),
      module: report.module || 'ui',
      stage: report.stage || 'unknown',
      reason_code: report.reasonCode || code,
      conversation_id: report.conversationId,
      turn_id: report.turnId,
      fingerprint: report.fingerprint,
    },
  }
}
