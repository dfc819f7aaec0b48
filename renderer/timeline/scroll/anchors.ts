import { captureTextAnchor, type TextAnchor, textAnchorShift } from '../../base/index.ts'
import { childrenWithin } from './children-within.ts'
import { waitingTurnOf } from './near-turns.ts'

/** What is being read, and where on the screen it stands. */
export interface ReadingPlace {
  element: Element
  /** Finds the place again when the element has been drawn anew. */
  itemId?: string
  /** From the viewport's top edge. */
  offset: number
  text?: TextAnchor
}

const candidates = '[data-timeline-item-id], .vrd-process-group > summary, .vrd-stream-item :is(p, li, pre, img)'

/** Without its text, which `readTextOf` finds. */
export function captureReadingPlace(viewport: HTMLElement, content: HTMLElement): ReadingPlace | undefined {
  const { top } = viewport.getBoundingClientRect()
  const bottom = top + viewport.clientHeight
  let element: Element | undefined
  // This runs for every token and every scroll, so it measures no further than it has to.
  for (const candidate of candidatesIn(childrenWithin(content, top, bottom), viewport)) {
    const box = candidate.getBoundingClientRect()
    if (box.height === 0 || box.bottom <= top || box.top >= bottom) continue
    element = candidate
    if (box.top >= top) break
  }
  if (!element) return undefined
  return {
    element,
    itemId: element.closest<HTMLElement>('[data-timeline-item-id]')?.dataset.timelineItemId,
    offset: element.getBoundingClientRect().top - top,
  }
}

function* candidatesIn(turns: Element[], viewport: Element): Iterable<Element> {
  for (const turn of turns) {
    for (const element of waitingTurnOf(turn) ? [turn] : turn.querySelectorAll(candidates)) {
      const shown = visibleAnchorOf(element, viewport)
      if (shown) yield shown
    }
  }
}

export function readTextOf(viewport: HTMLElement): TextAnchor | undefined {
  const text = captureTextAnchor(viewport)
  // That line stays at the top while older turns come in below it.
  return text?.range.startContainer.parentElement?.closest('.vrd-history-status') ? undefined : text
}

/** How far the place has moved down. Its text counts before its block, which may have grown above the read line. */
export function driftOf({ element, itemId, offset, text }: ReadingPlace, viewport: HTMLElement): number {
  const textDrift = textAnchorShift(viewport, text)
  if (textDrift !== undefined) return textDrift
  const target = viewport.contains(element) ? element : itemId && revealTimelineAnchor(viewport, itemId)
  const shown = target && visibleAnchorOf(target, viewport)
  return shown ? shown.getBoundingClientRect().top - viewport.getBoundingClientRect().top - offset : 0
}

/** What stands for the element on the screen: itself, or the summary of the outermost disclosure that hides it. */
function visibleAnchorOf(element: Element, viewport: Element): Element | undefined {
  const closed = disclosuresAround(element, viewport).findLast(({ open }) => !open)
  return closed ? (closed.querySelector(':scope > summary') ?? undefined) : element
}

/** Opens whatever hides the item, except a process group: only the user opens those. Returns where to scroll to. */
export function revealTimelineAnchor(root: Element, itemId: string): Element | undefined {
  const element = root.querySelector(`[data-timeline-item-id="${CSS.escape(itemId)}"]`)
  if (!element) return undefined
  const waitingTurn = waitingTurnOf(element)
  if (waitingTurn) return waitingTurn
  const group = element.closest('details[data-manual-expand="true"]:not([open])')
  if (group) return group.querySelector(':scope > summary') ?? undefined
  for (const disclosure of [...disclosuresAround(element, root), element.querySelector('details')]) {
    if (disclosure) disclosure.open = true
  }
  return element
}

/** Innermost first. */
function disclosuresAround(element: Element, root: Element): HTMLDetailsElement[] {
  const nearest = element.parentElement?.closest('details')
  return nearest && root.contains(nearest) ? [nearest, ...disclosuresAround(nearest, root)] : []
}
