import type { Fence } from '../../../common/fence.ts'
import type { DynamicToolResult, ServerRequest } from '../../../common/runtime/index.ts'
import { isOfCurrentTurn, type RuntimeLink, respondIfWanted, type ServerRequestId, turnFence } from '../request-host.ts'
import { toolNamespace } from './tool-definition.ts'
import type { ToolHost } from './tool-host.ts'
import type { ToolCallContext } from './tool-ports.ts'

export type ToolRequest = ServerRequest<'item/tool/call'>

/** One call of a desktop tool, with the account, thread and turn under which it arrived. */
export class ToolCall {
  readonly requestId: ServerRequestId
  readonly params: ToolRequest['params']
  readonly context: ToolCallContext
  readonly fence: Fence
  /** It names the thread and the turn that were running. */
  readonly matches: boolean
  private readonly client: RuntimeLink | null | undefined

  constructor(
    readonly host: ToolHost,
    { id, params }: ToolRequest,
  ) {
    const { owner, state } = host
    const { callId } = params
    this.requestId = id
    this.params = params
    this.client = host.client
    this.fence = turnFence(host)
    this.matches = owner !== '' && isOfCurrentTurn(host, params) && typeof callId === 'string' && callId !== ''
    this.context = {
      owner,
      threadId: state.threadId ?? '',
      turnId: state.turnId ?? '',
      callId,
      check: () => this.fence.check(),
    }
  }

  /** Also the key of the call's question. */
  get itemId(): string {
    return `${this.context.turnId}:${this.context.callId}`
  }

  get matchesPlainTool(): boolean {
    return this.matches && this.params.namespace == null
  }

  get matchesNamespacedTool(): boolean {
    return this.matches && (this.params.namespace ?? toolNamespace) === toolNamespace
  }

  /** False once the runtime has withdrawn the request, or the turn was stopped. */
  get isPending(): boolean {
    return this.host.pending.get(this.requestId) === this.params
  }

  async isOwnerSignedIn(): Promise<boolean> {
    return (await this.host.authorize()) === this.context.owner
  }

  /** A call must not run ahead of the message that allows it. */
  async waitForUserMessage(): Promise<void> {
    // Whoever sent the message hears of its failure.
    await this.host.userMessageDispatch.catch(() => {})
    this.fence.check()
  }

  /** Throws when the answer may not have left. */
  reply(result: DynamicToolResult): void {
    this.fence.check()
    this.client?.respond(this.requestId, result)
  }

  finish(result?: DynamicToolResult): void {
    if (this.isPending) this.host.pending.delete(this.requestId)
    if (result) respondIfWanted(this.client, this.requestId, result)
  }
}
