/*
 * Passes on the figures of idle phone access once all are measured.
 */
import type { Figure } from './measuring/figure.ts'
import { idlePhoneAccess } from './remote/idle-phone-access.ts'

export default async function* (): AsyncIterable<Figure> {
  yield* await idlePhoneAccess()
}
