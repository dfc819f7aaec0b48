import { Timers } from '../../../lib/waiting/timers.ts'

const beatMs = 2000
const unresponsiveAfterBeats = 5

interface Patient {
  probe(): Promise<unknown>
  /** It can't answer now, for a good reason. */
  isExcused(): boolean
  unresponsive(): void
  /** It answers again. */
  responsive(): void
}

/** Chromium notices no hang in a page that has a debugger, and every guest has one. Returns the way to stop. */
export function watchHeartbeat({ probe, isExcused, unresponsive, responsive }: Patient): () => void {
  let missedBeats = 0
  let isHanging = false
  const excuse = () => {
    missedBeats = 0
  }
  const answered = () => {
    excuse()
    if (isHanging) responsive()
    isHanging = false
  }
  return new Timers().every(beatMs, () => {
    if (isExcused()) return excuse()
    if (missedBeats === 0) probe().then(answered, excuse)
    if (missedBeats++ !== unresponsiveAfterBeats) return
    isHanging = true
    unresponsive()
  })
}
