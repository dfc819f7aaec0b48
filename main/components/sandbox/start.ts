import { join } from 'node:path'
import { isEnterpriseEdition } from '../../../common/build.ts'
import type { SandboxAnswers } from '../../../common/components/index.ts'
import type { PiecewiseSealer } from '../../../lib/files/sealed-store.ts'
import type { AccountServices, AccountSwitch } from '../../account/index.ts'
import type { AgentHost } from '../../agent/index.ts'
import { answerByKind, type DesktopCore, type KindHandlers } from '../../core/index.ts'
import type { SessionManager } from '../../sessions/index.ts'
import { SandboxTool } from './agent/sandbox-tool.ts'
import { type QueryKind, SandboxJobClient } from './job-client.ts'
import { contractFailure } from './values.ts'

interface StartDependencies
  extends Pick<DesktopCore, 'paths' | 'clock' | 'shutdown' | 'registerHandler'>,
    Pick<AccountServices, 'account' | 'sandboxRequests'> {
  sealer: PiecewiseSealer
  accountSwitch: AccountSwitch
  agentHost: AgentHost
  sessionManager: SessionManager
}

export function startSandbox(dependencies: StartDependencies): void {
  const { paths, clock, account, sandboxRequests, sealer } = dependencies
  const { shutdown, registerHandler, accountSwitch, agentHost, sessionManager } = dependencies
  const shared = { account, sandboxRequests, sealer }
  const jobs = new SandboxJobClient({ ...shared, folder: join(paths.userData, 'sandbox-ledger') })
  const tool = new SandboxTool({ ...shared, jobs, clock, folder: join(paths.userData, 'sandbox-agent') })
  if (!isEnterpriseEdition) agentHost.sandboxAdapter = tool

  accountSwitch.steps.enrol('stop-sandbox-tool', () => tool.stopTracking())
  accountSwitch.steps.enrol('stop-sandbox-jobs', () => jobs.stopTracking())
  accountSwitch.steps.enrol('reconcile-sandbox-jobs', () => jobs.reconcileOwned())
  shutdown.add('sandbox-tool', () => tool.stopTracking())
  shutdown.add('sandbox-jobs', () => jobs.stopTracking())

  const forward =
    <Kind extends QueryKind>(kind: Kind) =>
    (request: object) =>
      jobs.query({ ...request, kind })
  const queries: KindHandlers<SandboxAnswers> = {
    catalog: forward('catalog'),
    jobs: forward('jobs'),
    assets: forward('assets'),
    detail: forward('detail'),
    async agentConfig({ localProjectId, enabled, projectId }) {
      const { id } = await sessionManager.project(String(localProjectId))
      return tool.configure(id, enabled, projectId)
    },
  }
  registerHandler('vrd:sandbox-query', request => answerByKind<SandboxAnswers>(request, queries, contractFailure))
  registerHandler('vrd:sandbox-submit', submission => jobs.submit(submission))
  registerHandler('vrd:sandbox-cancel', request => jobs.cancel(request))
  registerHandler('vrd:sandbox-preview', request => jobs.preview(request))
}
