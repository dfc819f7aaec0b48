import { isTextBetween } from '../../lib/pure/records.ts'

export type ShareDuration = 'permanent' | '30d' | '7d' | '1d'

const dayMs = 86_400_000
const days = new Map<unknown, number>([
  [undefined, 30],
  ['30d', 30],
  ['7d', 7],
  ['1d', 1],
])

/** Null for a share that never expires. */
export function shareExpiresAt(duration: ShareDuration | undefined, fromMs: number): string | null {
  if (duration === 'permanent') return null
  const count = days.get(duration)
  if (!count || !Number.isFinite(fromMs)) throw new Error('分享有效期无效')
  return new Date(fromMs + count * dayMs).toISOString()
}

export const isTimeText = (value: unknown): value is string =>
  typeof value === 'string' && Number.isFinite(Date.parse(value))

/** A time without a zone would expire at another moment on every machine. */
export function isShareTimestamp(value: unknown): value is string | null {
  if (value === null) return true
  return isTextBetween(value, 0, 40) && /(Z|[+-]\d\d:\d\d)$/i.test(value) && isTimeText(value)
}
