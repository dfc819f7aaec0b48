import { useState } from 'react'
import { useStore } from '../../base/index.ts'
import type { SidebarPreferencesStore } from './sidebar-preferences-store.ts'

interface FoldingOptions {
  key: string
  query: string
  collapsedAtFirst: boolean
}

/** A search unfolds every group. What the user folds meanwhile is forgotten with that search, and never stored. */
export function useFolding(preferences: SidebarPreferencesStore, { key, query, collapsedAtFirst }: FoldingOptions) {
  const stored = useStore(preferences, ({ value }) => value.collapsed[key] ?? collapsedAtFirst)
  const [foldedDuring, setFoldedDuring] = useState<string>()
  if (foldedDuring !== undefined && foldedDuring !== query) setFoldedDuring(undefined)
  const expanded = query ? foldedDuring !== query : !stored

  function toggle() {
    if (query) setFoldedDuring(expanded ? query : undefined)
    else preferences.setFlag('collapsed', key, expanded)
  }

  return { expanded, toggle }
}
