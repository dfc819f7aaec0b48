/*
 * Compares bytes in constant time, after the length check without which `timingSafeEqual` would
 * throw.
 */
import { timingSafeEqual } from 'node:crypto'

export function isSecret(given: string | undefined, secret: string): boolean {
  const a = Buffer.from(given ?? '')
  const b = Buffer.from(secret)
  return a.length === b.length && timingSafeEqual(a, b)
}
