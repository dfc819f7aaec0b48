import type { ScrollView } from '../../base/index.ts'

/** The end is exclusive. */
export type Span = [start: number, end: number]

export const rowHeightPx = 28
/** The view is followed in steps of this size, and as much again is drawn around it. */
export const stepPx = 280

const cell = { paddingPx: 24, letterPx: 8.5, widestPx: 4000 }

/** Where each column begins, and last where the table ends. Guessed from the letters, so nothing has to be drawn. */
export function columnEdgesOf(rows: string[][]): number[] {
  const letters: number[] = []
  for (const row of rows) {
    row.forEach((field, column) => {
      const wideLetters = field.match(/[^\0-\u10ff]/g)?.length ?? 0
      letters[column] = Math.max(letters[column] ?? 1, field.length + wideLetters)
    })
  }
  const edges = [0]
  let edge = 0
  for (const count of letters) {
    edge += Math.min(cell.widestPx, cell.paddingPx + Math.ceil(count * cell.letterPx))
    edges.push(edge)
  }
  return edges
}

export function rowsNear({ top, height }: ScrollView): Span {
  return [Math.max(0, Math.floor((top - stepPx) / rowHeightPx)), Math.ceil((top + height + 2 * stepPx) / rowHeightPx)]
}

export function columnsNear({ left, width }: ScrollView, edges: number[]): Span {
  const start = edges.findLastIndex(edge => edge <= left - stepPx)
  const end = edges.findIndex(edge => edge >= left + width + 2 * stepPx)
  return [Math.max(0, start), end < 0 ? edges.length - 1 : end]
}
