import type { TimelineScroll } from '../../timeline/index.ts'

const fadeMs = 1800

/** Waits a frame, since the page that holds the item may have been loaded only just now. */
export function jumpToItem(scroll: TimelineScroll, itemId: string): void {
  requestAnimationFrame(() => {
    // The item's turn is drawn by this first jump, and only then does the item have a size.
    if (scroll.jumpToMessage(itemId)) requestAnimationFrame(() => highlight(scroll, itemId))
  })
}

function highlight(scroll: TimelineScroll, itemId: string): void {
  const item = scroll.content.current?.querySelector(`[data-timeline-item-id="${CSS.escape(itemId)}"]`)
  if (!item) return
  item.scrollIntoView({ block: 'center' })
  scroll.preserveHistory()
  item.animate({ backgroundColor: ['var(--vrd-color-accent-soft)', 'transparent'] }, fadeMs)
}
