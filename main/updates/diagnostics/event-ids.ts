import { dropOldest } from '../../../lib/pure/ring.ts'
import { sha256Hex } from '../../../lib/sha256.ts'

const capacity = 20_000

/** The latest ids of a kind. The same id under two accounts is two events. */
export class EventIds {
  private readonly keys = new Set<string>()

  has(owner: string, eventId: string): boolean {
    return this.keys.has(keyOf(owner, eventId))
  }

  add(owner: string, eventIds: readonly string[]): void {
    for (const eventId of eventIds) this.keys.add(keyOf(owner, eventId))
    dropOldest(this.keys, capacity)
  }
}

const keyOf = (owner: string, eventId: string) => sha256Hex(`${owner}:${eventId}`)
