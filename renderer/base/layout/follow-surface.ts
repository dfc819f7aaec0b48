// For an empty element over which the desktop lays a web page.

export interface SurfaceBounds {
  x: number
  y: number
  width: number
  height: number
}

/** The part of the element that lies in the window. */
export function boundsInWindow(surface: Element): SurfaceBounds {
  const { left, top, width, height } = surface.getBoundingClientRect()
  const x = Math.max(0, left)
  const y = Math.max(0, top)
  return {
    x,
    y,
    width: Math.max(0, Math.min(width, innerWidth - x)),
    height: Math.max(0, Math.min(height, innerHeight - y)),
  }
}

/** Measures in the next frame and after whatever may move or cover the element, and reports what differs from before. */
export function followSurface<Measured>(
  surface: Element,
  { measure, report }: { measure: () => Measured; report: (measured: Measured) => void },
  signal: AbortSignal,
): void {
  let reported = ''
  let frame = 0
  const compare = () => {
    frame = 0
    const measured = measure()
    if (JSON.stringify(measured) !== reported) report(measured)
    reported = JSON.stringify(measured)
  }
  const schedule = () => {
    frame ||= requestAnimationFrame(compare)
  }

  const sizes = new ResizeObserver(schedule)
  const changes = new MutationObserver(schedule)
  sizes.observe(surface)
  changes.observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ['class', 'style', 'open', 'hidden'],
  })
  for (const name of ['scroll', 'toggle', 'resize']) window.addEventListener(name, schedule, { capture: true, signal })
  signal.addEventListener('abort', () => {
    sizes.disconnect()
    changes.disconnect()
    cancelAnimationFrame(frame)
  })
  schedule()
}
