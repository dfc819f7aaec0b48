import { checkShareDraft, type ShareDraft, type ShareSource, shareLimits } from '../../../common/sharing/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { ShareCall } from '../share-call.ts'

const maxCaptures = 8
const lifetimeMs = 30 * 60_000

export const sourceRevision = (value: unknown): string => sha256Hex(JSON.stringify(value))

/** The window's draft, held against the source that this process built. Returns it in its normal form. */
export function checkAgainst(source: ShareSource, draft: ShareDraft): ShareDraft {
  return checkShareDraft({ ...draft, source, limits: shareLimits })
}

/** The sources that were shown in a dialog lately, each with what it takes to read it again. */
export class Captures<Origin extends object> {
  private readonly kept = new Map<
    string,
    { signIn: string; expiresAt: number; capture: Origin & { source: ShareSource } }
  >()

  constructor(private readonly clock: Clock) {}

  keep(call: ShareCall, source: ShareSource, origin: Origin): { source: ShareSource } {
    for (const id of this.kept.keys()) {
      if (!this.findAlive(call, id)) this.kept.delete(id)
    }
    const capture = { ...origin, source: structuredClone(source) }
    const entry = { signIn: call.signIn, expiresAt: this.clock.now() + lifetimeMs, capture }
    keepNewest(this.kept, source.id, entry, maxCaptures)
    return { source }
  }

  /** The one that the draft was made from. */
  find(call: ShareCall, { source }: ShareDraft): (Origin & { source: ShareSource }) | undefined {
    const capture = this.findAlive(call, source.id)
    return capture?.source.revision === source.revision ? capture : undefined
  }

  private findAlive(call: ShareCall, id: string) {
    const entry = this.kept.get(id)
    return entry?.signIn === call.signIn && this.clock.now() <= entry.expiresAt ? entry.capture : undefined
  }
}
