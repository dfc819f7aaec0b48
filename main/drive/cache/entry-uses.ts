import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'

/** Decides between those who use an entry and the sweep: whoever comes first is waited for or left alone. */
export class EntryUses {
  private readonly holds = new Map<string, number>()
  private readonly evictions = new KeyedSingleFlight<void>()

  /** Resolves, once no eviction of the key runs, with the function that ends the hold. */
  async hold(cacheKey: string): Promise<() => void> {
    this.count(cacheKey, 1)
    // The sweep hears of its own failure; what it has left of the entry is checked before use.
    await this.evictions.find(cacheKey)?.catch(() => {})
    let isHeld = true
    return () => {
      if (isHeld) this.count(cacheKey, -1)
      isHeld = false
    }
  }

  isHeld(cacheKey: string): boolean {
    return this.holds.has(cacheKey)
  }

  /** Returns false, and leaves the entry alone, when it is held. */
  async evict(cacheKey: string, remove: () => Promise<void>): Promise<boolean> {
    if (this.isHeld(cacheKey)) return false
    await this.evictions.run(cacheKey, remove)
    return true
  }

  private count(cacheKey: string, change: number): void {
    const count = (this.holds.get(cacheKey) ?? 0) + change
    if (count > 0) this.holds.set(cacheKey, count)
    else this.holds.delete(cacheKey)
  }
}
