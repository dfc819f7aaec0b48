import type { ScrollView } from '../../base/index.ts'

/** Of every row, and of the head that stays above them. */
export const rowHeightPx = 36
export const stepPx = 10 * rowHeightPx

const rowsAround = 50

/** The rows to draw. The end is exclusive. */
export function rowsNear({ top, height }: ScrollView, count: number): [start: number, end: number] {
  const end = Math.min(count, Math.ceil((top + height) / rowHeightPx) + rowsAround)
  // By the end too: a list that has shrunk is drawn before the browser cuts its position down.
  return [Math.max(0, Math.min(Math.floor(top / rowHeightPx), end) - rowsAround), end]
}

/** The nearest position at which that row shows whole, below the head. */
export function scrollTopShowing(index: number, { scrollTop, clientHeight }: Element): number {
  return Math.min(index * rowHeightPx, Math.max(scrollTop, (index + 2) * rowHeightPx - clientHeight))
}
