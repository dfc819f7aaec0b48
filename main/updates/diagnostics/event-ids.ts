import { createHash } from 'node:crypto'
import { dropOldest } from '../../../lib/pure/ring.ts'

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

/** With a byte a character, since there can be tens of thousands. */
function keyOf(owner: string, eventId: string): string {
  return createHash('sha256').update(`${owner}:${eventId}`).digest('binary')
}
