import { lstat } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { DesktopError } from '../../common/errors/index.ts'
import { type GuardedPath, resolveInside, withEntry, withFolder } from './guarded-path.ts'
import { isProjectPath, isSharingRequest, validateRenameTarget } from './path-rules.ts'
import { renameByLink } from './rename-by-link.ts'

interface RootedProject {
  roots: readonly { path: string }[]
}

export interface ProjectFilesDependencies {
  /** Throws `INVALID_PROJECT` for an unknown id. */
  readProject(projectId: string): RootedProject | Promise<RootedProject>
}

/** Turns a project's id and a relative path into a path inside that project, or refuses. See README.md. */
export class ProjectFiles {
  constructor(private readonly dependencies: ProjectFilesDependencies) {}

  /** With `forCreate` only the parent must exist. */
  async path(projectId: string, relativePath: string, forCreate = false): Promise<GuardedPath> {
    if (!isProjectPath(relativePath)) throw new DesktopError('INVALID_PATH', '无效的项目内路径。')
    const [root] = (await this.dependencies.readProject(projectId)).roots
    if (!root) throw new DesktopError('PROJECT_ROOT_UNAVAILABLE', '项目根目录不可用，可能已删除、移动或没有访问权限。')
    return resolveInside(root.path, relativePath, forCreate)
  }

  /** For what leaves the project: no link may lie on the way, even one that stays inside. */
  async sharingPath(projectId: string, relativePath: string): Promise<GuardedPath> {
    if (!isSharingRequest(projectId, relativePath)) throw new DesktopError('INVALID_PATH', '无效的分享路径。')
    const guarded = await this.path(projectId, relativePath)
    let prefix = guarded.root
    for (const segment of relativePath.split('/').filter(Boolean)) {
      prefix = join(prefix, segment)
      if ((await lstat(prefix)).isSymbolicLink()) throw new DesktopError('LINK', '符号链接不能分享，请选择实际文件。')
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
    if (!status.isFile()) throw new DesktopError('FORMAT', '请选择普通文件。')
    if (from === to) return
    await withFolder(await this.sharingPath(projectId, posix.dirname(from)), folder => {
      const [source, destination] = [folder.child(posix.basename(from)), folder.child(posix.basename(to))]
      return renameByLink({ source, destination, status, check })
    })
  }
}
