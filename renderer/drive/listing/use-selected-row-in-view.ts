import { type RefObject, useEffect, useRef } from 'react'
import { useStore } from '../../base/index.ts'
import type { ListingStore } from './listing-store.ts'
import { scrollTopShowing } from './row-window.ts'

/** The page's first rows are left alone: with those, the remembered scroll position counts. */
export function useSelectedRowInView(listing: ListingStore, scroller: RefObject<HTMLElement | null>): void {
  const { items, selectedFile } = useStore(listing)
  const hasHadRows = useRef(false)
  useEffect(() => {
    const index = items.findIndex(({ id }) => id === selectedFile)
    if (hasHadRows.current && index >= 0) scroller.current?.scrollTo({ top: scrollTopShowing(index, scroller.current) })
    hasHadRows.current ||= items.length > 0
  }, [items, selectedFile, scroller])
}
