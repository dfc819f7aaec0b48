import { type RefObject, useEffect } from 'react'
import { useStore } from '../../base/index.ts'
import { type ListingState, selectPath } from '../listing/listing-store.ts'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import { selectActiveTab } from '../previews/preview-tabs-store.ts'
import type { ViewMemory } from './view-memory.ts'

const attempts = { count: 10, intervalMs: 100 }

const previewParts = Object.entries({
  preview: '.vrd-drive-preview-content',
  pdf: '.vrd-drive-preview .vrd-pdf-scroll',
  image: '.vrd-drive-preview .vrd-local-image-viewport',
  'table-content': '.vrd-drive-preview .vrd-table-scroll',
  text: '.vrd-drive-preview :is(.vrd-large-text, .vrd-binary-preview)',
})

interface Scroller {
  key: string
  selector: string
  restoresLeft: boolean
}

export function selectListingKey(state: ListingState): string {
  const ids = selectPath(state).map(({ id }) => id)
  return `table:${state.scope}:${state.recycled ? 'recycled' : 'active'}:${ids.join('/')}`
}

/** Each folder and each preview comes back where it was scrolled to. */
export function useScrollMemory(page: DrivePageStore, region: RefObject<HTMLElement | null>, active: boolean): void {
  const listingKey = useStore(page.listing, selectListingKey)
  const previewId = useStore(page.previews, state => state.activeId)
  const hasContent = useStore(page.previews, state => selectActiveTab(state)?.file !== undefined)

  // biome-ignore lint/correctness/useExhaustiveDependencies: a preview can only be scrolled once its content is there.
  useEffect(() => {
    if (!active || !region.current) return
    const scrollers: Scroller[] = previewId
      ? previewParts.map(([part, selector]) => ({ key: `preview:${previewId}:${part}`, selector, restoresLeft: true }))
      : [{ key: listingKey, selector: '.vrd-drive-rows', restoresLeft: false }]
    return keepPositions(region.current, scrollers, page.memory)
  }, [page, region, active, listingKey, previewId, hasContent])
}

function keepPositions(region: HTMLElement, scrollers: Scroller[], memory: ViewMemory): () => void {
  // Content that is still growing stops short of the stored place. That mustn't be taken for the user's wish.
  const reached = new Map<Element, string>()
  const placeOf = (element: Element) => `${element.scrollTop} ${element.scrollLeft}`
  let made = 0
  let frame = requestAnimationFrame(restore)
  let timer: number | undefined

  function restore() {
    for (const { key, selector, restoresLeft } of scrollers) {
      const position = memory.view.scroll[key]
      const element = region.querySelector(selector)
      if (!position || !element) continue
      element.scrollTo(restoresLeft ? position : { top: position.top })
      reached.set(element, placeOf(element))
    }
    if (++made === attempts.count) return
    timer = window.setTimeout(() => {
      frame = requestAnimationFrame(restore)
    }, attempts.intervalMs)
  }

  function record({ target }: Event) {
    if (!(target instanceof Element) || reached.get(target) === placeOf(target)) return
    reached.delete(target)
    const key = scrollers.find(({ selector }) => target.matches(selector))?.key
    if (key) memory.rememberScroll(key, { top: Math.max(0, target.scrollTop), left: Math.max(0, target.scrollLeft) })
  }

  region.addEventListener('scroll', record, { capture: true })
  return () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    region.removeEventListener('scroll', record, { capture: true })
  }
}
