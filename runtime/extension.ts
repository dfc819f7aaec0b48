import type {
  CheckedParams,
  NotificationMethod,
  Notifications,
  RequestMethod,
  RequestResult,
  RuntimeItem,
} from '../common/runtime/index.ts'
import type { Clock } from '../lib/pure/clock.ts'
import type { RuntimeConfig } from './config/config.ts'
import type { ThreadFacts, Tool, TurnFacts } from './tools/tool.ts'

/** A handler gets checked parameters, and throws `RpcError` to refuse. */
export type RequestHandlers = {
  [Method in RequestMethod]?: (params: CheckedParams<Method>) => RequestResult<Method> | Promise<RequestResult<Method>>
}

/** A subject that adds tools, requests or instructions to the core. All are listed in `extensions.ts`. */
export interface Extension {
  requests?: RequestHandlers
  /** Called once the handshake is answered: the place to begin slow work in the background. */
  start?(): void
  /** Awaited before a thread is started, and a failure refuses the request. A resume doesn't wait: it may be only to read. */
  prepareThread?(thread: ThreadFacts): Promise<void>
  /** Called once a turn, before its first model request. It doesn't wait for anything. */
  beginTurn?(turn: TurnFacts): void
  /** Asked before every model request. */
  tools?(turn: TurnFacts): Tool[] | Promise<Tool[]>
  /** Asked once a turn. The text follows the developer instructions and is never stored with the thread. */
  instructions?(turn: TurnFacts): string | undefined | Promise<string | undefined>
  /** The thread was unloaded or deleted: whatever still runs for it must end. */
  releaseThread?(threadId: string): Promise<void>
  /** The process is about to exit. Every turn has been interrupted before. */
  close?(): Promise<void>
}

export interface PastThread {
  id: string
  cwd: string
  updatedAtMs: number
}

export interface ModelQuestion {
  model: string
  effort?: string
  instructions: string
  text: string
}

export type Log = (event: string, details?: Record<string, unknown>) => void

/** What the core offers its extensions. */
export interface ExtensionHost {
  config: RuntimeConfig
  clock: Clock
  /** Writes to the home's log file. Nothing but the protocol may go to the standard output. */
  log: Log
  notify<Method extends NotificationMethod>(method: Method, params: Notifications[Method]): void
  /** One request outside any thread, without tools. Returns the model's text. */
  askModel(question: ModelQuestion, signal: AbortSignal): Promise<string>
  /** The home's root threads that have a turn and none running, the latest first. */
  pastThreads(): PastThread[]
  /** A thread's items, the oldest first, read from the database as they are asked for. */
  itemsOf(threadId: string): Iterable<RuntimeItem>
}
