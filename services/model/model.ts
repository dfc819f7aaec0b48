import type { ModelEntry } from './model-entry.ts'
import type { ModelRequest } from './model-request.ts'

/** One event of a stream in the Responses form. */
export interface ModelEvent {
  type: string
  [member: string]: unknown
}

/** What stands behind the gateway. */
export interface Model {
  /** A task that is sure to work, for a model that can't do just any. */
  readonly suggestion?: string
  /** For the console and the developers' page. */
  readonly description: string
  readonly entries: ModelEntry[]
  readonly capabilities: Record<string, unknown>
  /** Whether its tokens count against the membership's quota. */
  readonly isMetered: boolean
  /** Is told where the services listen, once they do. */
  servedAt?(origin: string): void
  /** Ends with `response.completed` or `response.incomplete`, or throws a `ModelFailure`. */
  answer(request: ModelRequest, signal: AbortSignal): AsyncIterable<ModelEvent>
}
