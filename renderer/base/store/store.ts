import { Emitter, type Unsubscribe } from '../../../lib/pure/emitter.ts'
import { ViewTimers } from './view-timers.ts'

/** Keeps and fetches what a view draws. Its state is replaced, never changed in place. */
export class Store<State extends object> {
  private readonly events = new Emitter<{ change: [] }>()
  private readonly lifetime = new AbortController()

  /** Aborted when the view goes. Hand it to whatever is awaited. */
  protected readonly signal = this.lifetime.signal
  protected readonly timers = new ViewTimers(this.signal)

  constructor(private current: State) {}

  get state(): State {
    return this.current
  }

  get ended(): boolean {
    return this.signal.aborted
  }

  readonly subscribe = (listener: () => void): Unsubscribe => this.events.on('change', listener)

  /** Called once, when the view is shown. Returns the function that ends the store for good. */
  start(): Unsubscribe {
    this.onStart?.()
    return () => this.lifetime.abort()
  }

  /** Begins the first reads and the subscriptions. */
  protected onStart?(): void

  protected endWithView(...subscriptions: Unsubscribe[]): void {
    const end = endAll(...subscriptions)
    if (this.ended) end()
    else this.signal.addEventListener('abort', end)
  }

  /** Does nothing once the view has gone, so a late result needs a check only for what else it would set off. */
  protected set(patch: Partial<State>): void {
    const keys = Object.keys(patch) as (keyof State)[]
    if (this.ended || keys.every(key => Object.is(patch[key], this.current[key]))) return
    this.current = { ...this.current, ...patch }
    this.events.emit('change')
  }
}

/** One function that ends all the given subscriptions. */
export function endAll(...subscriptions: Unsubscribe[]): Unsubscribe {
  return () => {
    for (const end of subscriptions) end()
  }
}
