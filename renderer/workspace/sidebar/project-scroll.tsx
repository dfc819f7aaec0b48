import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { useStore } from '../../base/index.ts'
import type { SidebarPreferencesStore, SidebarView } from './sidebar-preferences-store.ts'

interface ProjectScrollProps {
  preferences: SidebarPreferencesStore
  view: SidebarView
  /** Where search results stand isn't stored, and the list goes back afterwards. */
  filtered: boolean
  children: ReactNode
}

export function ProjectScroll({ preferences, view, filtered, children }: ProjectScrollProps) {
  const list = useRef<HTMLDivElement>(null)
  const ready = useStore(preferences, state => state.ready)
  useLayoutEffect(() => {
    if (!list.current || !ready || filtered) return
    return keepScrollPosition(list.current, preferences.state.value.scroll[view], top =>
      preferences.setScroll(view, top),
    )
  }, [preferences, ready, view, filtered])

  return (
    <div ref={list} className="vrd-projects-scroll">
      <div>{children}</div>
    </div>
  )
}

/** The list grows as its sessions arrive, so it is moved until it reaches `target` or the user takes over. */
function keepScrollPosition(list: HTMLElement, target: number, onScrolled: (top: number) => void): () => void {
  const listening = new AbortController()
  const options = { signal: listening.signal, passive: true }
  const sizes = new ResizeObserver(approach)
  let isApproaching = true

  function arrive() {
    isApproaching = false
    sizes.disconnect()
  }

  function approach() {
    list.scrollTop = target
    if (list.scrollHeight - list.clientHeight >= target) arrive()
  }

  // It also reports the size that the list has now, before that is painted.
  for (const content of list.children) sizes.observe(content)
  for (const type of ['wheel', 'touchstart', 'pointerdown', 'keydown']) list.addEventListener(type, arrive, options)
  list.addEventListener('scroll', () => !isApproaching && onScrolled(Math.max(0, list.scrollTop)), options)
  return () => {
    sizes.disconnect()
    listening.abort()
  }
}
