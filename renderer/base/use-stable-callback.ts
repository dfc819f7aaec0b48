import { useCallback, useLayoutEffect, useRef } from 'react'

/** One function for the life of the view that calls the latest one given, so that `memo` holds. Absent stays absent. */
export function useStableCallback<Callback extends ((...args: never[]) => unknown) | undefined>(
  callback: Callback,
): Callback {
  const latest = useRef(callback)
  useLayoutEffect(() => {
    latest.current = callback ?? latest.current
  })
  const stable = useCallback((...args: never[]) => latest.current?.(...args), [])
  return (callback && stable) as Callback
}
