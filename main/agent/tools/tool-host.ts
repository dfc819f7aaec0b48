import type { DynamicToolResult } from '../../../common/runtime/index.ts'
import type { Approvals } from '../approvals/index.ts'
import type { HitlBroker } from '../questions/index.ts'
import type { RequestHost } from '../request-host.ts'
import type { BrowserCalls } from './browser/browser-calls.ts'
import type { SummaryReader, ToolPorts } from './tool-ports.ts'

/** The tools that the current thread was started with. */
export interface RegisteredTools {
  sandboxRegistered: boolean
  browserRegistered: boolean
  workspaceShowRegistered: boolean
  browserResumeRegistered: boolean
  browserStructuredRegistered: boolean
  browserAutonomousResumeRegistered: boolean
  cloudDriveRegistered: boolean
  webSearchRegistered: boolean
  localPlanRegistered: boolean
  subagentSummaryRegistered: boolean
}

export interface ToolHost extends RequestHost {
  readonly ports: ToolPorts
  readonly registered: RegisteredTools
  readonly hitl: HitlBroker
  readonly approvals: Approvals
  readonly browserCalls: BrowserCalls
  readonly subagentSummary: SummaryReader | undefined
  readonly projectId: string | null | undefined
  /** The model's traffic passes the maker's gateway. */
  readonly serverRouted: boolean
  readonly webSearchAvailable: boolean
  /** Pages are driven through the task browser's own server, which retires the older browser tools. */
  readonly hasTaskBrowser: boolean
  /** A question of the current turn is open. */
  readonly waitingHitl: boolean
  /** The last sending of a user's message. */
  readonly userMessageDispatch: Promise<unknown>
  /** Stores the screenshot in a result, if it has one, as the picture of the item. */
  keepScreenshot(threadId: string, itemId: string, result: DynamicToolResult): Promise<void>
  /** Stops the turn over a failure of this side, which the user is shown. */
  failTurn(code: string, message: string): void
}
