import { type KeyboardEvent, type RefObject, useEffect, useEffectEvent, useRef, type WheelEvent } from 'react'

const aheadPx = 96

export interface ListPaging {
  hasMore: boolean
  loading: boolean
  /** Changes with the cursors and the search. */
  pageKey: string
  onMore: () => Promise<unknown>
}

/** Asks for the next page when the list's end comes near: once for each page by itself, and again when the user pushes on. */
export function useListPaging(list: RefObject<HTMLElement | null>, { hasMore, loading, pageKey, onMore }: ListPaging) {
  const sentinel = useRef<HTMLParagraphElement>(null)
  const isNear = useRef(false)
  const triedKey = useRef<string>(undefined)

  function tryNextPage({ again = false } = {}): void {
    if (!hasMore || !isNear.current || loading || (!again && triedKey.current === pageKey)) return
    triedKey.current = pageKey
    // The page shows the failure.
    onMore().catch(() => {})
  }

  const onSight = useEffectEvent((near: boolean) => {
    isNear.current = near
    if (near) tryNextPage()
    else triedKey.current = undefined
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new observer reports at once whether the end is still near.
  useEffect(() => {
    const options = { root: list.current, rootMargin: `0px 0px ${aheadPx}px` }
    const observer = new IntersectionObserver(entries => onSight(entries.at(-1)?.isIntersecting ?? false), options)
    if (sentinel.current) observer.observe(sentinel.current)
    return () => observer.disconnect()
  }, [list, hasMore, loading, pageKey])

  const pushOn = () => tryNextPage({ again: true })
  return {
    sentinel,
    handlers: {
      onWheel: ({ deltaY }: WheelEvent) => deltaY > 0 && pushOn(),
      onKeyDown: ({ key }: KeyboardEvent) => ['ArrowDown', 'PageDown', 'End'].includes(key) && pushOn(),
      onTouchEnd: pushOn,
    },
  }
}
