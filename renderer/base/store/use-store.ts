import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import { Selection } from './selection.ts'
import type { Store } from './store.ts'

/** Redraws the view at every change of the state. */
export function useStore<State extends object>(store: Store<State>): State
/** Redraws the view only when the selected data differs. The selector may be inline, and build objects and arrays. */
export function useStore<State extends object, Selected>(
  store: Store<State>,
  select: (state: State) => Selected,
): Selected
export function useStore<State extends object>(store: Store<State>, select?: (state: State) => unknown): unknown {
  const [selection] = useState(() => new Selection<State, unknown>())
  const read = () => (select ? selection.read(store.state, select) : store.state)
  return useSyncExternalStore(store.subscribe, read, read)
}

/**
 * A store that is made and started with its view and ends with it. Another `key` on the view gives a new one.
 * Owning a store doesn't redraw the view: `useStore` does.
 */
export function useOwnedStore<Owned extends Store<object>>(make: () => Owned): Owned {
  const [store, setStore] = useState(make)
  const replace = useEffectEvent(() => setStore(make()))
  // React ends the effects of a view that it hides, and runs them again when that comes back.
  useEffect(() => (store.ended ? replace() : store.start()), [store])
  return store
}
