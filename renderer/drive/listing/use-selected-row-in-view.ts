import { type RefObject, useEffect, useRef } from 'react'
import { useStore } from '../../base/index.ts'
import type { ListingStore } from './listing-store.ts'
import { scrollTopShowing } from './row-window.ts'

/**
 * Follows the choice of a file, and the arrival of its row. Other changes of the rows, as during an upload, must not
 * take the reader back. The page's first rows are left alone: with those, the remembered scroll position counts.
 */
export function useSelectedRowInView(listing: ListingStore, scroller: RefObject<HTMLElement | null>): void {
  const { items, selectedFile } = useStore(listing)
  const hasHadRows = useRef(false)
  const isListed = items.some(({ id }) => id === selectedFile)
  useEffect(() => {
    if (!isListed || !hasHadRows.current) return
    const index = listing.state.items.findIndex(({ id }) => id === selectedFile)
    scroller.current?.scrollTo({ top: scrollTopShowing(index, scroller.current) })
  }, [listing, isListed, selectedFile, scroller])
  useEffect(() => {
    hasHadRows.current ||= items.length > 0
  }, [items])
}
