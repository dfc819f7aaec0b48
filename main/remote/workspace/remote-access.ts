/*
 * Decides which projects, sessions and folders one remote request may touch. A session is resolved
 * to its record, then to its project, and the project's folders are resolved to real paths and
 * compared with the scope. Lookups throw a coded error when something is missing or out of bounds.
 * They don't check by themselves that the host is still open: callers do that with `check`, or
 * with `after` around slow work.
 */
import { realpath } from 'node:fs/promises'
import { DesktopError } from '../../../common/errors/index.ts'
import { isProjectArchived } from '../../../common/projects/index.ts'
import { opensAllProjects, type RemoteScope } from '../../../common/remote/index.ts'
import type { ProjectRecord, RuntimeThread } from '../../../common/runtime/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { currentSessionId, findDraftSession, findThread, type SessionContext } from '../../sessions/index.ts'

/** True while the host is open and bound to the account that is signed in. */
export type IsLive = () => boolean

export interface ScopedProject {
  project: ProjectRecord
  /** Real paths. */
  roots: [string, ...string[]]
}

export interface ScopedSession extends ScopedProject {
  /** The thread's, once a draft has become one. */
  id: string
  /** A draft has none. */
  thread?: RuntimeThread
  archived: boolean
  /** A real path. */
  cwd: string
}

interface RemoteAccessDependencies {
  context: SessionContext
  scope: RemoteScope
  isLive: IsLive
  /** What `check` throws once the host has closed. */
  closedError?(): Error
}

export const remoteDisabled = () => new DesktopError('REMOTE_DISABLED', '远程访问已关闭。')

/** One request of a remote client: what it may reach, and whether it may still go on. The account is loaded. */
export class RemoteAccess {
  readonly context: SessionContext
  readonly scope: RemoteScope
  readonly isLive: IsLive
  private readonly fence

  constructor(private readonly dependencies: RemoteAccessDependencies) {
    this.context = dependencies.context
    this.scope = dependencies.scope
    this.isLive = dependencies.isLive
    // Added to the fence's own marks, so a change in whether the owner is signed in ends the
    // request too.
    const isSignedIn = () => [this.context.isSignedIn(this.context.owner)]
    this.fence = this.context.fence('SESSION_CHANGED', '账号已变更，请重新打开首页。', isSignedIn)
  }

  check(): void {
    // Asked before the fence, so a closed host reports its own error even if the account has
    // changed as well.
    if (!this.isLive()) throw (this.dependencies.closedError ?? remoteDisabled)()
    this.fence.check()
  }

  /**
   * Work that has finished isn't undone when the check fails; only its result is withheld.
   */
  async after<T>(work: Promise<T>): Promise<T> {
    const result = await work
    this.check()
    return result
  }

  async project(projectId: unknown, { refuseArchived = false } = {}): Promise<ScopedProject> {
    const project = this.context.findProject(projectId)
    if (!project || (refuseArchived && isProjectArchived(project))) {
      throw new DesktopError('REMOTE_PROJECT_UNAVAILABLE', '项目不存在或已归档。')
    }
    // One folder that can't be resolved refuses the whole project. A project without folders
    // leaves `first` undefined and is refused next.
    const [first, ...others] = await Promise.all(project.roots.map(({ path }) => realFolder(path)))
    if (!first) throw rootUnavailable()
    // Every folder has to be in scope: with the workspace `/w`, a project of `/w/a` and `/x` is
    // refused.
    if (!(await this.opens([first, ...others]))) throw new DesktopError('REMOTE_SCOPE', '项目不在已开放范围内。')
    return { project, roots: [first, ...others] }
  }

  /** All that are in scope, the archived ones too. */
  async projects(): Promise<ScopedProject[]> {
    // A project whose lookup fails is left out, so one missing folder doesn't cost the client the
    // whole list.
    const outcomes = await Promise.allSettled(this.context.projects.map(({ id }) => this.project(id)))
    return outcomes.flatMap(outcome => (outcome.status === 'fulfilled' ? outcome.value : []))
  }

  async session(sessionId: unknown, { projectId, refuseArchived = false }: SessionRule = {}): Promise<ScopedSession> {
    const { data } = this.context
    if (typeof sessionId !== 'string') throw sessionUnavailable()
    const id = currentSessionId(data, sessionId)
    const draft = findDraftSession(data, id)
    // A draft wins over a thread, and the search for a thread is skipped when there is one.
    const thread = draft ? undefined : await findThread(this.context, id)
    const record = draft ?? thread
    // Unknown sessions, child threads and sessions of another project get the same error, so the
    // client isn't told which it was.
    if (!record || thread?.parentThreadId || (projectId && record.projectId !== projectId)) throw sessionUnavailable()
    if (refuseArchived && record.archived) throw sessionUnavailable()

    const { project, roots } = await this.project(record.projectId, { refuseArchived })
    // A draft has no folder of its own and takes the project's first. A thread's folder is
    // resolved first, so a link at `/w/a/link` that leads to `/x` is compared as `/x` and refused.
    const cwd = thread ? await realFolder(thread.cwd) : roots[0]
    if (!roots.some(root => isInside(root, cwd))) throw new DesktopError('REMOTE_SCOPE', '会话目录不属于此项目。')
    return { id, thread, archived: record.archived, project, roots, cwd }
  }

  /** Whether the host opens all of these real paths. */
  async opens(folders: string[]): Promise<boolean> {
    if (opensAllProjects(this.scope)) return true
    // Resolved like the folders, since a workspace reached through a link wouldn't match their
    // real paths.
    const workspace = await realFolder(this.scope.workspace)
    return folders.every(folder => isInside(workspace, folder))
  }
}

interface SessionRule {
  projectId?: string
  refuseArchived?: boolean
}

export const findRealPath = (path: string) => realpath(path).catch(() => undefined)

async function realFolder(path: string): Promise<string> {
  // An empty path is refused like a missing one, without asking the file system.
  const real = path && (await findRealPath(path))
  if (!real) throw rootUnavailable()
  return real
}

export const rootUnavailable = () => new DesktopError('REMOTE_ROOT_UNAVAILABLE', '项目目录不可用。')
const sessionUnavailable = () => new DesktopError('REMOTE_SESSION_UNAVAILABLE', '会话不属于所选项目或已归档。')
