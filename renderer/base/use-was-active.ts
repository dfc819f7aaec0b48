import { useState } from 'react'

/** For a page that is made when it is first shown, and from then on only hidden. */
export function useWasActive(active: boolean): boolean {
  const [wasActive, setWasActive] = useState(active)
  if (active && !wasActive) setWasActive(true)
  return wasActive
}
