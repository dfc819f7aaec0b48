/** One event for the diagnostics queue. It carries codes and ids, never the user's text. */
export interface ObservationEvent {
  event_name: string
  event_id?: string
  /** Whose doing it tells of, where that is not the main process. */
  process?: string
  level?: 'debug' | 'info' | 'warn' | 'error'
  category?: 'diagnostic' | 'product' | 'performance'
  result?: string
  error_code?: string
  operation_id?: string
  request_id?: string
  report_id?: string
  service_request_id?: string
  trace_id?: string
  span_id?: string
  parent_span_id?: string
  duration_ms?: number
  attributes?: Record<string, string | number | boolean | undefined>
}

export interface DiagnosticsStatus {
  enabled: true
  /** Events on disk and in memory. */
  queued: number
  /** Events that were lost to the limits. */
  dropped: number
  lastSentAt?: string
  lastError?: string
  installationId?: string
  reports: { id: string; code: string; occurredAt: string }[]
}
