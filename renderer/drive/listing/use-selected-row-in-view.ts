import { useEffect, useRef } from 'react'
import { useStore } from '../../base/index.ts'
import type { ListingStore } from './listing-store.ts'
import { rowElement } from './row-element.ts'

/** The page's first rows are left alone: with those, the remembered scroll position counts. */
export function useSelectedRowInView(listing: ListingStore): void {
  const { items, selectedFile } = useStore(listing)
  const hasHadRows = useRef(false)
  useEffect(() => {
    if (hasHadRows.current) rowElement(selectedFile)?.scrollIntoView({ block: 'nearest' })
    hasHadRows.current ||= items.length > 0
  }, [items, selectedFile])
}
