import { useState } from 'react'
import { storeLocally } from '../store-locally.ts'

/** A whole number that outlasts a restart, such as a pane's width. A stored one outside the range counts as none. */
export function useStoredNumber(key: string, min: number, max: number): [number | undefined, (value: number) => void] {
  const [value, setValue] = useState(() => readNumber(key, min, max))

  function store(next: number) {
    setValue(next)
    storeLocally(key, String(next))
  }

  return [value, store]
}

function readNumber(key: string, min: number, max: number): number | undefined {
  try {
    const value = Math.round(Number(localStorage.getItem(key) || Number.NaN))
    return value >= min && value <= max ? value : undefined
  } catch {
    return undefined
  }
}
