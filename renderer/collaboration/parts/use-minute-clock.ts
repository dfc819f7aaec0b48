import { useEffect, useState } from 'react'
import { onWindowWatchedChange } from '../../base/index.ts'

const minuteMs = 60_000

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
