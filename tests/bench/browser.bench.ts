/*
 * Runs three browser measurements one after another, so that none competes with another for the
 * machine.
 */
import { manyTabs } from './browser/many-tabs.ts'
import { sessionStart } from './browser/session-start.ts'
import { throughTheProxy } from './browser/through-the-proxy.ts'
import type { Figure } from './measuring/figure.ts'

export default async function* (): AsyncIterable<Figure> {
  yield* throughTheProxy()
  yield* sessionStart()
  yield* manyTabs()
}
