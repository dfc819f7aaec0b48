/** Calls `look` after each scroll and each change of size, until the returned function is called. */
export function watchScroller(scroller: HTMLElement, look: () => void): () => void {
  const sizes = new ResizeObserver(look)
  sizes.observe(scroller)
  scroller.addEventListener('scroll', look, { passive: true })
  return () => {
    sizes.disconnect()
    scroller.removeEventListener('scroll', look)
  }
}
