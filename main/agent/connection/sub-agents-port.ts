import type { ConversationState } from '../../../common/conversation/index.ts'
import type { RuntimeNotification, ServerRequest } from '../../../common/runtime/index.ts'
import type { ExecutionPermission } from '../../../common/settings/index.ts'
import type { SummaryReader } from '../tools/index.ts'

/** What a root connection asks of the sub-agents of its thread. */
export interface SubAgentsPort {
  readonly summaries: SummaryReader | undefined
  /** Follows the current thread, unless it is followed already. */
  setUp(): Promise<void>
  dispose(): void
  /** Hears every notification of the runtime, also the root's own. */
  notification(message: RuntimeNotification): void
  /** Hands a request on to the child whose thread it names, or fails. */
  request(request: ServerRequest): Promise<void>
  /** The connection that serves a child's thread. Fails for a thread that is none. */
  requestNode(threadId: string): Promise<{ state: ConversationState }>
  setPermission(permission: ExecutionPermission): void
  /** Asks the runtime to interrupt the root's turn together with all its children. */
  interrupt(turnId: string | null): Promise<unknown>
  /** Ends what the children still run. */
  cleanChildren(): Promise<void>
  /** By the runtime's newest word. */
  isTreeBusy(): Promise<boolean>
  hasBusyChild(): Promise<boolean>
}
