import type { FinalStatus } from '../conversation/index.ts'
import type { TopicFiles } from '../workbench/index.ts'

// Times in these records are Unix seconds.

export interface RemoteProject {
  id: string
  name: string
  description: string
  archived: boolean
  revision: number
  updated_at: number
  /** Of those that aren't archived. */
  session_count: number
}

export interface RemoteSession {
  id: string
  project_id: string
  title: string
  archived: boolean
  /** A conversation's or an agent tree's status. */
  status: string
  updated_at: number
  topicFiles?: TopicFiles
  /** The ids that it had while it was empty, by which a plan may know it. */
  former_ids?: string[]
}

/** The end of a turn in any session, on which a cloud plan may be waiting. */
export interface PlanTurnEvent {
  /** `<threadId>:<turnId>` */
  readonly id: string
  readonly project_id: string | null
  readonly session_id: string
  /** The ids that the session had while it was empty, by which a plan may know it. */
  readonly former_session_ids?: string[]
  readonly turn_id: string
  readonly status: FinalStatus
  /** What the turn delivered or changed, relative to the project's folder. */
  readonly artifacts: string[]
  readonly finished_at: number
  readonly updated_at: number
}
