import { onTestFinished, vi } from 'vitest'
import type { EventSource } from '../../lib/pure/emitter.ts'

/** Waits until an assertion holds. The limit is only for a test that is going to fail. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: 20_000, interval: 20 })

export function nextEvent<Events extends Record<keyof Events, unknown[]>, Name extends keyof Events>(
  source: EventSource<Events>,
  name: Name,
): Promise<Events[Name]> {
  return new Promise(resolve => {
    const unsubscribe = source.on(name, (...values) => {
      unsubscribe()
      resolve(values)
    })
  })
}

/** The names of these events as they come, until the running test ends. */
export function recordEvents<Events extends Record<keyof Events, unknown[]>>(
  source: EventSource<Events>,
  ...names: (keyof Events)[]
): (keyof Events)[] {
  const heard: (keyof Events)[] = []
  for (const name of names) onTestFinished(source.on(name, () => heard.push(name)))
  return heard
}
