import type { Timers } from './timers.ts'

/** The first call acts at once. Those within the interval after an action become one, at its end. */
export function atMostEvery(intervalMs: number, timers: Timers, action: () => void): () => void {
  let isResting = false
  let isWanted = false
  return function call() {
    isWanted = isResting
    if (isResting) return
    isResting = true
    timers.after(intervalMs, () => {
      isResting = false
      if (isWanted) call()
    })
    action()
  }
}
