import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'

interface SeenRow {
  row: Element
  /** In the scrolled content, so that a scroll in between doesn't count. */
  top: number
}

/**
 * Keeps the rows that are being read in place while others move past them. The browser's own anchoring fails here:
 * React inserts anew each row that another has passed, and a row that has jumped to the top takes the view along.
 */
export function useReadingPlace(list: RefObject<HTMLElement | null>): void {
  const seen = useRef<SeenRow[]>([])

  useEffect(() => {
    const element = list.current
    const note = () => {
      if (element?.clientHeight) seen.current = firstRowsInView(element)
    }
    element?.addEventListener('scroll', note, { passive: true })
    return () => element?.removeEventListener('scroll', note)
  }, [list])

  useLayoutEffect(() => {
    const element = list.current
    if (!element?.clientHeight) return
    const staying = seen.current.filter(({ row }) => row.isConnected)
    const shifts = staying.map(({ row, top }) => topIn(element, row) - top)
    // Of the two rows, one may itself have jumped elsewhere: the other has moved less.
    const [shift = 0] = shifts.toSorted((a, b) => Math.abs(a) - Math.abs(b))
    if (Math.abs(shift) > 0.5) element.scrollTop += shift
    seen.current = firstRowsInView(element)
  })
}

/** None at the very top, where what is new pushes the rows down, and is seen. */
function firstRowsInView(list: HTMLElement): SeenRow[] {
  if (list.scrollTop < 2) return []
  const rows = [...list.querySelectorAll(':scope > .vrd-row')]
  const edge = list.getBoundingClientRect().top
  const first = rows.findIndex(row => row.getBoundingClientRect().bottom > edge)
  return first < 0 ? [] : rows.slice(first, first + 2).map(row => ({ row, top: topIn(list, row) }))
}

function topIn(list: HTMLElement, row: Element): number {
  return row.getBoundingClientRect().top - list.getBoundingClientRect().top + list.scrollTop
}
