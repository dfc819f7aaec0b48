import type { ConversationState } from '../../common/conversation/index.ts'
import { Fence } from '../../common/fence.ts'
import type { ExecutionPermission } from '../../common/settings/index.ts'

export type ServerRequestId = number | string

export interface RuntimeLink {
  request(method: string, params: object): Promise<unknown>
  /** Throws when the request was already answered or withdrawn. */
  respond(id: ServerRequestId, result?: unknown, error?: { code: number; message: string }): void
}

/** What tools, approvals and reconciliation see of their connection. Every member may change during a wait. */
export interface RequestHost {
  readonly state: ConversationState
  readonly owner: string
  readonly epoch: number
  readonly client: RuntimeLink | null | undefined
  /** The root's thread; only on the connection of a sub-agent. */
  readonly parentThreadId: string | undefined
  /** The parameters of the runtime's requests that wait for an answer. */
  readonly pending: Map<ServerRequestId, unknown>
  readonly permission: ExecutionPermission
  readonly browserPermissionRevision: number
  /** Returns the key of the account that is signed in now. */
  authorize(): Promise<string>
  changed(): void
  /** Reports a failure that no user sees. */
  diagnostic(failure: unknown): void
}

/** Holds while the connection serves the same thread of the same account through the same runtime. */
export function threadFence(host: RequestHost): Fence {
  return new Fence(() => [host.epoch, host.client, host.owner, host.state.threadId], 'CANCELLED', '调用已失效。')
}

export function turnFence(host: RequestHost): Fence {
  const readMarks = () => [host.epoch, host.client, host.owner, host.state.threadId, host.state.turnId]
  return new Fence(readMarks, 'CANCELLED', '调用已失效。')
}

export function isOfCurrentTurn({ state }: RequestHost, params: { threadId?: unknown; turnId?: unknown }): boolean {
  return Boolean(state.threadId && state.turnId) && params.threadId === state.threadId && params.turnId === state.turnId
}

export function respondIfWanted(client: RequestHost['client'], ...answer: Parameters<RuntimeLink['respond']>): void {
  try {
    client?.respond(...answer)
  } catch {
    // The runtime has withdrawn the request or is gone: nobody waits for this answer.
  }
}
