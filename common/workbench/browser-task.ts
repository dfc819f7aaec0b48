import type { HitlQuestionSet, HitlStatus } from '../questions/index.ts'

/** What the sessions read of the record that says who holds a task's browser. */
export interface BrowserLease {
  phase: 'idle' | 'agent' | 'pausing' | 'human' | 'resuming'
  tabId: string | null
  turnId?: string
  /** The agent that acts on the browser, when it isn't the task itself. */
  executionTaskId?: string
  /** One stretch of the agent's work. */
  cycleId: string
  /** One hand-over. */
  operationId: string
  error?: string
}

/** What keeps the agent from going on after a human step. */
export interface BrowserBlockers {
  pending: {
    key: string
    revision: number
    purpose: HitlQuestionSet['purpose']
    status: HitlStatus
    executionTaskId: string
  }[]
  code?: string
}

export interface BrowserTaskStatusEntry {
  taskId: string
  taskTitle: string
  projectId: string | null
  projectName: string
  executionTaskId: string
  executionName: string
  tabId: string
  /** The tab's. */
  title: string
  ownerEpoch: string
  epoch: number
  operationId: string
  /** Null unless it concerns this tab. */
  lease: BrowserLease | null
  blockers: BrowserBlockers
}

export function isWaitingForHuman(lease: Pick<BrowserLease, 'phase'> | null | undefined): boolean {
  return lease?.phase === 'human' || lease?.phase === 'pausing' || lease?.phase === 'resuming'
}
