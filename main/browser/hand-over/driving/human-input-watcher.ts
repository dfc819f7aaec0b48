import type { GuestInput } from '../../../../shell/index.ts'

const quietMs = 1000

/** Knows whether the user is still busy in a task's tabs. A source is a page. */
export class HumanInputWatcher {
  /** Rises with every input, and when a source goes with something held. */
  revision = 0
  private lastInputAt = Number.NEGATIVE_INFINITY
  private readonly sources = new Map<number, { isComposing: boolean; held: Set<string | number> }>()

  record(input: GuestInput, now: number, sourceId = 0): void {
    const source = this.sources.get(sourceId) ?? { isComposing: false, held: new Set() }
    this.sources.set(sourceId, source)
    this.lastInputAt = now
    this.revision++
    if ('key' in input) source.isComposing = input.isComposing
    // Shift may be let go before the letter is.
    const part = 'key' in input ? input.key.toLowerCase() : input.button
    if (input.type === 'keyDown' || input.type === 'mouseDown') source.held.add(part)
    if (input.type === 'keyUp' || input.type === 'mouseUp') source.held.delete(part)
  }

  /** The page has lost the focus or has gone, so it will tell of no release. */
  releaseSource(sourceId = 0): void {
    if (this.isBusy(sourceId)) this.revision++
    this.sources.delete(sourceId)
  }

  /** Returns the revision. */
  assertIdle(now: number): number {
    if (now - this.lastInputAt < quietMs || [...this.sources.keys()].some(id => this.isBusy(id))) {
      throw new Error('USER_INTERACTING')
    }
    return this.revision
  }

  private isBusy(sourceId: number): boolean {
    const source = this.sources.get(sourceId)
    return source !== undefined && (source.isComposing || source.held.size > 0)
  }
}
