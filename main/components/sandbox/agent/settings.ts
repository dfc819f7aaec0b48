/*
 * Defines what is remembered about the sandbox for one local project, and reads and writes it as a
 * single record in the draft store. Callers read the record, change it in place and write it back
 * whole, so two of them must not overlap.
 */
import type { SandboxAsset, SandboxDownload, SandboxJob } from '../../../../common/components/index.ts'
import { fieldsOf, lookUp } from '../../../../lib/pure/records.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import type { DraftStore } from '../../../sessions/index.ts'

export const toolContract = 'vrd.sandbox-tools/v1'

interface SandboxPreparedInput {
  asset: SandboxAsset
  /** Of the content as the service serves it. */
  sha256: string
  size: number
  projectId: string
  threadId: string
  createdAt: number
}

export interface SandboxSubmitCall {
  /**
   * Also handed to the job client with the submission, so that the job can be found again when the
   * answer was lost.
   */
  marker: string
  projectId: string
  appId: string
  threadId: string
  callId: string
  contract: typeof toolContract
  manifest: string
  /** Preparation ids by field key. */
  inputs: Record<string, string>
  createdAt: number
  /**
   * Stays as it was at the submission: `trackJob` puts the state of the job into the copy under
   * `jobs`.
   */
  status: string
}

export interface SandboxTrackedJob extends SandboxSubmitCall {
  files?: SandboxDownload[]
}

/** Of one local project. */
export interface SandboxAgentSettings {
  enabled: boolean
  /** The remote project. */
  projectId: string
  prepared: Record<string, SandboxPreparedInput>
  /** By the digest of thread id and call id. */
  calls: Record<string, SandboxSubmitCall>
  /**
   * By the id of the remote job.
   */
  jobs: Record<string, SandboxTrackedJob>
}

const keyOf = (localProjectId: string) => `group-sandbox-${sha256Hex(localProjectId)}`

export class AgentSettingsStore {
  constructor(private readonly drafts: DraftStore) {}

  async read(localProjectId: string): Promise<SandboxAgentSettings> {
    const stored = await this.drafts.windowAction('read', keyOf(localProjectId))
    // Stored fields win over the defaults, and a record that lacks a field still gets one. The
    // empty objects are new at each read, so callers may change them.
    return { enabled: false, projectId: '', prepared: {}, calls: {}, jobs: {}, ...fieldsOf(stored) }
  }

  async write(localProjectId: string, settings: SandboxAgentSettings): Promise<void> {
    await this.drafts.windowAction('write', keyOf(localProjectId), settings)
  }

  flush(): Promise<void> {
    return this.drafts.flush()
  }
}

export function trackJob(settings: SandboxAgentSettings, call: SandboxSubmitCall, { id, status }: SandboxJob): void {
  // The order matters: what is already tracked, such as `files`, wins over the call, and the new
  // status wins over both. A job tracked as running with two files that is now 'succeeded' keeps
  // its files.
  settings.jobs[id] = { ...call, ...lookUp(settings.jobs, id), status }
}
