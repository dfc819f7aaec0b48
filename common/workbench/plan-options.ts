import type { ProjectRecord } from '../runtime/index.ts'
import type { SessionRow } from './session-row.ts'

/** Where a plan can be told to run. */
export interface PlanOptions {
  /** Without the archived ones. */
  projects: ProjectRecord[]
  projectId: string | null
  /** Of that project. */
  sessions: SessionRow[]
}
