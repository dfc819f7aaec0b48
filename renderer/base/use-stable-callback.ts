import { useCallback, useLayoutEffect, useRef } from 'react'

/** One function for the life of the view that calls the latest one given, so that `memo` holds. Absent stays absent. */
export function useStableCallback<Args extends unknown[], Result>(
  callback: ((...args: Args) => Result) | undefined,
): ((...args: Args) => Result) | undefined {
  const latest = useRef(callback)
  useLayoutEffect(() => {
    latest.current = callback ?? latest.current
  })
  const stable = useCallback((...args: Args) => latest.current?.(...args) as Result, [])
  return callback && stable
}
