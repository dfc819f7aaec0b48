import type { AgentReadState, SessionInteractions, UserMessageRecord } from '../../../common/conversation/index.ts'
import type { HitlPolicy } from '../../../common/questions/index.ts'
import type { AgentPolicy, ExecutionPermission } from '../../../common/settings/index.ts'
import type { GrantSequencePreview } from '../../files/index.ts'
import type { TaskBrowserLink } from '../approvals/task-browser-approvals.ts'
import type { ImageReferenceCache } from '../images/image-reference-cache.ts'
import type { LaunchHost } from '../launch/launch-config.ts'
import type { ImageFilesSettings, ModelSettings } from '../launch/model-settings.ts'
import type { HttpRequest } from '../model-proxy/http-bodies.ts'
import type { RuntimeClient } from '../runtime-client.ts'
import type { RuntimeLaunch } from '../runtime-process.ts'
import type { AgentSymbolTable } from '../sub-agents/index.ts'
import type { ToolPorts } from '../tools/index.ts'

export interface ModelSettingsPort {
  /** Without a selection, the account's default. Null when nothing is configured. */
  read(accountKey: string, selection?: string): Promise<ModelSettings | null>
  readImageReferenceSettings?(accountKey: string): ImageFilesSettings | null
}

/** The managed Python and R, held for as long as one runtime runs. */
export interface ScienceLease {
  env: Record<string, string>
  instructions: string
  release(): void
}

export interface BrowserMcpConnection extends TaskBrowserLink {
  /** The override line that gives the runtime this browser's server. */
  config: string
  valid(): boolean
  /** The screenshot that a call of its server has taken. */
  image(item: object): Promise<Uint8Array | undefined>
  close(): Promise<void>
}

export interface TaskBrowserRequest {
  owner: string
  home: string
  workspace: string
  taskId(): string | null
  valid(): boolean
}

/** What all connections of the application share. A missing port switches its feature off. */
export interface AgentHost extends LaunchHost, ToolPorts {
  binary: string
  /** Each account's runtime home is the folder in here that is named by its key. */
  homeRoot: string
  /** Returns the key of the account that is signed in, and fails when the runtime isn't verified. */
  authorize(): Promise<string>
  models: ModelSettingsPort
  createClient(launch: RuntimeLaunch): RuntimeClient
  /** For the model's traffic. It must bear any silence. */
  request: HttpRequest
  imageReferences?: ImageReferenceCache
  playwrightFactory?(request: TaskBrowserRequest): Promise<BrowserMcpConnection>
  scienceAcquire?(): Promise<ScienceLease | undefined>
  validateWorkspace?(path: string): Promise<void>
  grantSequencePreview?: GrantSequencePreview
}

export interface AgentConnectionDependencies extends AgentHost {
  projectId?: string | null
  executionPolicy?: AgentPolicy
  /** The queue owns the staged attachments, so they outlive a sent message and a close. */
  preserveAttachments?: boolean
  newSessionPermission?(): Promise<ExecutionPermission>
  /** Keeps a turn from starting in the folder by failing. */
  checkTurnFolder?(path: string): Promise<void>
  hitlPolicy?(): Promise<HitlPolicy>
  hitlPersist?(): Promise<void>
  prepareMemory?(): Promise<unknown>
  /** Which messages of its sub-agents the user has seen, by their thread ids. Changed in place. */
  agentReads?: Record<string, AgentReadState>
  agentReadPersist?(): void
  agentSymbols?: AgentSymbolTable
  /** The stored records of a sub-agent's thread, which its connection changes in place. */
  childRecords?(threadId: string): {
    interactions: SessionInteractions
    userMessages: Record<string, UserMessageRecord>
  }
}
