import { clamp } from '../../../lib/pure/clamp.ts'

/**
 * Lets a passage be selected from margin to margin. Each run of text is placed by itself, so left alone the browser takes
 * a pointer between two runs for one at the end of the page, and selects all up to there.
 */
export function selectAcrossGaps(layer: HTMLElement): void {
  const gaps = document.createElement('div')
  gaps.className = 'vrd-pdf-gaps'
  layer.prepend(gaps)

  layer.addEventListener('mousedown', ({ button, target, clientX, clientY }) => {
    const selection = getSelection()
    if (button !== 0 || !selection) return
    const beganInGap = target === gaps
    const start = beganInGap && findCaret(layer, clientX, clientY)
    if (start) selection.collapse(start.offsetNode, start.offset)

    const drag = new AbortController()
    const { signal } = drag
    document.addEventListener('mouseup', () => drag.abort(), { signal })
    document.addEventListener(
      'mousemove',
      ({ buttons, target, clientX, clientY }) => {
        // Where the selected text itself was dragged away, its release was never told.
        if (buttons === 0) return drag.abort()
        const over = target instanceof Element && target.closest<HTMLElement>('.vrd-pdf-text')
        // Over text the browser goes on with what it began itself, such as selecting by words.
        if (!over || !(beganInGap || target.matches('.vrd-pdf-gaps'))) return
        const end = findCaret(over, clientX, clientY)
        if (end && selection.anchorNode) selection.extend(end.offsetNode, end.offset)
      },
      { signal },
    )
  })
}

/** The place in the text that is nearest to the point, and rather on its line than above or below it. */
function findCaret(layer: HTMLElement, x: number, y: number): CaretPosition | null {
  let nearest: [x: number, y: number] = [x, y]
  let leastDistance = Number.POSITIVE_INFINITY
  for (const run of layer.querySelectorAll('span')) {
    const { left, right, top, bottom } = run.getBoundingClientRect()
    const inset = Math.min(right - left, bottom - top) / 4
    const inside: [number, number] = [clamp(x, left + 0.5, right - 0.5), clamp(y, top + inset, bottom - inset)]
    const distance = Math.abs(inside[0] - x) + 10 * Math.abs(inside[1] - y)
    if (distance < leastDistance) [leastDistance, nearest] = [distance, inside]
  }
  return document.caretPositionFromPoint(...nearest)
}
