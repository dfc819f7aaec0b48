import type {
  ActiveFlag,
  ApprovalPolicy,
  ItemFields,
  ItemStatus,
  ItemType,
  SandboxPolicy,
  ServerRequestMethod,
  ServerRequests,
} from '../../common/runtime/index.ts'
import type { Environment } from '../config/config.ts'
import type { ModelInfo } from '../config/model-catalog.ts'
import type { ResolvedRoots } from '../sandbox/roots.ts'

export interface ThreadFacts {
  id: string
  /** The working folder, as the client sent it. */
  cwd: string
  roots: ResolvedRoots
  /** False for a sub-agent. */
  isRoot: boolean
}

export interface Permissions {
  approvalPolicy: ApprovalPolicy
  sandboxPolicy: SandboxPolicy
}

/** What holds for the whole of a turn, also after it was recovered. */
export interface TurnFacts {
  thread: ThreadFacts
  turnId: string
  permissions: Permissions
  model: ModelInfo
  /** Aborted when the turn is interrupted or fails. A turn that ends well leaves it alone. */
  signal: AbortSignal
}

export type EndStatus = Exclude<ItemStatus, 'inProgress'>

/** An item that the client has been told of. One that is still open when its call ends is closed for it. */
export interface OpenItem<Type extends ItemType> {
  readonly id: string
  /** Changes what the item holds should it be closed for the tool. */
  update(fields: Partial<ItemFields[Type]>): void
  /** Streams a command's output. The item keeps the tail, and the client gets it gathered and bounded. */
  appendOutput(text: string): void
  /** Stores the item, then tells the client. */
  complete(status: EndStatus, fields?: Partial<ItemFields[Type]>): void
}

type AskParams<Method extends ServerRequestMethod> = Omit<ServerRequests[Method]['params'], 'threadId' | 'turnId'>

export interface ToolContext extends TurnFacts {
  /** For commands: without the runtime's own secrets. */
  environment: Environment
  /** Announces the call to the client. It must come before any request that speaks of the item. */
  startItem<Type extends ItemType>(type: Type, fields: ItemFields[Type]): OpenItem<Type>
  /**
   * Waits for the client's answer, which is unchecked. Rejects with `ClientRefusal` when that is an error, and with
   * the signal's reason when the turn ends first. Meanwhile the thread's status shows `waitingOn`.
   */
  ask<Method extends ServerRequestMethod>(
    method: Method,
    params: AskParams<Method>,
    waitingOn?: ActiveFlag,
  ): Promise<unknown>
  /** Ends the turn as interrupted, as when the user cancels an approval. */
  interruptTurn(): void
}

export interface ToolOutput {
  /** Cut in the middle to the model's limit, unless `whole` is set. */
  text: string
  whole?: boolean
  /** Lies sealed in the history. */
  secret?: boolean
  /** Data URLs. They are scaled for the model, or left out when it takes no pictures. */
  images?: string[]
}

export interface ToolNamespace {
  name: string
  description: string
}

export interface Tool {
  name: string
  namespace?: ToolNamespace
  description: string
  /** The JSON schema of the arguments, or 'text' for a tool that takes free text. */
  parameters: Record<string, unknown> | 'text'
  /** Offered to the model only after it has looked for it. */
  deferred?: boolean
  /**
   * `input` is the free text or the parsed, unchecked arguments. Calls run one after the other. The message of
   * whatever this throws goes to the model as the result. After an abort it has a second to tidy up and return.
   */
  run(input: unknown, context: ToolContext): Promise<ToolOutput>
}
