/** One character near a pane's top edge. Text keeps its place through a rewrap, where a block's top edge wouldn't. */
export interface TextAnchor {
  range: Range
  /** From the pane's top edge, when it was captured. */
  offset: number
}

const probeRowsPx = [8, 24, 40]
const probeColumns = [0.2, 0.5, 0.8]
const topBandPx = 64

export function isLaidOut(element: Element): boolean {
  return element.getClientRects().length > 0
}

export function captureTextAnchor(pane: HTMLElement): TextAnchor | undefined {
  if (pane.clientHeight === 0 || !isLaidOut(pane)) return undefined
  const box = pane.getBoundingClientRect()
  for (const row of probeRowsPx.filter(distance => distance < pane.clientHeight)) {
    for (const column of probeColumns) {
      const range = characterAt(box.left + box.width * column, box.top + row)
      const rect = range && textAnchorRect(pane, range)
      if (range && rect && overlapsTopBand(rect, box)) return { range, offset: rect.top - box.top }
    }
  }
  return undefined
}

/** Nothing for text that has left the pane or can't be seen. */
function textAnchorRect(pane: HTMLElement, range: Range): DOMRect | undefined {
  const text = range.startContainer
  // When its text is removed, a range doesn't break: it collapses onto the parent.
  if (!(text instanceof Text) || !text.isConnected || !pane.contains(text)) return undefined
  if (!text.parentElement || text.parentElement.closest('[hidden], details:not([open])')) return undefined
  const [rect] = range.getClientRects()
  return rect?.height ? rect : undefined
}

/** How far the anchor has moved down since it was captured. */
export function textAnchorShift(pane: HTMLElement, anchor: TextAnchor | undefined): number | undefined {
  const rect = anchor && textAnchorRect(pane, anchor.range)
  return anchor && rect && rect.top - pane.getBoundingClientRect().top - anchor.offset
}

function characterAt(x: number, y: number): Range | undefined {
  const { node, offset = 0 } = caretAt(x, y)
  if (!(node instanceof Text) || node.data.trim() === '') return undefined
  const start = Math.min(offset, node.length - 1)
  const range = document.createRange()
  range.setStart(node, start)
  range.setEnd(node, start + 1)
  return range
}

function caretAt(x: number, y: number): { node?: Node; offset?: number } {
  if (typeof document.caretPositionFromPoint === 'function') {
    const caret = document.caretPositionFromPoint(x, y)
    return { node: caret?.offsetNode, offset: caret?.offset }
  }
  const caret = document.caretRangeFromPoint(x, y)
  return { node: caret?.startContainer, offset: caret?.startOffset }
}

function overlapsTopBand(rect: DOMRect, pane: DOMRect): boolean {
  const bandBottom = pane.top + Math.min(topBandPx, pane.height)
  return rect.bottom > pane.top && rect.top < bandBottom && rect.right > pane.left && rect.left < pane.right
}
