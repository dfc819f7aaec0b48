import type { ProjectRecord } from '../../../common/runtime/index.ts'
import type { AppSettingsRecord } from '../../../common/settings/index.ts'
import type { QueueHost } from '../queue/queue-host.ts'

/** What the creation of a session is handed of the session manager. */
export interface HomeHost extends QueueHost {
  archived: boolean
  /** The search term of the session list. */
  search: string
  readSettings(): Promise<AppSettingsRecord>
  readonly models: { read(accountKey: string, model?: string): Promise<unknown> }
  /** Only in QA builds. */
  readonly validateWorkspace?: (path: string) => unknown
  /** Fails when the account is no longer the one, at that revision, that the window saw. */
  checkHomeRevision(revision: number): Promise<void>
  /** Also reads the projects again. */
  createProject(params: { name: string; roots: { path: string }[]; idempotencyKey: string }): Promise<ProjectRecord>
}
