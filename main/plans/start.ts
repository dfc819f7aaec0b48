/*
 * Builds the plan services and connects them to the agent, the account switch and the shutdown.
 * The edition decides the shape: in the enterprise one the local scheduler starts runs and no
 * cloud part exists, while elsewhere it only follows existing runs and the cloud service and
 * migration are added. Both parts work on the same drafts and account. The scheduler starts last,
 * when the channels and the adapter are in place.
 */
import { isEnterpriseEdition } from '../../common/build.ts'
import type { PlanIdentity, RemoteScope } from '../../common/remote/index.ts'
import type { AccountServices, AccountSwitch } from '../account/index.ts'
import type { AgentHost, ToolAdapter } from '../agent/index.ts'
import type { DesktopCore } from '../core/index.ts'
import type { DraftStore, SessionManager } from '../sessions/index.ts'
import { registerLocalPlanChannel, registerMigrationChannel } from './channels.ts'
import { cloudPlanAdapter } from './cloud/cloud-plan-tool.ts'
import { CloudPlansService } from './cloud/cloud-plans-service.ts'
import { LocalPlanService } from './local/local-plan-service.ts'
import { PlanMigration } from './migration/plan-migration.ts'
import { LocalPlanScheduler } from './scheduler/local-plan-scheduler.ts'
import type { SessionState } from './scheduler/run-end.ts'

/** What the plans need of remote access, which lies on a floor above them. */
interface RemotePorts {
  deviceIdentity: { read(): Promise<{ id: string }> }
  remoteHost?: { planIdentity(): Promise<PlanIdentity | null> }
  remoteWorkspace: { read(id: string, scope: RemoteScope, cursor: null, isLive: () => boolean): Promise<SessionState> }
  /** Takes the results of runs that the cloud has started, and passes every other call on. */
  cloudPlanResultAdapter(sessionManager: SessionManager, next: ToolAdapter): ToolAdapter
}

interface StartDependencies
  extends Pick<DesktopCore, 'clock' | 'shutdown' | 'registerHandler'>,
    Pick<AccountServices, 'account' | 'businessRequests'>,
    RemotePorts {
  accountSwitch: AccountSwitch
  agentHost: AgentHost
  sessionManager: SessionManager
  drafts: DraftStore
}

/**
 * Sessions are read under this one scope for every plan, and findEnd compares the project itself.
 */
const allProjects: RemoteScope = { scope: 'account-projects', workspace: '', node_id: '', host_token: '' }

export function startPlans(dependencies: StartDependencies): void {
  const { account, accountSwitch, agentHost, sessionManager, shutdown, registerHandler } = dependencies
  const shared = sharedOf(dependencies)
  const local = new LocalPlanService(shared)
  // It gets the executions of the local service, not a set of its own, so that both work on the
  // same ones.
  const planScheduler = new LocalPlanScheduler({
    ...shared,
    executions: local.executions,
    sessions: sessionManager,
    turns: sessionManager.events,
    holdNewExecutions: !isEnterpriseEdition,
  })
  // A pause counts only while the scheduler runs, and a resume only after a pause. A switch before
  // the start or after the stop therefore wakes nothing.
  accountSwitch.steps.enrol('pause-plan-scheduler', () => planScheduler.pause())
  accountSwitch.steps.enrol('resume-plan-scheduler', () => planScheduler.resume())
  // The returned promise lasts until the queued jobs have ended, not just until the timer is
  // closed.
  shutdown.add('plan-scheduler', () => planScheduler.stop())

  const cloud = isEnterpriseEdition ? undefined : startCloudPlans(dependencies, local, planScheduler)
  // Without a cloud part the local service answers the agent's plan tools directly.
  agentHost.localPlanAdapter = cloud?.adapter ?? local
  registerLocalPlanChannel(registerHandler, { account, local, cloud: cloud?.service })
  planScheduler.start()
}

function startCloudPlans(dependencies: StartDependencies, local: LocalPlanService, scheduler: LocalPlanScheduler) {
  const { account, deviceIdentity, remoteHost, sessionManager, shutdown } = dependencies
  const service = new CloudPlansService(dependencies)
  // Gives undefined where there is no remote host, and may give null where there is one.
  const planIdentity = async () => remoteHost?.planIdentity()
  const migration = new PlanMigration({
    ...sharedOf(dependencies),
    account,
    service,
    scheduler,
    planIdentity,
    // The device identity is read when the migration asks for it, not during startup.
    installationId: async () => (await deviceIdentity.read()).id,
  })
  registerMigrationChannel(dependencies.registerHandler, account, migration)
  shutdown.add('plan-migration', () => migration.stop())
  // Startup doesn't wait for the migration.
  void migration.start()
  const tools = cloudPlanAdapter({ service, planIdentity, local, accountKey: () => account.accountKey() })
  // The adapter for cloud results stands in front and hands the calls it doesn't take to the plan
  // tools.
  return { service, adapter: dependencies.cloudPlanResultAdapter(sessionManager, tools) }
}

function sharedOf({ drafts, clock, account, sessionManager, remoteWorkspace }: StartDependencies) {
  return {
    drafts,
    clock,
    // The account is looked up at each call, since it can change while the scheduler lives. A key
    // kept from startup would defeat the check in ScheduledPlans.
    findAccountKey: () => account.findAccountKey(),
    report: sessionManager.context.report,
    readSession: (id: string, isLive: () => boolean) => remoteWorkspace.read(id, allProjects, null, isLive),
  }
}
