/*
 * Ties the scroll positions of the active file to the documents' stored view. Positions are kept
 * under the path and a view kind, so `a.md` scrolled as a document has the key `a.md:document`.
 * The effect starts again when the path, the version or the visibility changes, and its cleanup is
 * whatever `keepScrollPositions` returns.
 */
import { type RefObject, useEffect } from 'react'
import { keepScrollPositions, useStore } from '../../base/index.ts'
import { type DocumentStore, selectActiveTab } from './document-store.ts'

const scrollers = Object.entries({
  document: '.vrd-rendered-file',
  pdf: '.vrd-pdf-scroll',
  image: '.vrd-local-image-viewport',
  table: '.vrd-table-scroll',
  text: '.vrd-large-text',
})

/** Remembers where each file was scrolled to, and goes back there when it is shown again. */
export function useScrollMemory(documents: DocumentStore, area: RefObject<HTMLElement | null>, visible: boolean): void {
  // An empty path while loading switches the effect off, so nothing is recorded for a file that
  // isn't shown yet.
  const path = useStore(documents, ({ activePath, phase }) => (phase === 'loading' ? '' : activePath))
  const version = useStore(documents, state => selectActiveTab(state)?.version)

  useEffect(() => {
    const region = area.current
    if (!region || !visible || !path || version === undefined) return
    return keepScrollPositions({
      region,
      scrollers: Object.fromEntries(scrollers.map(([kind, selector]) => [`${path}:${kind}`, selector])),
      stored: documents.view.scroll,
      // Reads the stored view anew on each call, so positions saved since the effect began aren't
      // lost in the copy.
      remember: (key, position) => documents.remember({ scroll: { ...documents.view.scroll, [key]: position } }),
      isReady: () => region.querySelector(`[data-previewed-path="${CSS.escape(path)}"]`) !== null,
      mostAttempts: 50,
    })
  }, [documents, area, visible, path, version])
}
