/*
 * Keeps the promise of each run under its requestId, so a repeat shares the first outcome, a
 * failure included. Entries stay until clear.
 */
import { isTextBetween } from '../../../lib/pure/records.ts'

const capacity = 2000

/** Runs a request with a `requestId` once, however often the window sends it. */
export class RememberedRequests {
  private readonly runs = new Map<string, { text: string; outcome: Promise<void> }>()

  async run(request: { requestId?: unknown }, work: () => Promise<void>): Promise<void> {
    const { requestId } = request
    if (requestId === undefined) return work()
    if (!isTextBetween(requestId, 1, 200)) throw new Error('INVALID_INPUT')
    // The comparison covers key order too, as JSON text follows it.
    const text = JSON.stringify(request)
    const first = this.runs.get(requestId)
    if (first && first.text !== text) throw new Error('REQUEST_CHANGED')
    if (first) return first.outcome
    // Refuses instead of evicting, since a forgotten id could run again.
    if (this.runs.size >= capacity) throw new Error('CONTROL_CAPACITY')
    // Nothing is awaited between lookup and storing, so a concurrent repeat finds the entry.
    const outcome = work()
    this.runs.set(requestId, { text, outcome })
    return outcome
  }

  clear(): void {
    this.runs.clear()
  }
}
