import type { ErrorReport } from '../../../common/error-report.ts'
import type { ExecutionEvent } from '../receipts/execution-events.ts'
import type { BrowserAuditRecord } from '../tools/browser/browser-calls.ts'

export interface AgentErrorReport extends ErrorReport {
  requestId?: string
  serviceRequestId?: string
  reasonCode?: string
}

export interface AgentTelemetry {
  name: 'turn_completed' | 'turn_failed' | 'tool_completed' | 'tool_failed'
  conversation_id: string
  turn_id: string
  tool_type?: string
  error_code?: string
}

export interface ConnectionEvents {
  /** Read `state`. Its items are replaced, never changed, so one that is the same object hasn't changed. */
  change: []
  'execution-status': [event: ExecutionEvent]
  'error-report': [report: AgentErrorReport]
  /** A failure that no user sees. */
  diagnostic: [failure: unknown]
  telemetry: [event: AgentTelemetry, deduplicationKey: string]
  /** `state.interactions` has changed. */
  interactions: [saveAtOnce?: boolean]
  'recovery-needed': [turn: { threadId: string | null; turnId: string | null }]
  'agent-change': []
  'user-message-accepted': [clientUserMessageId: string, text: string]
  'user-message-consumed': [clientUserMessageId: string]
  browserPermission: [record: BrowserAuditRecord]
}
