/** Services are handed the time and their ids, so that tests own both. */
export interface Clock {
  /** Milliseconds since 1970. The user may set this back. */
  now(): number
}

export const systemClock: Clock = { now: () => Date.now() }

/** Services write some times without a zone, and mean UTC. One that can't be read is `NaN`. */
export function parseUtcTime(text: string): number {
  return Date.parse(/(Z|[+-]\d\d:?\d\d)$/i.test(text) ? text : `${text}Z`)
}

export const newId = (): string => crypto.randomUUID()
