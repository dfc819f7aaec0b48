import { manyTabs } from './browser/many-tabs.ts'
import type { Figure } from './figure.ts'

export default async function* (): AsyncIterable<Figure> {
  yield* manyTabs()
}
