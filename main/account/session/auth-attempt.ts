import type { AuthDiagnosticEvent, AuthStage } from '../../../common/account/index.ts'
import type { DesktopError } from '../../../common/errors/index.ts'
import { createTraceContext } from '../../core/index.ts'
import { withDiagnostics } from './auth-errors.ts'

export type StageRecord = Omit<AuthDiagnosticEvent, 'version' | 'environment' | 'network'>

const eventNames: Record<AuthStage, string> = {
  auth_submit: 'auth.submit',
  auth_response_read: 'auth.result',
  profile_fetch: 'auth.profile',
  credential_store: 'auth.credentials',
}

/** Follows one account request through its stages, and reports each to the user's diagnostics and to ours. */
export class AuthAttempt {
  readonly trace = createTraceContext()
  httpStatus: number | undefined
  private stageStartedAt = performance.now()

  constructor(
    private readonly route: StageRecord['route'],
    private stage: AuthStage,
    private readonly keep: (record: StageRecord) => void,
  ) {}

  advanceTo(stage: AuthStage): void {
    this.succeed()
    this.stage = stage
    this.stageStartedAt = performance.now()
  }

  succeed(): void {
    this.record('OK')
  }

  /** Returns the error for the caller. */
  fail(failure: DesktopError, accountChanged = false): DesktopError {
    this.record(failure.code, accountChanged)
    return withDiagnostics(failure, this.trace.context)
  }

  private record(category: string, accountChanged = false): void {
    const { route, stage, httpStatus } = this
    const requestId = this.trace.context.request_id
    const elapsedMs = performance.now() - this.stageStartedAt
    const isOk = category === 'OK'
    const isCancelled = category === 'CANCELLED'
    this.keep({ requestId, stage, route, durationMs: Math.round(elapsedMs), category, httpStatus })
    this.trace.record({
      event_name: isOk ? eventNames[stage] : 'auth.result',
      level: isOk || accountChanged ? 'info' : 'error',
      duration_ms: elapsedMs,
      ...(isOk
        ? { result: 'success' }
        : { result: isCancelled ? 'cancelled' : 'failed', error_code: category, report_id: requestId }),
      attributes: {
        route,
        stage,
        module: 'account',
        reason_code: category,
        ...(isCancelled && { cancel_reason: accountChanged ? 'account_changed' : 'unknown' }),
        http_status: httpStatus,
      },
    })
  }
}
