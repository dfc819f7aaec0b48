import { useDeferredValue } from 'react'

const screenful = 30

/** A screenful of the list at once, and the rest of it in the background. */
export function useGradualList<Item>(items: Item[]): Item[] {
  return useDeferredValue(true, false) ? items : items.slice(0, screenful)
}
