import { lstat } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { DesktopError } from '../../common/errors/index.ts'
import type { FileActionResults } from '../../common/files/index.ts'
import { ActionOrder } from './actions/action-order.ts'
import { type ActionDependencies, FileActions, type ProjectFileRequest } from './actions/file-actions.ts'
import {
  type GuardedPath,
  notRegularFileError,
  resolveInside,
  rootUnavailableError,
  withEntry,
  withFolder,
} from './guarded-path.ts'
import { isProjectPath, isSharingRequest, validateRenameTarget } from './path-rules.ts'
import { renameByLink } from './rename-by-link.ts'

interface RootedProject {
  roots: readonly { path: string }[]
}

export interface ProjectFilesDependencies extends ActionDependencies {
  /** Throws `INVALID_PROJECT` for an unknown id. */
  readProject(projectId: string): RootedProject | Promise<RootedProject>
}

export const unsharableLinkError = () => new DesktopError('LINK', '符号链接不能分享，请选择实际文件。')

/** The way to a project's files: the guards that keep a path inside it, and the actions on top of them. See README.md. */
export class ProjectFiles {
  private readonly order: ActionOrder
  private readonly actions: FileActions

  constructor(private readonly dependencies: ProjectFilesDependencies) {
    this.order = new ActionOrder(() => dependencies.generation?.())
    this.actions = new FileActions({ ...dependencies, guard: this.path.bind(this) })
  }

  action<Request extends ProjectFileRequest>(request: Request) {
    const result = this.order.run(request, fence => this.actions.perform(request, fence))
    return result as Promise<FileActionResults[Request['kind']]>
  }

  /** With `forCreate` only the parent must exist. */
  async path(projectId: string, relativePath: string, forCreate = false): Promise<GuardedPath> {
    if (!isProjectPath(relativePath)) throw new DesktopError('INVALID_PATH', '无效的项目内路径。')
    const [root] = (await this.dependencies.readProject(projectId)).roots
    if (!root) throw rootUnavailableError()
    return resolveInside(root.path, relativePath, forCreate)
  }

  /** For what leaves the project: no link may lie on the way, even one that stays inside. */
  async sharingPath(projectId: string, relativePath: string): Promise<GuardedPath> {
    if (!isSharingRequest(projectId, relativePath)) throw new DesktopError('INVALID_PATH', '无效的分享路径。')
    const guarded = await this.path(projectId, relativePath)
    let prefix = guarded.root
    for (const segment of relativePath.split('/').filter(Boolean)) {
      prefix = join(prefix, segment)
      if ((await lstat(prefix)).isSymbolicLink()) throw unsharableLinkError()
    }
    return guarded
  }

  async localPath(projectId: string, relativePath: string): Promise<string> {
    return (await this.path(projectId, relativePath)).path
  }

  /** Within one folder, and never over another file. `check` runs before each of the two changes. */
  async renameFile(projectId: string, from: string, to: string, check: () => Promise<void>): Promise<void> {
    const problem = validateRenameTarget(from, to)
    if (problem) throw new DesktopError('INVALID_PATH', problem)
    const status = await withEntry(await this.sharingPath(projectId, from), path => lstat(path, { bigint: true }))
    if (!status.isFile()) throw notRegularFileError()
    if (from === to) return
    await withFolder(await this.sharingPath(projectId, posix.dirname(from)), folder => {
      const source = folder.child(posix.basename(from))
      const destination = folder.child(posix.basename(to))
      return renameByLink({ source, destination, status, check })
    })
  }
}
