import type { Range } from '../map-element.ts'

/** Each block's rows, without those that are empty there. A block that holds both ends of an element lists it twice. */
export function splitRowsIntoBlocks<T extends Range>(rows: T[][], bpsPerBlock: number, blockCount: number): T[][][] {
  const blocks = Array.from({ length: blockCount }, () => new Map<T[], T[]>())
  for (const row of rows) {
    for (const element of row) {
      for (const index of blocksInRow(element, bpsPerBlock, blockCount)) {
        const block = blocks[index]
        block?.set(row, [...(block.get(row) ?? []), element])
      }
    }
  }
  return blocks.map(block => [...block.values()])
}

/** For what isn't stacked. One that wraps and ends on a block's edge is also listed, without width, after that edge. */
export function splitElementsIntoBlocks<T extends Range>(
  elements: readonly T[],
  bpsPerBlock: number,
  blockCount: number,
): T[][] {
  const blocks = Array.from({ length: blockCount }, (): T[] => [])
  for (const element of elements) {
    const { start, end } = element
    const touched = (from: number, to: number) => blocksBetween(from, to, bpsPerBlock, blockCount)
    const indices = start < end ? touched(start, end - 1) : [...touched(0, end), ...touched(start, Infinity)]
    for (const index of indices) blocks[index]?.push(element)
  }
  return blocks
}

function blocksInRow({ start, end }: Range, bpsPerBlock: number, blockCount: number): number[] {
  const touched = (from: number, to: number) => blocksBetween(from, to, bpsPerBlock, blockCount)
  if (start < end) return touched(start, end - 1)
  if (end < start) return [...touched(0, end - 1), ...touched(start, Infinity)]
  return [...touched(0, Infinity), ...(start === 0 ? [] : touched(start, start))]
}

/** The blocks from one position to another, both included. */
function blocksBetween(from: number, to: number, bpsPerBlock: number, blockCount: number): number[] {
  const first = Math.max(Math.floor(from / bpsPerBlock), 0)
  const last = Math.min(Math.floor(to / bpsPerBlock), blockCount - 1)
  return Array.from({ length: last - first + 1 }, (_, offset) => first + offset)
}
