/*
 * Runs the sandbox tool calls of the agent and keeps, for a local project, whether the sandbox is
 * switched on and which remote project it is linked to. A call waits in one serial queue, has its
 * arguments checked, gets a `ToolCall` built from the stored settings and a fresh catalog, and is
 * handed to the function its name maps to. Changes to the configuration go through the same queue.
 * A stop raises the generation, and calls compare it, together with the account, with what they
 * started under.
 */
import type { SandboxAnswers } from '../../../../common/components/index.ts'
import { DesktopError, invalidInput } from '../../../../common/errors/index.ts'
import { Fence } from '../../../../common/fence.ts'
import type { PiecewiseSealer } from '../../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../../lib/pure/clock.ts'
import { SerialQueue } from '../../../../lib/pure/waiting/serial-queue.ts'
import type { SandboxAdapter, SandboxCallContext } from '../../../agent/index.ts'
import { DraftStore } from '../../../sessions/index.ts'
import type { JobClientDependencies, SandboxJobClient } from '../job-client.ts'
import { describeApp, listApps, verifiedSandboxApps } from './app-tools.ts'
import { downloadArtifact } from './download-artifact.ts'
import { cancelJob, getJob, listArtifacts } from './job-tools.ts'
import { JobTracker } from './job-tracker.ts'
import { prepareInputs } from './prepare-inputs.ts'
import { AgentSettingsStore } from './settings.ts'
import { submitJob } from './submit-job.ts'
import { validateSandboxToolArguments } from './tool-arguments.ts'
import type { ToolCall } from './tool-call.ts'

/**
 * `args: never` lets functions with different argument types share one table. The cast in
 * `execute` relies on the arguments having been validated first.
 */
const tools: Record<string, (call: ToolCall, args: never) => unknown> = {
  vrd_sandbox_list_apps: listApps,
  vrd_sandbox_describe_app: describeApp,
  vrd_sandbox_prepare_inputs: prepareInputs,
  vrd_sandbox_submit_job: submitJob,
  vrd_sandbox_get_job: getJob,
  vrd_sandbox_cancel_job: cancelJob,
  vrd_sandbox_list_artifacts: listArtifacts,
  vrd_sandbox_download_artifact: downloadArtifact,
}

interface SandboxToolDependencies extends JobClientDependencies {
  jobs: SandboxJobClient
  sealer: PiecewiseSealer
  clock: Clock
  verifiedApps?: readonly string[]
}

/** The agent's sandbox tools. One call runs at a time, for all conversations. */
export class SandboxTool implements SandboxAdapter {
  private readonly queue = new SerialQueue()
  private readonly store: AgentSettingsStore
  private tracker: JobTracker
  private generation = 0

  constructor(private readonly dependencies: SandboxToolDependencies) {
    const { folder, account, sealer, clock } = dependencies
    this.store = new AgentSettingsStore(
      new DraftStore({ root: folder, accountKey: () => account.accountKey(), sealer, clock }),
    )
    this.tracker = this.newTracker()
  }

  /**
   * Must stay out of the queue: `configure` calls it from inside a queued task, which would
   * otherwise wait for itself.
   */
  async settings(localProjectId: string): Promise<SandboxAnswers['agentConfig']> {
    // Taken before the wait, so that after a stop in between the watch goes to the stopped tracker
    // and not to its successor.
    const { tracker } = this
    const { enabled, projectId, jobs } = await this.store.read(localProjectId)
    tracker.watch(localProjectId)
    const connectionError = tracker.isFailing(localProjectId)
    const tracked = Object.entries(jobs).map(([id, { status, threadId, files }]) => ({
      id,
      status,
      threadId,
      files,
      connectionError,
    }))
    return { enabled, projectId, jobs: tracked }
  }

  /** Without `enabled` it only reads. The link to the remote project outlasts switching off. */
  async configure(
    localProjectId: string,
    enabled: unknown,
    projectId: unknown = '',
  ): Promise<SandboxAnswers['agentConfig']> {
    if (enabled === undefined) return this.settings(localProjectId)
    if (typeof enabled !== 'boolean' || typeof projectId !== 'string') throw invalidInput('无效沙盒设置。')
    // Made when the request comes in, not when its turn in the queue comes.
    const fence = this.fence()
    return this.queue.run(async () => {
      // Switching off needs no catalog, so it works without the service.
      const catalog = enabled ? await fence.after(this.dependencies.jobs.query({ kind: 'catalog' })) : undefined
      const settings = await fence.after(this.store.read(localProjectId))
      // An empty project id falls back to the stored link. With 'p1' stored, switching off and
      // later on again without an id links 'p1' again, provided the catalog still lists it.
      const linkedId = projectId || settings.projectId
      if (catalog && !catalog.projects.some(({ id }) => id === linkedId)) {
        throw new DesktopError('SANDBOX_PROJECT', '请选择有权限的 VL 项目。')
      }
      await this.store.write(localProjectId, { ...settings, enabled, projectId: linkedId })
      return this.settings(localProjectId)
    })
  }

  execute(tool: string, args: unknown, context: SandboxCallContext): Promise<unknown> {
    // Read before queueing, so that a stop also reaches calls that are still waiting for their
    // turn.
    const { generation } = this
    const check = () => {
      context.check()
      if (generation === this.generation && this.dependencies.account.findAccountKey() === context.owner) return
      throw new DesktopError('SESSION_CHANGED', '调用已取消或账号已变更。')
    }
    return this.queue.run(async () => {
      validateSandboxToolArguments(tool, args)
      check()
      // For a name without an entry in the table, `?.` skips the arguments too, so no call is
      // opened and the result is undefined.
      return tools[tool]?.(await this.openCall({ ...context, check }), args as never)
    })
  }

  /** Every call that is queued or running fails at its next check. */
  stopTracking(): Promise<void> {
    // Raised before anything else, so that running calls already fail their checks while the
    // tracker is replaced and the store flushed.
    this.generation++
    this.tracker.stop()
    this.tracker = this.newTracker()
    return this.store.flush()
  }

  private async openCall(context: SandboxCallContext): Promise<ToolCall> {
    const { jobs, sandboxRequests: requests, clock, verifiedApps = verifiedSandboxApps } = this.dependencies
    const { localProjectId, check } = context
    // `finally` checks after a failure as well. If the check throws, its error replaces the result
    // or error of the work.
    const after = <Result>(work: Promise<Result>) => work.finally(check)
    const settings = await after(this.store.read(localProjectId))
    // Settled from the stored settings before the service is asked for anything.
    if (!settings.enabled) throw new DesktopError('SANDBOX_DISABLED', '请在当前对话的“VL 沙盒”入口启用并选择 VL 项目。')
    const { projects, apps } = await after(jobs.query({ kind: 'catalog' }))
    // The link is looked up in the catalog at each call, since access to the project can end after
    // it was chosen.
    const project = projects.find(({ id }) => id === settings.projectId)
    if (!project) throw new DesktopError('SANDBOX_PROJECT', 'VL 项目关联失效，请重新选择。')

    const save = () => {
      // Checked before the write so that a cancelled call stores nothing, and again after it so
      // that the tool doesn't go on.
      check()
      return after(this.store.write(localProjectId, settings))
    }
    const requireApproval = async (lines: string[], declinedText: string) => {
      if (!(await context.approve(lines.join('\n')))) throw new DesktopError('DECLINED', declinedText)
      // The user may take long to answer, and the account can change meanwhile.
      check()
    }
    return {
      ...context,
      settings,
      project,
      apps,
      verifiedApps,
      jobs,
      requests,
      now: () => clock.now(),
      after,
      save,
      requireApproval,
    }
  }

  private fence(): Fence {
    return new Fence(() => [this.generation, this.dependencies.account.findAccountKey()])
  }

  private newTracker(): JobTracker {
    const { jobs } = this.dependencies
    // The tracker shares the queue and the store, so what it queues takes turns with tool calls
    // and doesn't overlap their read, change and save.
    return new JobTracker({ jobs, store: this.store, queue: this.queue, fence: () => this.fence() })
  }
}
