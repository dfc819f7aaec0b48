import { realpath, stat } from 'node:fs/promises'
import { DesktopError } from '../../../common/errors/index.ts'
import { isProjectArchived } from '../../../common/projects/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import type { HomeHost } from './home-host.ts'

/** Returns the real path of a folder that was chosen for a project. */
export async function checkProjectFolder({ validateWorkspace }: HomeHost, chosen: string): Promise<string> {
  const path = await realpath(chosen)
  await validateWorkspace?.(path)
  if (!(await isFolder(path))) throw new DesktopError('INVALID_PATH', '请选择本地文件夹。')
  return path
}

/** A folder has one project. While that is archived, nothing new begins there. */
export function findProjectAt({ projects }: HomeHost, path: string): ProjectRecord | undefined {
  const project = projects.find(({ roots }) => roots.some(root => root.path === path))
  if (!project || !isProjectArchived(project)) return project
  throw new DesktopError('PROJECT_ARCHIVED', '此文件夹的项目已归档，请先恢复该项目。')
}

export function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    entry => entry.isDirectory(),
    () => false,
  )
}
