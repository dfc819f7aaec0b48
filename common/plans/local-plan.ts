import type {
  associationKinds,
  associationRoles,
  planPredicates,
  planRepeats,
  planResultStatuses,
  planScheduleModes,
  planTriggers,
  planTypes,
} from './plan-values.ts'

export type PlanResultStatus = (typeof planResultStatuses)[number]
export type LocalRunStatus = 'running' | 'success' | 'failed' | 'skipped' | 'waiting_result'

export interface PlanAssociation {
  id: string
  kind: (typeof associationKinds)[number]
  role: (typeof associationRoles)[number]
  label: string
  ref: string
  path?: string
  projectId?: string
  sessionId?: string
  cloudNodeId?: string
  cloudScope?: 'owned' | 'shared'
  versionId?: string
  contentDigest?: string
}

export interface PlanResult {
  id: string
  /** The execution, or the session when the scheduler recorded the result without one. */
  runId: string
  status: PlanResultStatus
  summary: string
  detail?: string
  startedAt?: string
  finishedAt?: string
  artifacts?: PlanAssociation[]
  metrics?: Record<string, string | number | boolean>
  sessionId?: string
  reportedBy: 'agent' | 'user' | 'system'
  reportedAt: string
}

/** Dates and times of day are in this computer's zone; instants are ISO 8601 in UTC. */
export interface LocalPlan {
  id: string
  type: (typeof planTypes)[number]
  title: string
  date: string | null
  time: string | null
  /** Minutes. It is also the length of a window, whose `endDate` and `endTime` are only shown. */
  duration: number
  scheduleMode: (typeof planScheduleModes)[number]
  endDate?: string
  endTime?: string
  intervalMinutes?: number
  repeat: (typeof planRepeats)[number]
  trigger: (typeof planTriggers)[number]
  /** Part of the name or id of the sessions whose turns trigger the plan. */
  source?: string
  predicate?: (typeof planPredicates)[number]
  /** Relative to the folder of the triggering session. */
  artifact?: string
  note: string
  status: 'active' | 'paused' | 'done'
  /** The older form of `sessionTarget`. */
  target?: 'continue' | 'new'
  sessionTarget: 'existing' | 'new'
  sessionId?: string
  projectId?: string
  lastRunAt?: string
  lastRunStatus?: LocalRunStatus
  lastRunSessionId?: string
  activeExecutionId?: string
  lastOccurrenceKey?: string
  runCount?: number
  eventMatchedAt?: string
  associations: PlanAssociation[]
  resultRequired: boolean
  latestResult?: PlanResult
  executionHistory: PlanResult[]
  logs: string[]
}

export interface ProposalDecision {
  proposalId: string
  planId: string
  /** The key of the account that decided. */
  owner: string
  state: 'confirmed' | 'cancelled'
  decidedAt: string
}

export interface LocalPlanWorkspace {
  schemaVersion: 1
  storageRevision: number
  plans: LocalPlan[]
  /** Set for good once the plans move to the cloud. */
  cloudAuthority?: 'cloud-pending'
  proposalDecisions?: Record<string, ProposalDecision>
}

export const planHistoryLimit = 100
export const planLogLimit = 50
