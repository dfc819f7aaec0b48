/*
 * Remembers scroll offsets under keys that name what is on show. With an active preview its
 * possible scrollers are watched, otherwise the rows of the listing. Stored offsets come from
 * page.memory, and new ones go back there through rememberScroll.
 */
import { type RefObject, useEffect } from 'react'
import { keepScrollPositions, useStore } from '../../base/index.ts'
import { type ListingState, selectPath } from '../listing/listing-store.ts'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import { selectActiveTab } from '../previews/preview-tabs-store.ts'

/**
 * The names on the left become part of the stored keys, so renaming one loses the offsets kept
 * under it.
 */
const previewParts = Object.entries({
  preview: '.vrd-drive-preview-content',
  pdf: '.vrd-drive-preview .vrd-pdf-scroll',
  image: '.vrd-drive-preview .vrd-local-image-viewport',
  'table-content': '.vrd-drive-preview .vrd-table-scroll',
  text: '.vrd-drive-preview .vrd-large-text',
})

/**
 * Scope "owned" with folders a and b open gives "table:owned:active:a/b". The recycled listing has
 * its own key, so the two don't share an offset.
 */
export function selectListingKey(state: ListingState): string {
  const ids = selectPath(state).map(({ id }) => id)
  return `table:${state.scope}:${state.recycled ? 'recycled' : 'active'}:${ids.join('/')}`
}

/** Each folder and each preview comes back where it was scrolled to. */
export function useScrollMemory(page: DrivePageStore, area: RefObject<HTMLElement | null>, active: boolean): void {
  const listingKey = useStore(page.listing, selectListingKey)
  const previewId = useStore(page.previews, state => state.activeId)
  const hasContent = useStore(page.previews, state => selectActiveTab(state)?.file !== undefined)

  // biome-ignore lint/correctness/useExhaustiveDependencies: a preview can only be scrolled once its content is there.
  useEffect(() => {
    const region = area.current
    if (!active || !region) return
    const ofPreview = previewParts.map(([part, selector]) => [`preview:${previewId}:${part}`, selector])
    // The returned value is the effect's cleanup, so React ends the watch on the old scrollers
    // before the next key starts its own.
    return keepScrollPositions({
      region,
      scrollers: previewId ? Object.fromEntries(ofPreview) : { [listingKey]: '.vrd-drive-rows' },
      stored: page.memory.view.scroll,
      remember: (key, position) => page.memory.rememberScroll(key, position),
      mostAttempts: 10,
    })
  }, [page, area, active, listingKey, previewId, hasContent])
}
