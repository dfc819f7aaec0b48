import type { QuestionInteractions } from '../questions/index.ts'
import type { PlanStep } from '../runtime/index.ts'

export interface PlanUpdateRecord {
  plan: { step: string; status: PlanStep['status'] | 'unknown' }[]
  explanation?: string
  /** Not to be relied on: too long, with a blank or unknown step, or with several steps in progress. */
  invalid?: boolean
}

/** The model looked for tools that are loaded on demand. */
export interface ToolSearchRecord {
  /** `<turnId>:search:<callId>` */
  id: string
  turnId: string
  query: string
  status: 'started' | 'success' | 'empty' | 'failed' | 'unconfirmed'
  /** `source` is the tool's namespace. */
  tools: { name: string; source?: string; description?: string }[]
  /** How many were found, also beyond those in `tools`; only of a complete output. */
  count?: number
  hasOutput?: boolean
  truncated?: boolean
}

/** What the runtime's history doesn't keep. The session manager stores it and shares the object with the connection. */
export interface SessionInteractions extends QuestionInteractions {
  /** The last plan of each turn, by turn id. */
  plans: Record<string, PlanUpdateRecord>
  /** By their id. */
  searches: Record<string, ToolSearchRecord>
}

export function emptyInteractions(): SessionInteractions {
  return { plans: {}, searches: {}, answers: {} }
}
