import { clamp } from '../../../lib/pure/clamp.ts'
import { captureTextAnchor, isLaidOut, type TextAnchor, textAnchorShift } from './text-anchor.ts'

/** What is being read in a scrolled pane, in three degrees of precision: a character, a block, the scroll offset. */
export interface PanePosition {
  pane: HTMLElement
  scrollTop: number
  scrollLeft: number
  text?: TextAnchor
  block?: BlockAnchor
}

interface BlockAnchor {
  element: Element
  /** How far down the block the read point lies, from 0 to 1. */
  fraction: number
  /** Of that point, from the pane's top edge. */
  offset: number
}

const probeLinePx = 16
/** These grow with the pane's width, so a point in them is a share of their height. */
const scalingBlocks = '.vrd-pdf-sheet, img'
const blocks = `${scalingBlocks}, tr, p, li, pre, h1, h2, h3, h4, [data-timeline-item-id]`

/** Does all the searching, so that restoring is cheap enough for every frame of a drag. */
export function capturePanePosition(pane: HTMLElement): PanePosition {
  const { scrollTop, scrollLeft } = pane
  return { pane, scrollTop, scrollLeft, text: captureTextAnchor(pane), block: captureBlock(pane) }
}

export function restorePanePosition({ pane, scrollTop, scrollLeft, text, block }: PanePosition): void {
  if (!pane.isConnected || pane.clientHeight === 0) return
  const shift = textAnchorShift(pane, text) ?? blockShift(pane, block)
  pane.scrollTop = shift === undefined ? scrollTop : pane.scrollTop + shift
  pane.scrollLeft = scrollLeft
}

function captureBlock(pane: HTMLElement): BlockAnchor | undefined {
  const box = pane.getBoundingClientRect()
  const line = box.top + Math.min(probeLinePx, pane.clientHeight / 2)
  const element = findBlock(pane, box, line)
  if (!element) return undefined
  const { top, height } = element.getBoundingClientRect()
  const fraction = element.matches(scalingBlocks) ? clamp((line - top) / height, 0, 1) : 0
  return { element, fraction, offset: top + height * fraction - box.top }
}

function findBlock(pane: HTMLElement, box: DOMRect, line: number): Element | undefined {
  let firstWithin: Element | undefined
  for (const element of pane.querySelectorAll(blocks)) {
    const { top, bottom, height } = element.getBoundingClientRect()
    if (height === 0) continue
    if (top <= line && bottom > line) return element
    if (top >= box.top && top < box.bottom) firstWithin ??= element
  }
  return firstWithin
}

function blockShift(pane: HTMLElement, block: BlockAnchor | undefined): number | undefined {
  if (!block || !pane.contains(block.element) || !isLaidOut(block.element)) return undefined
  const { top, height } = block.element.getBoundingClientRect()
  return top + height * block.fraction - pane.getBoundingClientRect().top - block.offset
}
