export type Unsubscribe = () => void

/** Event names with the arguments of each. */
type EventMap<Events> = { [Name in keyof Events]: unknown[] }

/** The listening half of an emitter: what a service shows to others. */
export interface EventSource<Events extends EventMap<Events>> {
  on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe
}

export class Emitter<Events extends EventMap<Events>> implements EventSource<Events> {
  private readonly listeners: { [Name in keyof Events]?: Set<(...values: Events[Name]) => void> } = {}

  on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe {
    // Wrapped, so that one function can be subscribed twice and each subscription ends alone.
    const subscription = (...values: Events[Name]) => listener(...values)
    const subscriptions = this.listeners[name] ?? new Set()
    this.listeners[name] = subscriptions.add(subscription)
    return () => void subscriptions.delete(subscription)
  }

  emit<Name extends keyof Events>(name: Name, ...values: Events[Name]): void {
    const subscriptions = this.listeners[name]
    if (!subscriptions) return
    for (const subscription of [...subscriptions]) {
      if (subscriptions.has(subscription)) subscription(...values)
    }
  }
}
