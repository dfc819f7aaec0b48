export type Unsubscribe = () => void

/** Event names with the arguments of each. */
type EventMap<Events> = { [Name in keyof Events]: unknown[] }

/** The listening half of an emitter: what a service shows to others. */
export interface EventSource<Events extends EventMap<Events>> {
  on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe
}

type ListenerFailureHandler = (error: unknown, eventName: string) => void

let handleListenerFailure: ListenerFailureHandler = (error, eventName) => {
  // A page logs it as an uncaught error, which ends nothing there and which the tests of a window look out for.
  if (typeof reportError === 'function') reportError(error)
  else console.error(`A listener of "${eventName}" failed:`, error)
}

/** Replaces the logging of listeners' failures, and returns the function that brings it back. */
export function setListenerFailureHandler(handler: ListenerFailureHandler): () => void {
  const previous = handleListenerFailure
  handleListenerFailure = handler
  return () => {
    handleListenerFailure = previous
  }
}

/** A listener that throws or rejects is logged. It neither fails the sender nor keeps the event from the others. */
export class Emitter<Events extends EventMap<Events>> implements EventSource<Events> {
  private readonly listeners: { [Name in keyof Events]?: Set<(...values: Events[Name]) => void> } = {}

  on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe {
    // Wrapped, so that one function can be subscribed twice and each subscription ends alone.
    const subscription = (...values: Events[Name]) => callListener(String(name), () => listener(...values))
    const subscriptions = this.listeners[name] ?? new Set()
    this.listeners[name] = subscriptions.add(subscription)
    return () => void subscriptions.delete(subscription)
  }

  hasListeners(name: keyof Events): boolean {
    return Boolean(this.listeners[name]?.size)
  }

  emit<Name extends keyof Events>(name: Name, ...values: Events[Name]): void {
    const subscriptions = this.listeners[name]
    if (!subscriptions) return
    for (const subscription of [...subscriptions]) {
      if (subscriptions.has(subscription)) subscription(...values)
    }
  }
}

function callListener(eventName: string, call: () => unknown): void {
  try {
    const result = call()
    if (result instanceof Promise) result.catch(error => handleListenerFailure(error, eventName))
  } catch (error) {
    handleListenerFailure(error, eventName)
  }
}
