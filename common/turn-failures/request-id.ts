/*
 * Accepts 8 to 128 letters, digits, underscores or hyphens.
 */
import { matches } from '../../lib/pure/records.ts'

export function isServiceRequestId(value: unknown): value is string {
  return matches(value, /^[A-Za-z0-9_-]{8,128}$/)
}
