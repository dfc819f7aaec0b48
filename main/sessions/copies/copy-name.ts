/*
 * Finds the first free name for a copy by trying the plain suffix and then numbers from 2 up.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'

const maxNameLength = 200
const maxCopyNumber = 99_999

export function copyName(sourceName: string, taken: ReadonlySet<string>): string {
  const base = sourceName.trim() || '未命名会话'
  for (let number = 1; number <= maxCopyNumber; number++) {
    const suffix = number === 1 ? ' · 副本' : ` · 副本 ${number}`
    // The base gives way to the suffix: the plain one has 5 characters and leaves 195 of the 200,
    // and the one with 2 has 7 and leaves 193.
    const name = cutText(base, maxNameLength - suffix.length) + suffix
    if (!taken.has(name)) return name
  }
  throw new DesktopError('FORK_CONFLICT', '无法生成副本名称，请稍后重试。')
}
