import type { FinalStatus } from '../../common/conversation/index.ts'
import type { AppSettingsResult } from '../../common/settings/index.ts'
import type { BulkSealer } from '../../lib/files/sealed-store.ts'
import type { Clock } from '../../lib/pure/clock.ts'
import type { AgentConnection, AgentErrorReport, AgentHost, AgentTelemetry } from '../agent/index.ts'

export interface SessionManagerDependencies {
  /** Handed on to every connection, as it is when that is opened. */
  agentHost: AgentHost
  sealer: BulkSealer
  /** Returns the signed-in account's key, and asks no service. */
  localAuthorize(): string
  accountRevision(): number
  appSettings: { read(): Promise<AppSettingsResult> }
  /** Projects and sessions can be listed before there is a model. */
  modelFreeCatalog: boolean
  clock: Clock
  newId(): string
}

export interface CompletedTurn {
  sessionId: string
  status: FinalStatus
  name: string
  projectId: string | null
  cwd: string | undefined
  /** The paths of all that the session has delivered or changed. */
  artifacts: string[]
  /** ISO 8601. */
  finishedAt: string
}

type SessionTelemetry = { name: 'conversation_created' | 'message_sent'; conversation_id: string }

export interface SessionEvents {
  /** Something that the window shows. */
  change: []
  /** The state of a session that is open and loaded. */
  'connection-change': [connection: AgentConnection]
  /** A failure that no user sees. */
  diagnostic: [failure: unknown]
  telemetry: [event: AgentTelemetry | SessionTelemetry, deduplicationKey?: string]
  'error-report': [report: AgentErrorReport]
  'local-turn-completed': [turn: CompletedTurn]
  'browser-task-deleted': [sessionId: string]
  'browser-task-renamed': [oldId: string, newId: string]
  'browser-user-message': [sessionId: string, clientUserMessageId: string, text: string]
  'browser-user-message-starting': [sessionId: string, clientUserMessageId: string]
}
