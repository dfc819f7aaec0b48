/** Services are handed the time and their ids, so that tests own both. */
export interface Clock {
  /** Milliseconds since 1970. The user may set this back. */
  now(): number
}

export const systemClock: Clock = { now: () => Date.now() }

export const newId = (): string => crypto.randomUUID()
