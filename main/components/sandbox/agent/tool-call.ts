import { realpath } from 'node:fs/promises'
import type { SandboxApp, SandboxProject } from '../../../../common/components/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import type { AccountServices } from '../../../account/index.ts'
import type { SandboxCallContext } from '../../../agent/index.ts'
import type { SandboxJobClient } from '../job-client.ts'
import type { SandboxAgentSettings } from './settings.ts'

/** What each tool works with. */
export interface ToolCall extends Pick<SandboxCallContext, 'threadId' | 'callId' | 'workspace' | 'check'> {
  /** Changed in place, and then saved. */
  settings: SandboxAgentSettings
  /** The linked remote project. */
  project: SandboxProject
  apps: SandboxApp[]
  verifiedApps: readonly string[]
  jobs: SandboxJobClient
  requests: AccountServices['sandboxRequests']
  now(): number
  /** Waits, then checks that the call still counts. */
  after<Result>(work: Promise<Result>): Promise<Result>
  save(): Promise<void>
  /** Throws `DECLINED` with the given words unless the user agrees. */
  requireApproval(lines: string[], declinedText: string): Promise<void>
}

export function invalidPath(message: string): DesktopError {
  return new DesktopError('INVALID_PATH', message)
}

export async function realWorkspaceOf({ workspace }: ToolCall): Promise<string> {
  if (!workspace) throw invalidPath('当前会话没有项目目录。')
  return realpath(workspace)
}
