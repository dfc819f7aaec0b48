import { useEffect, useState } from 'react'
import { onWindowWatchedChange } from './reading/window-attention.ts'

const minuteMs = 60_000

/** The time, renewed every second while `ticking`. */
export function useNow(ticking: boolean): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!ticking) return
    const tick = () => setNow(Date.now())
    tick()
    const timer = setInterval(tick, 1000)
    // The timers of a hidden page are slowed down.
    document.addEventListener('visibilitychange', tick)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', tick)
    }
  }, [ticking])
  return now
}

/** The time, renewed at each full minute, and at once when the window comes back. */
export function useMinuteClock(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => onWindowWatchedChange(() => setNow(Date.now())), [])
  useEffect(() => {
    const timer = setTimeout(() => setNow(Date.now()), Math.max(100, minuteMs - (now % minuteMs)))
    return () => clearTimeout(timer)
  }, [now])
  return now
}
