import { isActiveStatus } from '../../../common/conversation/index.ts'
import { classifyErrorCode, DesktopError } from '../../../common/errors/index.ts'
import type { AccountClient, AccountSwitch } from '../../account/index.ts'
import { type AppSettings, type DesktopCore, logEvent } from '../../core/index.ts'
import { AgentConnection } from '../connection/agent-connection.ts'
import type { AgentHost } from '../connection/dependencies.ts'

interface StartDependencies extends Pick<DesktopCore, 'state' | 'shutdown' | 'runningWork'> {
  agentHost: AgentHost
  account: AccountClient
  accountSwitch: AccountSwitch
  appSettings: AppSettings
}

interface GuardDependencies extends Pick<DesktopCore, 'startupTimers'> {
  singleTaskConnection: AgentConnection
}

const guardIntervalMs = 30_000

const log = (failure: unknown) => logEvent('single-task-diagnostic', { code: classifyErrorCode(failure) })

/** The one connection that belongs to no session: it works in a folder, without project, queue or browser. */
export function startSingleTask(dependencies: StartDependencies) {
  const { agentHost, account, accountSwitch, appSettings, state, shutdown, runningWork } = dependencies
  const connection = new AgentConnection({
    ...agentHost,
    browserAdapter: undefined,
    // The environment and the plans are started after this connection is made.
    get localPlanAdapter() {
      return agentHost.localPlanAdapter
    },
    scienceAcquire: async () => agentHost.scienceAcquire?.(),
    async authorize() {
      await account.requireLocalSession()
      if (!state.runtimeStatus.verified) throw new DesktopError('RUNTIME_UNAVAILABLE', 'Virelo 运行时校验未通过。')
      return account.accountKey()
    },
    newSessionPermission: async () => (await appSettings.read()).settings.defaultExecutionPermission,
  })
  connection.events.on('diagnostic', log)

  accountSwitch.steps.enrol('close-single-task', ({ confirmStops }) => connection.close(confirmStops))
  shutdown.add('single-task-connection', () => connection.close(true))
  runningWork.add('single-task', () => isActiveStatus(connection.state.status) || connection.waitingHitl)
  runningWork.add('single-task-command', () => connection.developmentBackgroundBusy())
  return { singleTaskConnection: connection }
}

/** A turn doesn't go on for an account that has lost its right to: a guard that is refused closes the connection. */
export function guardSingleTask({ startupTimers, singleTaskConnection: connection }: GuardDependencies): void {
  startupTimers.every(guardIntervalMs, () => {
    if (isActiveStatus(connection.state.status)) connection.guard().catch(log)
  })
}
