import type { MeasuredRow } from '../../../common/collaboration/index.ts'

/** A message, or a tool's result. */
export interface ListedRow {
  message_id: string
}

const estimatedHeightPx = 110
const versions = new WeakMap<ListedRow, string>()

/** FNV-1a of its JSON text: a message that has changed is measured again. */
export function messageLayoutVersion(message: ListedRow): string {
  let version = versions.get(message)
  if (version === undefined) {
    const text = JSON.stringify(message)
    let hash = 2166136261
    for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
    version = (hash >>> 0).toString(36)
    versions.set(message, version)
  }
  return version
}

/** The top of each row, and last the bottom of the list. A height holds for the content and the width that it was measured at. */
export function rowOffsets(messages: ListedRow[], heights: Map<string, MeasuredRow>, width: number): number[] {
  const offsets = [0]
  let top = 0
  for (const message of messages) {
    const measured = heights.get(message.message_id)
    const holds = measured && measured.version === messageLayoutVersion(message) && Math.abs(measured.width - width) < 1
    top += holds ? measured.height : estimatedHeightPx
    offsets.push(top)
  }
  return offsets
}

/** The row that contains the position. */
export function offsetIndexAt(offsets: number[], position: number): number {
  return Math.max(
    0,
    offsets.findLastIndex((offset, index) => offset <= position && index < offsets.length - 1),
  )
}

/** The message that takes the place of one that has left the list: the next below it, else the nearest above. */
export function successorOf(id: string, before: ListedRow[], now: ListedRow[]): string | undefined {
  if (now.some(message => message.message_id === id)) return id
  const listed = new Set(now.map(message => message.message_id))
  const ids = before.map(message => message.message_id)
  const place = ids.indexOf(id)
  return [...ids.slice(place + 1), ...ids.slice(0, place).reverse()].find(other => listed.has(other))
}
