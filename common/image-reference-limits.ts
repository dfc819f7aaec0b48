/** For the pictures that a model provider keeps, so that a turn can name them instead of sending them again. */
export const imageReferenceLimits = {
  maxLifetimeSeconds: 7 * 24 * 60 * 60,
  /** How long one runtime may upload a picture before another is allowed to try. */
  leaseMs: 610_000,
} as const
