import type { RuntimeItem } from '../../common/runtime/index.ts'
import { isRecord } from '../../lib/pure/records.ts'
import { MiB } from '../../lib/pure/sizes.ts'

/** The client shows no more of a text than this. */
export const itemTextLength = 200_000
/** Room for a screenshot of 6 MiB, in a message that the client still takes. */
const itemLimitBytes = 7 * MiB

/** An item too large for a message could never be listed again, so its texts and lists are cut until it fits. */
export function fitItem<Item extends RuntimeItem>(item: Item): Item {
  let fitted = item
  for (let length = itemTextLength; Buffer.byteLength(JSON.stringify(fitted)) > itemLimitBytes; length /= 4) {
    const { id, type, status } = item
    fitted = Object.assign({}, item, shorten(item, Math.ceil(length)), { id, type, status })
  }
  return fitted
}

function shorten(value: unknown, length: number): unknown {
  if (typeof value === 'string') return value.length > length ? `${value.slice(0, length)}…` : value
  if (Array.isArray(value)) return value.slice(0, length).map(member => shorten(member, length))
  if (!isRecord(value)) return value
  const members = Object.entries(value).slice(0, length)
  return Object.fromEntries(members.map(([key, member]) => [key.slice(0, length), shorten(member, length)]))
}

/** Keeps the start and the end, where the command and its failure usually stand. */
export function cutMiddle(text: string, limitBytes: number): string {
  const bytes = Buffer.from(text)
  if (bytes.length <= limitBytes) return text
  const headEnd = characterStart(bytes, Math.floor(limitBytes / 2), -1)
  const tailStart = characterStart(bytes, bytes.length - Math.floor(limitBytes / 2), 1)
  return `${bytes.subarray(0, headEnd)}\n[… ${tailStart - headEnd} bytes left out …]\n${bytes.subarray(tailStart)}`
}

function characterStart(bytes: Buffer, from: number, step: 1 | -1): number {
  let index = from
  while (((bytes[index] ?? 0) & 0xc0) === 0x80) index += step
  return index
}
