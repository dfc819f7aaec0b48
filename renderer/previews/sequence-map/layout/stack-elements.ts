/*
 * Sorts ranges by start, then end, and packs them greedily into rows, so that a newcomer need only
 * be compared with a row's first and last members.
 */
import type { Range } from '../map-element.ts'

/** Puts each element into the first row where it overlaps nothing. */
export function stackElements<T extends Range>(elements: readonly T[], seqLength: number): T[][] {
  const rows: T[][] = []
  for (const element of elements.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
    const row = rows.find(candidate => accepts(candidate, element, seqLength))
    if (row) row.push(element)
    else rows.push([element])
  }
  return rows
}

function accepts(row: Range[], { start, end }: Range, seqLength: number): boolean {
  const [first] = row
  const last = row.at(-1)
  if (!first || !last || start === end) return false
  // When the last member crosses the origin or goes all the way round, its end is counted on past
  // the origin.
  if (last.end <= last.start) return last.end + seqLength <= start
  return start < end ? last.end <= start : last.end < start && end < first.start
}
