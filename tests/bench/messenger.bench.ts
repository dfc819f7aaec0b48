/*
 * Runs the messenger's measures one after another, each in a scene of its own, so that no history
 * carries over between them.
 */
import type { Figure } from './measuring/figure.ts'
import { arrival } from './messenger/arrival.ts'
import { attaching } from './messenger/attaching.ts'
import { scrollingAndTyping } from './messenger/long-history.ts'
import { opening } from './messenger/opening.ts'
import { inScene } from './messenger/scene.ts'

export default async function* (): AsyncIterable<Figure> {
  for (const measure of [arrival, opening, scrollingAndTyping, attaching]) yield* inScene(measure)
}
