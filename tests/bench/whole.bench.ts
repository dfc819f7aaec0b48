import type { Figure } from './measuring/figure.ts'
import { defaultIdle } from './whole/default-idle.ts'
import { everyPage } from './whole/every-page.ts'
import { usedProfile } from './whole/used-profile.ts'

/** What no part can show by itself. */
export default async function* bench(): AsyncIterable<Figure> {
  yield* usedProfile()
  yield* everyPage()
  yield* defaultIdle()
}
