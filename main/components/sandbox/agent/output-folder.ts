import { mkdir, realpath, stat } from 'node:fs/promises'
import { join, win32 } from 'node:path'
import { isInside } from '../../../../lib/files/walk-inside.ts'
import { hasErrorCode } from '../../../../lib/system-error.ts'
import { invalidPath } from './tool-call.ts'

const unfitOnWindows = /[\0-\x1f<>:"|?*]|[. ]$/

export function splitProjectOutputPath(folder: string, platform: string = process.platform): string[] {
  const segments = folder.split(/[/\\]/).filter(segment => segment !== '' && segment !== '.')
  const isUnfit = (segment: string) => segment === '..' || (platform === 'win32' && unfitOnWindows.test(segment))
  // Whatever is absolute elsewhere is so on Windows too.
  if (!folder || /\0|^[a-z]:/i.test(folder) || win32.isAbsolute(folder) || segments.some(isUnfit)) {
    throw invalidPath('输出目录必须在本地项目内。')
  }
  return segments
}

/** Makes what is missing and returns the real path. A link is followed only while it stays in the workspace. */
export async function resolveProjectOutputFolder(realWorkspace: string, folder: string): Promise<string> {
  let current = realWorkspace
  for (const segment of splitProjectOutputPath(folder)) {
    if ((await realpath(current)) !== current) throw invalidPath('输出目录已变化或越界。')
    const next = join(current, segment)
    await mkdir(next).catch(error => {
      if (!hasErrorCode(error, 'EEXIST')) throw error
    })
    current = await realpath(next)
    if (!isInside(realWorkspace, current)) throw invalidPath('输出目录越界。')
    if (!(await stat(current)).isDirectory()) throw invalidPath('输出路径不是目录。')
  }
  return current
}
