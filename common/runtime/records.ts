/*
 * Declares the shapes that the runtime's answers and notifications are built from: threads hold
 * turns, turns hold items, and projects, receipts, memory and skills stand beside them. Everything
 * here is a type, so nothing is checked at run time. Lists travel as a `Page`, whose cursor goes
 * back in the next request's `cursor`.
 */
import type { TurnError } from './errors.ts'
import type { RuntimeItem } from './items.ts'

// Times in these records are Unix seconds.

export interface Page<Entry> {
  /**
   * The end is told by a null `nextCursor`, not by a short or empty list.
   */
  data: Entry[]
  /** Null at the end. */
  nextCursor: string | null
}

export type ActiveFlag = 'waitingOnApproval' | 'waitingOnUserInput'

export interface ThreadStatus {
  type: 'active' | 'idle'
  /**
   * A list, so both reasons for waiting can be present together.
   */
  activeFlags: ActiveFlag[]
}

export interface SubAgentSource {
  subAgent: { thread_spawn: { parent_thread_id: string; depth: number; agent_path: string } }
}

export interface RuntimeThread {
  id: string
  projectId: string | null
  cwd: string
  /** The rollout file. */
  path: string
  name: string
  preview: string
  createdAt: number
  updatedAt: number
  archived: boolean
  status: ThreadStatus
  /**
   * Nullable, because a thread can be without a running turn.
   */
  activeTurnId: string | null
  parentThreadId: string | null
  forkedFromId: string | null
  /** The root thread of the agent tree: a root names itself. */
  sessionId: string
  ephemeral: boolean
  historyMode: 'paginated' | 'legacy'
  /**
   * Either a plain string or an object, so test for the string before reading `subAgent`.
   */
  source: 'appServer' | SubAgentSource
  model: string | null
  reasoningEffort: string | null
  /** Only when asked for. */
  turns?: RuntimeTurn[]
}

export type TurnStatus = 'inProgress' | 'completed' | 'failed' | 'interrupted'

export interface RuntimeTurn {
  id: string
  status: TurnStatus
  startedAt: number
  completedAt: number | null
  /**
   * In milliseconds, while the two times above are in seconds: a turn from 100 to 103 lasts about
   * 3000 here.
   */
  durationMs: number | null
  /** For a sub-agent's turn, the turn of the root thread that caused it. */
  rootTurnId: string | null
  /** Empty unless they were asked for. */
  items: RuntimeItem[]
  error: TurnError | null
}

export interface ItemEntry {
  turnId: string
  item: RuntimeItem
}

export interface ProjectRecord {
  id: string
  name: string
  /** The first root is the project folder. */
  roots: { path: string }[]
  metadata: Record<string, string>
  updatedAt: number
  position: number
}

export interface PlanStep {
  step: string
  status: 'pending' | 'in_progress' | 'completed'
}

export interface TokenUsage {
  last: { totalTokens: number }
  modelContextWindow: number
}

export interface ForkReceipt {
  operationId: string
  /**
   * `notFound` is a normal answer to a read, not an error, and both thread ids are nullable to
   * leave room for it.
   */
  status: 'notFound' | 'prepared' | 'completed' | 'failed'
  threadId: string | null
  sourceThreadId: string | null
}

/**
 * The same three words stand in the picklist of `agent/control` in `params.ts`. Nothing links the
 * two lists, so change them together.
 */
export type ControlOperation = 'message' | 'followup' | 'interrupt'

export interface ControlReceipt {
  clientActionId: string
  targetThreadId: string
  status: 'accepted' | 'queued' | 'submitted' | 'stopping' | 'stopped' | 'failed' | 'cancelled'
}

export interface TurnReceipt {
  state: 'accepted' | 'rejected' | 'pending' | 'unknown'
  /**
   * Optional whatever the state, so the type doesn't promise an id even for `accepted`.
   */
  turnId?: string
}

export interface TurnRecovery {
  state: 'ready' | 'running' | 'completed' | 'stopped' | 'blocked' | 'superseded' | 'unavailable'
  reason?: string
}

/**
 * Repeats the picklist of `memory/control` in `params.ts`, and has to be kept equal to it by hand.
 */
export type MemoryOperation = 'enable' | 'disable' | 'reset'

export interface MemoryAccess {
  protocolVersion: 1
  epoch: number
  enabled: boolean
  readable: boolean
  pendingActionId: string | null
  pendingOperation?: MemoryOperation
}

export interface SkillRecord {
  name: string
  description: string
  shortDescription?: string
  interface?: { displayName?: string }
  enabled: boolean
  scope: 'user' | 'repo' | 'system' | 'admin'
  /** The absolute path of its `SKILL.md`. */
  path: string
  pluginId?: string | null
  dependencies?: unknown
}

/**
 * Skills and errors stand side by side, so one listing can report failures and still carry the
 * skills that were found.
 */
export interface SkillListing {
  cwd: string
  skills: SkillRecord[]
  errors: { path: string; message: string }[]
}
