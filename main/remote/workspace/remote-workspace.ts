import { isProjectArchived } from '../../../common/projects/index.ts'
import type {
  OperationResult,
  RemoteQuery,
  RemoteScope,
  RemoteWorkspaceOperation,
} from '../../../common/remote/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { loadProjects, type SessionContext, type SessionManager } from '../../sessions/index.ts'
import type { ReadAttachment } from '../operations/operation-step.ts'
import { performOperation } from '../operations/perform-operation.ts'
import { checkExecutionOptions } from '../operations/pre-checks.ts'
import { CloudPlanRuns } from '../plans/cloud-plan-runs.ts'
import { buildCatalog, catalogStamp } from '../reads/catalog.ts'
import { keepContextUsage } from '../reads/context-usage.ts'
import { answerQuery } from '../reads/queries.ts'
import { readSession } from '../reads/read-session.ts'
import { type IsLive, RemoteAccess } from './remote-access.ts'

interface RemoteWorkspaceDependencies {
  sessionManager: SessionManager
  /** Only a cloud computer has one. Without it, a message with attachments is refused. */
  readAttachment?: ReadAttachment
}

const closedForReads = () => new Error('远程访问已关闭。')

/** The session manager as remote clients see it. Every call is bounded by its host's scope. See README.md. */
export class RemoteWorkspace {
  readonly context: SessionContext
  readonly planRuns: CloudPlanRuns

  constructor(private readonly dependencies: RemoteWorkspaceDependencies) {
    const { context } = dependencies.sessionManager
    this.context = context
    this.planRuns = new CloudPlanRuns({ context, readAttachment: dependencies.readAttachment })
    context.events.on('connection-change', connection => {
      this.planRuns.observe(connection)
      if (dependencies.readAttachment) keepContextUsage(context, connection)
    })
  }

  async catalog(scope: RemoteScope, isLive: IsLive) {
    const access = await this.access(scope, isLive, closedForReads)
    // Another runtime may have changed them.
    await loadProjects(this.context)
    return buildCatalog(access, this.planRuns)
  }

  async read(sessionId: unknown, scope: RemoteScope, cursor: string | null | undefined, isLive: IsLive) {
    return readSession(await this.access(scope, isLive, closedForReads), sessionId, cursor)
  }

  async query(sessionId: unknown, scope: RemoteScope, query: RemoteQuery, isLive: IsLive): Promise<object> {
    return answerQuery(await this.access(scope, isLive, () => new Error('CLOUD_LEASE_REVOKED')), sessionId, query)
  }

  /** Of any kind but `directory.list`. `folder` is the one that was prepared for `project.create`. */
  async operation(
    operation: RemoteWorkspaceOperation,
    scope: RemoteScope,
    isLive: IsLive,
    folder?: string,
  ): Promise<OperationResult> {
    if (operation.kind === 'plan.run') return this.planRuns.execute(operation, scope, isLive)
    checkExecutionOptions(operation, scope)
    const { readAttachment } = this.dependencies
    return performOperation({ context: this.context, operation, scope, isLive, folder, readAttachment })
  }

  /** The folders of the projects in scope that aren't archived. */
  async roots(scope: RemoteScope, isLive: IsLive): Promise<string[]> {
    const projects = await (await this.access(scope, isLive)).projects()
    return [...new Set(projects.flatMap(({ project, roots }) => (isProjectArchived(project) ? [] : roots)))]
  }

  /** Changes whenever the catalogue may have. */
  readonly stamp = (): string => catalogStamp(this.context)
  readonly onChange = (listener: () => void): Unsubscribe => this.context.events.on('change', listener)
  readonly validateWorkspace = async (path: string) => this.context.validateWorkspace?.(path)

  close(): void {
    this.planRuns.close()
  }

  private async access(scope: RemoteScope, isLive: IsLive, closedError?: () => Error): Promise<RemoteAccess> {
    const { context } = this
    // Each `ready` reads the runtime's whole database, and slices of files and catalogues come by the hundred.
    if (isLive() && !(context.catalog && context.projects.length > 0 && context.serves(context.owner))) {
      await context.ready()
    }
    const access = new RemoteAccess({ context, scope, isLive, closedError })
    access.check()
    return access
  }
}
