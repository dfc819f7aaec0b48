import type { DynamicToolResult } from '../../../common/runtime/index.ts'
import type { ExecutionPermission } from '../../../common/settings/index.ts'
import type { BrowserAccess } from '../../core/index.ts'
import type { BrowserCallScope } from './browser/browser-call-scope.ts'

export interface ToolCallContext {
  /** The account key. */
  owner: string
  threadId: string
  turnId: string
  callId: string
  /** Throws once the call is stale. To be called after every wait. */
  check(): void
}

/** Carries out a family of tools. The result goes to the model as JSON. */
export interface ToolAdapter {
  execute(tool: string, args: unknown, context: ToolCallContext): Promise<unknown>
}

export interface CloudDriveAdapter extends ToolAdapter {
  /** Releases the cached files that the turn has leased. */
  releaseRun(turnId: string): void
}

export interface SandboxCallContext extends Omit<ToolCallContext, 'turnId'> {
  localProjectId: string
  workspace: string | undefined
  approve(detail: string): Promise<boolean>
}

export interface SandboxAdapter {
  settings(projectId: string): Promise<{ enabled: boolean }>
  execute(tool: string, args: unknown, context: SandboxCallContext): Promise<unknown>
}

export interface ApprovalOutcome {
  status: 'approved' | 'declined' | 'timed_out' | 'cancelled'
  permissionChanged?: boolean
}

export interface BrowserCallContext extends Omit<ToolCallContext, 'threadId' | 'check'> {
  /** The thread. */
  taskId: string
  /** The sub-agent that calls. `taskId` is then its root's thread. */
  agentThreadId?: string
  callScope: BrowserCallScope
  supportsAutonomousResume: boolean
  workspace: string | undefined
  permission: { mode: ExecutionPermission; revision: number }
  /** Also fails when the permission or the browser setting has changed. */
  check(): Promise<void>
  approve(detail: string): Promise<ApprovalOutcome>
}

export type ReadBrowserAccess = (owner: string) => Promise<BrowserAccess>

export interface BrowserAdapter {
  access?: ReadBrowserAccess
  execute(tool: string, args: unknown, context: BrowserCallContext): Promise<DynamicToolResult>
  endTurn?(taskId: string, threadId: string, turnId: string, status: string): Promise<void>
  prepareHumanAction?(threadId: string, check: () => Promise<void>): Promise<void>
  cancelAgent?(rootThreadId: string, threadId?: string, turnId?: string): Promise<void>
}

/** Both fail with a `SUMMARY_…` code as the message. */
export interface SummaryReader {
  query(turnId: string, args: unknown): Promise<unknown>
  /** Returns the children that the root has read at their current content. */
  registrationReview(turnId: string, required: boolean): Promise<unknown>
}

/** A missing port switches its tools off. */
export interface ToolPorts {
  webSearchAdapter?: ToolAdapter
  cloudDriveAdapter?: CloudDriveAdapter
  localPlanAdapter?: ToolAdapter
  sandboxAdapter?: SandboxAdapter
  browserAdapter?: BrowserAdapter
}
