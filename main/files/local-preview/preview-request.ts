/*
 * Checks values of unknown type before the preview uses them: a web address and a rectangle on the
 * window. One function names the problem with an address or returns nothing; another builds on it
 * to throw that problem or hand back the normalized address.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { LocalPreviewBounds } from '../../../common/files/index.ts'
import { fieldsOf, isTextBetween } from '../../../lib/pure/records.ts'

export function findUrlProblem(text: unknown): string | undefined {
  if (!isTextBetween(text, 0, 8192)) return '网址无效。'
  if (!URL.canParse(text)) return '请输入完整的 HTTP 或 HTTPS 网址。'
  const { protocol, username, password } = new URL(text)
  return /^https?:$/.test(protocol) && !username && !password ? undefined : '仅支持 HTTP 或 HTTPS 网址。'
}

export function checkWebsiteUrl(text: unknown): string {
  // An empty text passes the length test in `findUrlProblem` but can't be parsed, so it is refused
  // there.
  const problem = findUrlProblem(text)
  if (problem) throw new DesktopError('INVALID_URL', problem)
  return new URL(String(text)).href
}

/** Whole pixels, cut to the window. */
export function checkBounds(bounds: unknown, window: { width: number; height: number }): LocalPreviewBounds {
  const fields = fieldsOf(bounds)
  // The corner is cut first, as it decides how much room is left. In a window 800 wide, x 700 and
  // width 300 give width 100; x 900 becomes 800 and the width 0.
  const x = Math.min(window.width, pixels(fields.x))
  const y = Math.min(window.height, pixels(fields.y))
  const width = Math.min(window.width - x, pixels(fields.width))
  return { x, y, width, height: Math.min(window.height - y, pixels(fields.height)) }
}

function pixels(value: unknown): number {
  // NaN fails both comparisons, so it throws like a negative number.
  if (typeof value === 'number' && value >= 0 && value <= 100_000) return Math.round(value)
  throw invalidInput('预览区域无效。')
}
