import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { fileIdentity } from '../../core/index.ts'
import type { CheckedSource } from './drag-source.ts'

export interface PreparedDragFile {
  /** It was real when the file was prepared. */
  path: string
  name: string
  stamp: string
  source: CheckedSource
  /** The real path of a project file's project. */
  root?: string
}

export const fileChanged = (message: string) => new DesktopError('FILE_CHANGED', message)

/** A path that is its own real path has no link on the way. */
const isReal = async (path: string) => (await unlessMissing(realpath(path))) === path

/** Fails unless the path still leads to the very file that was prepared. */
export async function recheck({ path, stamp, source, root }: PreparedDragFile): Promise<void> {
  if (root !== undefined && source.kind === 'project-file') {
    if (!(await isReal(root))) throw fileChanged('项目目录已变化，请重新准备文件。')
    const leadsTo = await unlessMissing(realpath(join(root, source.relativePath)))
    if (leadsTo !== path) throw fileChanged('文件路径已变化，请重新准备文件。')
  }
  if (!(await isReal(path)) || (await unlessMissing(fileIdentity(path))) !== stamp) {
    throw fileChanged('文件已变化，请重新准备后拖出。')
  }
}
