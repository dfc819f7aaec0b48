import type { FailureCode, FailureDetails } from '../failure.ts'
import type { ModelRequest } from '../model-request.ts'

/** So many milliseconds, or until a promise has settled. */
export type Wait = number | Promise<unknown>

export type Step =
  | { kind: 'message' | 'reasoning'; text: string }
  | { kind: 'call'; tool: string; input: object | string }
  | { kind: 'silence' | 'late-stop'; wait: Wait }
  | { kind: 'failure'; code: FailureCode; details?: FailureDetails }
  | { kind: 'truncation' }
  | { kind: 'usage'; inputTokens: number }

/** What the model does for one request. */
export type Answer = Step[]

export interface Task {
  /** The user's last message. */
  text: string
  offers(tool: string): boolean
  request: ModelRequest
  /** The made-up sites share its port. */
  servicesOrigin: string
}

/** Yields an answer with tool calls and gets their results, as often as it likes; then returns what it has found. */
export type Work<Outcome> = Generator<Answer, Outcome, string[]>

/**
 * A model has no memory, so a script runs from its start for every request and is handed the results so far.
 * It must therefore act on nothing but its task and those results: no clock, no chance.
 */
export type Script = (task: Task) => Work<Answer>

export const say = (text: string): Step => ({ kind: 'message', text })

export const think = (text: string): Step => ({ kind: 'reasoning', text })

/**
 * A tool of a namespace is written `namespace.name`. One that was declared as free-form gets the input's values bare,
 * so the same step serves both forms. A text goes as it is, even if it is broken JSON.
 */
export const call = (tool: string, input: object | string = {}): Step => ({ kind: 'call', tool, input })

/** Without a limit, until the request is cancelled. */
export const silence = (wait: Wait = new Promise(() => {})): Step => ({ kind: 'silence', wait })

/** Is silent until the request is cancelled, and then takes this long to stop. */
export const stopLate = (wait: Wait): Step => ({ kind: 'late-stop', wait })

export const fail = (code: FailureCode, details?: FailureDetails): Step => ({ kind: 'failure', code, details })

/** Ends the answer as incomplete, as when the model runs out of output tokens. */
export const truncate = (): Step => ({ kind: 'truncation' })

/** Reports this size of the request in place of the estimate, for instance to bring on a compaction. */
export const reportUsage = (inputTokens: number): Step => ({ kind: 'usage', inputTokens })
