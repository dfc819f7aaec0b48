import { isRecord } from '../lib/pure/records.ts'

/** For the pictures that a model provider keeps, so that a turn can name them instead of sending them again. */
export const imageReferenceLimits = {
  maxLifetimeSeconds: 7 * 24 * 60 * 60,
  /** How long one runtime may upload a picture before another is allowed to try. */
  leaseMs: 610_000,
} as const

/** The fields of a record in a request for an image reference, which may have no others than these. */
export function imageReferenceFields(value: unknown, allowedKeys: readonly string[]): Record<string, unknown> {
  if (isRecord(value) && Object.keys(value).every(key => allowedKeys.includes(key))) return value
  throw new Error('IMAGE_REF_INVALID')
}
