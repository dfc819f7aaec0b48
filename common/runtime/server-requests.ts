import type { DynamicToolResult } from './dynamic-tools.ts'
import type { OfTurn } from './notifications.ts'

export type ApprovalDecision = 'accept' | 'decline' | 'cancel'

type Approval = OfTurn & { itemId: string; reason: string | null; availableDecisions: ApprovalDecision[] }

export interface UserInputQuestion {
  id: string
  question: string
  options?: { label: string; description: string }[]
  isSecret?: boolean
}

/** What the runtime asks of its client. None has a time limit: a question may wait for days. */
export interface ServerRequests {
  'item/tool/call': {
    /** `callId` is the id of the call's item. */
    params: OfTurn & { callId: string; tool: string; namespace?: string; arguments: unknown }
    result: DynamicToolResult
  }
  'item/commandExecution/requestApproval': {
    params: Approval & { command: string; cwd: string }
    result: { decision: ApprovalDecision }
  }
  'item/fileChange/requestApproval': { params: Approval; result: { decision: ApprovalDecision } }
  'item/tool/requestUserInput': {
    params: OfTurn & { itemId: string; questions: UserInputQuestion[] }
    result: { answers: Record<string, { answers: string[] }> }
  }
  'mcpServer/elicitation/request': {
    params: OfTurn & {
      serverName: string
      message: string
      _meta: { divur_approval_kind: 'mcp_tool_call'; tool_name: string; tool_params: unknown; tool_call_id: string }
    }
    result: { action: 'accept' | 'cancel'; content: null; _meta: null }
  }
  /** Part of the protocol, though never sent by a runtime that hands pictures to the model inline. */
  'imageReference/coordinate': {
    params: {
      threadId: string
      request: { operation: 'acquire' | 'commit' | 'invalidate' | 'release'; turnId: string; image: { bytes: number } }
    }
    result: { result: Record<string, unknown> }
  }
}

export type ServerRequestMethod = keyof ServerRequests

export type ServerRequest<Method extends ServerRequestMethod = ServerRequestMethod> = {
  [Each in Method]: { id: number | string; method: Each; params: ServerRequests[Each]['params'] }
}[Method]
