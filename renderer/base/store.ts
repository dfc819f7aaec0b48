import { useEffect, useState, useSyncExternalStore } from 'react'
import { Emitter, type Unsubscribe } from '../../lib/pure/emitter.ts'

/** Keeps and fetches what a view draws. Its state is replaced, never changed in place. */
export class Store<State extends object> {
  private readonly events = new Emitter<{ change: [] }>()

  constructor(private current: State) {}

  get state(): State {
    return this.current
  }

  readonly subscribe = (listener: () => void): Unsubscribe => this.events.on('change', listener)

  /** Begins the reads and subscriptions that last while the view is shown, and answers how to end them. */
  start?(): Unsubscribe

  protected set(patch: Partial<State>): void {
    this.current = { ...this.current, ...patch }
    this.events.emit('change')
  }
}

export function useStore<State extends object>(store: Store<State>): State {
  return useSyncExternalStore(store.subscribe, () => store.state)
}

/** A store that is made and started with its view and ends with it. Another `key` on the view gives a new one. */
export function useOwnedStore<Owned extends Store<object>>(make: () => Owned): [Owned['state'], Owned] {
  const [store] = useState(make)
  useEffect(() => store.start?.(), [store])
  return [useStore(store), store]
}

/** One function that ends all the given subscriptions. */
export function endAll(...subscriptions: Unsubscribe[]): Unsubscribe {
  return () => {
    for (const end of subscriptions) end()
  }
}
