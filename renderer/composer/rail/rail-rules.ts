/*
 * Holds the rail's rules as pure functions: what a card says, which message is being read, and
 * where a card fits. `cardMaxWidth` has to be applied before the card is measured, since
 * `placeCard` takes the final size.
 */
import type { TranscriptEntry } from '../../../common/questions/index.ts'
import { clamp } from '../../../lib/pure/clamp.ts'

const excerptLength = 180
const readingLinePx = 32
const marginPx = 8

export function excerptOf({ kind, text, attachments = [], images = [] }: TranscriptEntry): string {
  if (kind === 'hitl') return text
  // Collapsing comes before the length check, so line breaks and runs of spaces don't use up the
  // 180 characters.
  const line = text.replace(/\s+/g, ' ').trim()
  if (line) return line.length > excerptLength ? `${line.slice(0, excerptLength)}…` : line
  const namesOf = (files: { name: string }[]) => files.map(({ name }) => name).join('、')
  if (attachments.length > 0) return `附件消息：${namesOf(attachments)}`
  return images.length > 0 ? `图片消息：${namesOf(images)}` : '附件消息'
}

type Scroll = Pick<Element, 'scrollTop' | 'scrollHeight' | 'clientHeight'>

/** The index of the message that is being read. Their tops rise, and only a few are asked for. */
export function findCurrent(
  count: number,
  topOf: (index: number) => number,
  { scrollTop, scrollHeight, clientHeight }: Scroll,
): number {
  // Near the end the last message may be too short for its top to reach the reading line, so it is
  // chosen outright.
  if (scrollHeight - clientHeight - scrollTop <= 4) return count - 1
  let low = 0
  let high = count - 1
  while (low < high) {
    // Rounding up is needed: with low 0 and high 1, rounding down would give 0 and `low = middle`
    // would loop forever.
    const middle = Math.ceil((low + high) / 2)
    if (topOf(middle) <= scrollTop + readingLinePx) low = middle
    else high = middle - 1
  }
  return low
}

type Size = { width: number; height: number }

export function cardMaxWidth(markerLeft: number, windowWidth: number): number {
  // A marker at 400 in a 640 px window allows 384; one at 100 would allow 84 and gets 120.
  return clamp(markerLeft - 2 * marginPx, 120, windowWidth - 3 * marginPx)
}

/** Left of the marker, and inside the window. */
export function placeCard(marker: { left: number; middle: number }, card: Size, window: Size) {
  return {
    left: clamp(marker.left - card.width - marginPx, marginPx, window.width - card.width - marginPx),
    top: clamp(marker.middle - card.height / 2, marginPx, window.height - card.height - marginPx),
  }
}
