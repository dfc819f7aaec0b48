/*
 * Holds replies by path for a minute each, 500 at most, so that repeated reads needn't reach the
 * service. Replies are copied on the way in and out, so a caller that changes its bytes can't
 * change the stored entry.
 */
import type { BusinessReply } from '../../../common/account/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'

const capacity = 500
const lifetimeMs = 60_000

/** Remembers who has no avatar, so that a list of people doesn't ask for each of them again and again. */
export class EmptyAvatarCache {
  private readonly entries = new Map<string, { lifetime: Cooldown; reply: BusinessReply }>()

  constructor(private readonly clock: Clock) {}

  put(path: string, reply: BusinessReply): void {
    const entry = { lifetime: new Cooldown(this.clock, lifetimeMs), reply: copyOf(reply) }
    keepNewest(this.entries, path, entry, capacity)
  }

  get(path: string): BusinessReply | undefined {
    const entry = this.entries.get(path)
    if (entry?.lifetime.isRunning) return copyOf(entry.reply)
    // Expired entries are removed when they are next asked for; no timer does it.
    this.entries.delete(path)
    return undefined
  }

  clear(): void {
    this.entries.clear()
  }
}

function copyOf(reply: BusinessReply): BusinessReply {
  // The spread alone would share the byte array between both replies.
  return { ...reply, bytes: new Uint8Array(reply.bytes) }
}
