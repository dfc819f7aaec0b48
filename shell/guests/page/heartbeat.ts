import { Timers } from '../../../lib/waiting/timers.ts'

const beatMs = 2000
const unresponsiveAfterBeats = 5

interface Patient {
  probe(): Promise<unknown>
  /** It can't answer now, for a good reason. */
  isExcused(): boolean
  unresponsive(): void
}

/** Chromium notices no hang in a page that has a debugger, and every guest has one. Returns the way to stop. */
export function watchHeartbeat({ probe, isExcused, unresponsive }: Patient): () => void {
  let missedBeats = 0
  const answered = () => {
    missedBeats = 0
  }
  return new Timers().every(beatMs, () => {
    if (isExcused()) return answered()
    if (missedBeats === 0) probe().then(answered, answered)
    if (missedBeats++ === unresponsiveAfterBeats) unresponsive()
  })
}
