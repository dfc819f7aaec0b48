import type { Session } from '../chromium/session.ts'

/** Clearing up stops a page for some 50 ms, which nobody notices who has left the window alone for this long. */
const restMs = 30_000
/** What a task does while its user is away leaves garbage too. */
const againAfterMs = 10 * 60_000

/**
 * Gives memory back while the window rests. V8 clears up only as a program grows, so all that the last work has dropped
 * would stay, which can be more than what is still in use.
 */
export class RestCleaner {
  private dueMs = restMs

  constructor(private readonly clean: () => void) {}

  observe({ untouchedMs }: { untouchedMs: number }): void {
    if (untouchedMs < restMs) this.dueMs = restMs
    if (untouchedMs < this.dueMs) return
    this.dueMs = untouchedMs + againAfterMs
    this.clean()
  }
}

export function collectGarbage(page: Session): void {
  page.post('HeapProfiler.collectGarbage')
  void collectOwnGarbage()
}

async function collectOwnGarbage(): Promise<void> {
  // Loading it takes several milliseconds, for which no start should wait.
  const { Session } = await import('node:inspector/promises')
  const session = new Session()
  session.connect()
  await session.post('HeapProfiler.collectGarbage')
  session.disconnect()
}
