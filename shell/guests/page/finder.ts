import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import type { FindResult } from '../../interface/guests.ts'
import type { Frames } from './frames.ts'

/** Chromium has no search for guests. Each frame marks its own matches, and they are counted through here. */
export class Finder {
  private readonly searches = new SerialQueue()
  private last: { text: string; index: number } | undefined

  constructor(private readonly frames: Frames) {}

  find(text: string, { next = false, backwards = false }): Promise<FindResult> {
    return this.searches.run(async () => {
      const helpers = this.frames.helpers()
      // A frame that has gone meanwhile has no matches.
      const counts = await Promise.all(helpers.map(helper => helper.call('markMatches', text).catch(() => 0)))
      const matches = counts.reduce((sum, count) => sum + count, 0)
      const from = next && this.last?.text === text ? this.last.index : undefined
      this.last = undefined
      if (matches === 0) return { matches, activeMatchOrdinal: 0 }

      const index = backwards ? ((from ?? 0) + matches - 1) % matches : ((from ?? -1) + 1) % matches
      this.last = { text, index }
      let inFrame = index
      for (const [at, count] of counts.entries()) {
        if (inFrame >= 0 && inFrame < count) await helpers[at]?.call('showMatch', inFrame)
        inFrame -= count
      }
      return { matches, activeMatchOrdinal: index + 1 }
    })
  }
}
