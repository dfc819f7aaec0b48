import { timingSafeEqual } from 'node:crypto'

/** In a time that doesn't tell how much of it was right. */
export function isSecret(given: string | undefined, secret: string): boolean {
  const a = Buffer.from(given ?? '')
  const b = Buffer.from(secret)
  return a.length === b.length && timingSafeEqual(a, b)
}
