import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'

interface ScrollKeeper<Anchor> {
  viewport: RefObject<HTMLElement | null>
  capture: () => Anchor
  restore: (anchor: Anchor) => void
}

const leastGutterPx = 12

/**
 * The composer floats over the end of the conversation. This tells the styles how much room to keep free for it,
 * and how wide the scroll bar beside it is. Returns the ref for the composer's host.
 */
export function useComposerHeight<Anchor>(scroll: ScrollKeeper<Anchor>, active: boolean) {
  const host = useRef<HTMLDivElement>(null)
  const { viewport: viewportRef } = scroll

  const measure = useEffectEvent((viewport: HTMLElement, { style }: HTMLElement) => {
    if (viewport.clientHeight === 0) return
    const sizes = Object.entries({
      '--vrd-composer-height': `${host.current?.getBoundingClientRect().height ?? 0}px`,
      '--vrd-conversation-gutter': `${Math.max(leastGutterPx, viewport.offsetWidth - viewport.clientWidth)}px`,
    })
    if (sizes.every(([name, size]) => style.getPropertyValue(name) === size)) return
    const anchor = scroll.capture()
    for (const [name, size] of sizes) style.setProperty(name, size)
    scroll.restore(anchor)
  })

  useLayoutEffect(() => {
    const viewport = viewportRef.current
    const workspace = viewport?.closest<HTMLElement>('.vrd-chat-workspace')
    if (!active || !viewport || !workspace) return
    measure(viewport, workspace)
    const observer = new ResizeObserver(() => measure(viewport, workspace))
    observer.observe(viewport, { box: 'border-box' })
    if (host.current) observer.observe(host.current)
    return () => observer.disconnect()
  }, [viewportRef, active])

  return host
}
