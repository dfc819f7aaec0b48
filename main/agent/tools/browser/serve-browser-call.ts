/*
 * Carries one browser tool call from admission to its result. admit waits for the user message,
 * opens the access gate and confirms the registration; BrowserExecution then runs the adapter and
 * hands it callbacks for checking and approval. The permission revision read at the start ties
 * these steps together: a later change stops the call unless an approval adopts it. Errors from
 * either stage become failure results.
 */
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import type { ToolCall } from '../tool-call.ts'
import type { ApprovalOutcome, BrowserAdapter } from '../tool-ports.ts'
import { isAutoApprovedBrowserAction } from './auto-approval.ts'
import { openBrowserAccessGate } from './browser-access-gate.ts'
import { browserToolFailure, wrapBrowserToolResult } from './browser-result.ts'
import { recordBrowserPreflightFailure } from './record-preflight-failure.ts'

export async function serveBrowserCall(call: ToolCall): Promise<DynamicToolResult> {
  const { tool } = call.params
  // Only errors from admission are recorded as preflight failures, because this catch sits before
  // run. The error is thrown again so that the next catch can turn it into a result.
  const admitted = admit(call).catch(error => {
    if (call.matches) recordBrowserPreflightFailure(call, messageOf(error))
    throw error
  })
  const result = await admitted.then(execution => execution.run()).catch(error => browserToolFailure(tool, error))
  // The envelope is checked and stamped only for hosts registered for structured results; others
  // get the result as it was built.
  return call.host.registered.browserStructuredRegistered ? wrapBrowserToolResult(result, tool) : result
}

async function admit(call: ToolCall): Promise<BrowserExecution> {
  const { host, params, context } = call
  await call.waitForUserMessage()
  if (host.hasTaskBrowser && params.tool !== 'workspace_show' && params.tool !== 'research_directory') {
    throw new Error('BROWSER_TOOL_RETIRED')
  }
  const adapter = host.ports.browserAdapter
  const recheckAccess = await openBrowserAccessGate(adapter?.access, context.owner, params.tool, params.arguments)
  // The call may have gone stale while the gate was awaited.
  call.fence.check()
  if (!adapter || !isRegistered(call) || !call.matchesNamespacedTool) throw new Error('BROWSER_COMPATIBILITY')
  refuseResumeWhileAsking(call)
  return new BrowserExecution(call, adapter, recheckAccess)
}

function isRegistered({ host: { registered, hasTaskBrowser }, params: { tool } }: ToolCall): boolean {
  if (tool === 'workspace_show') return registered.workspaceShowRegistered
  // With a task browser the directory needs no registration flag of its own, so this has to come
  // before the general test below.
  if (tool === 'research_directory' && hasTaskBrowser) return true
  return registered.browserRegistered && (tool !== 'browser_resume' || registered.browserResumeRegistered)
}

function refuseResumeWhileAsking({ host, params }: ToolCall): void {
  // An open question or approval belongs to the user, so the browser cannot be taken back until it
  // is settled. check repeats this, since a question can arise during the call.
  if (params.tool === 'browser_resume' && (host.waitingHitl || host.state.approvals.length > 0)) {
    throw new Error('HUMAN_DECISION_PENDING')
  }
}

class BrowserExecution {
  /** The permission under which the call runs. Only an approval by a wider one moves it. */
  private revision: number

  constructor(
    private readonly call: ToolCall,
    private readonly adapter: BrowserAdapter,
    private readonly recheckAccess: () => Promise<void>,
  ) {
    this.revision = call.host.browserPermissionRevision
  }

  async run(): Promise<DynamicToolResult> {
    const { host, params, context, itemId } = this.call
    const { owner, threadId, turnId, callId } = context
    const result = await this.adapter.execute(params.tool, params.arguments, {
      owner,
      taskId: threadId,
      turnId,
      callId,
      callScope: host.browserCalls.scopeOf(turnId),
      supportsAutonomousResume: host.registered.browserAutonomousResumeRegistered,
      workspace: host.state.workspace?.path,
      permission: { mode: host.permission, revision: this.revision },
      check: () => this.check(),
      approve: detail => this.approve(detail),
    })
    // The adapter may have taken long, so a result is withheld if the call was cancelled or the
    // permission changed meanwhile.
    await this.check()
    if (params.tool === 'browser_capture') {
      // Failing to keep the screenshot is only reported; the model still gets the capture.
      await host.keepScreenshot(threadId, itemId, result).catch(error => host.diagnostic(error))
      await this.check()
    }
    return result
  }

  private async check(): Promise<void> {
    this.call.fence.check()
    refuseResumeWhileAsking(this.call)
    await this.recheckAccess()
    this.checkStillWanted()
    if (!(await this.call.isOwnerSignedIn())) throw new Error('OWNER_MISMATCH')
    // The access and sign-in checks both wait, and the state can change meanwhile, so the
    // synchronous checks run again at the end.
    this.call.fence.check()
    this.checkStillWanted()
  }

  private checkStillWanted(): void {
    if (this.call.host.browserPermissionRevision !== this.revision) throw new Error('BROWSER_PERMISSION_CHANGED')
    if (!this.call.isPending) throw new Error('CANCELLED')
  }

  private async approve(detail: string): Promise<ApprovalOutcome> {
    const { host, requestId } = this.call
    await this.check()
    if (!this.isAutoApproved()) {
      const outcome = await host.approvals.askAboutBrowser(`browser:${requestId}`, detail)
      // The user can answer by widening the permission. If revision 4 became 5 and the action now
      // needs no approval, the call moves to 5; otherwise check would throw
      // BROWSER_PERMISSION_CHANGED. In other cases the outcome goes back as it is, without an
      // audit record.
      if (!outcome.permissionChanged || !this.isAutoApproved()) return outcome
      this.revision = host.browserPermissionRevision
      await this.check()
    }
    this.audit()
    return { status: 'approved' }
  }

  private isAutoApproved(): boolean {
    const { host, params } = this.call
    return isAutoApprovedBrowserAction(host.permission, params.tool, params.arguments)
  }

  private audit(): void {
    const { host, params, context } = this.call
    host.browserCalls.addToAudit({
      source: 'permission_mode',
      permission: host.permission,
      permissionRevision: this.revision,
      taskId: context.threadId,
      turnId: context.turnId,
      callId: context.callId,
      tool: params.tool,
      action: fieldsOf(params.arguments).action,
      at: Date.now(),
    })
  }
}
