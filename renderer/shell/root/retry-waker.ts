import type { BridgeResult } from '../../../common/bridge/index.ts'
import { isTransientConnection } from '../../../common/errors/index.ts'

const firstDelayMs = 1_000
const laterDelaysMs = [3_000, 8_000]
const afterWakeMs = 500

export interface RetryWaker {
  /** Something suggests that the connection is back: try soon, and begin the schedule anew. */
  wake(): void
  dispose(): void
}

/** Repeats a recovery on a short schedule for as long as it fails in a way that passes. */
export function createRetryWaker(call: () => Promise<BridgeResult<unknown>>, after: () => unknown): RetryWaker {
  let delaysLeftMs = [...laterDelaysMs]
  let running = false
  let wokenMeanwhile = false
  let disposed = false
  let timer = setTimeout(attempt, firstDelayMs)

  function schedule(delayMs: number | undefined) {
    clearTimeout(timer)
    if (delayMs !== undefined && !disposed) timer = setTimeout(attempt, delayMs)
  }

  async function attempt() {
    running = true
    const mayPass = await callAndFollowUp()
    running = false
    if (mayPass) schedule(wokenMeanwhile ? afterWakeMs : delaysLeftMs.shift())
    wokenMeanwhile = false
  }

  async function callAndFollowUp(): Promise<boolean> {
    let mayPass = false
    try {
      const result = await call()
      mayPass = isTransientConnection(result)
    } catch {
      // A call that doesn't arrive says nothing of the network; the next wake tries again.
    }
    try {
      if (!disposed) await after()
    } catch {
      // The follow-up only refreshes a view, and runs again after the next attempt.
    }
    return mayPass
  }

  return {
    wake() {
      delaysLeftMs = [...laterDelaysMs]
      if (running) wokenMeanwhile = true
      else schedule(afterWakeMs)
    },
    dispose() {
      disposed = true
      clearTimeout(timer)
    },
  }
}
