import { type RefObject, useEffect } from 'react'
import { useStore } from '../../base/index.ts'
import { type DocumentStore, selectActiveTab } from './document-store.ts'
import type { FileWorkspaceView } from './workspace-view.ts'

const scrollers = Object.entries({
  document: '.vrd-rendered-file',
  pdf: '.vrd-pdf-scroll',
  image: '.vrd-local-image-viewport',
  table: '.vrd-table-scroll',
  text: '.vrd-large-text',
})

const attempts = { least: 3, most: 50, intervalMs: 100 }

/** Remembers where each file was scrolled to, and goes back there when it is shown again. */
export function useScrollMemory(documents: DocumentStore, area: RefObject<HTMLElement | null>, visible: boolean): void {
  const path = useStore(documents, ({ activePath, phase }) => (phase === 'loading' ? '' : activePath))
  const version = useStore(documents, state => selectActiveTab(state)?.version)

  useEffect(() => {
    const element = area.current
    if (!element || !visible || !path || version === undefined) return
    const restore = restoreScroll(element, path, documents.view.scroll)

    function record({ target }: Event) {
      if (!restore.signal.aborted || !(target instanceof Element)) return
      const [kind] = scrollers.find(([, selector]) => target.matches(selector)) ?? []
      const position = { top: Math.max(0, target.scrollTop), left: Math.max(0, target.scrollLeft) }
      if (kind) documents.remember({ scroll: { ...documents.view.scroll, [`${path}:${kind}`]: position } })
    }

    element.addEventListener('scroll', record, { capture: true })
    return () => {
      restore.abort()
      element.removeEventListener('scroll', record, { capture: true })
    }
  }, [documents, area, visible, path, version])
}

/** Content may take a while to reach its height, so it tries until that is ready or the user takes over. */
function restoreScroll(area: HTMLElement, path: string, scroll: FileWorkspaceView['scroll']): AbortController {
  const restore = new AbortController()
  let made = 0

  function attempt() {
    for (const [kind, selector] of scrollers) {
      const position = scroll[`${path}:${kind}`]
      if (position) area.querySelector(selector)?.scrollTo(position)
    }
    made++
    const isReady = area.querySelector(`[data-previewed-path="${CSS.escape(path)}"]`)
    if (made >= attempts.most || (made >= attempts.least && isReady)) restore.abort()
  }

  const timer = setInterval(attempt, attempts.intervalMs)
  restore.signal.addEventListener('abort', () => clearInterval(timer))
  for (const event of ['wheel', 'pointerdown', 'keydown']) {
    area.addEventListener(event, () => restore.abort(), { capture: true, passive: true, signal: restore.signal })
  }
  if (scrollers.some(([kind]) => scroll[`${path}:${kind}`])) attempt()
  else restore.abort()
  return restore
}
