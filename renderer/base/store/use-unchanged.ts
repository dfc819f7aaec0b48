import { useState } from 'react'
import { keepUnchanged } from './keep-unchanged.ts'

/** The same object for as long as a view makes one that holds the same, so that `memo` holds. */
export function useUnchanged<Value extends object>(value: Value): Value {
  const [known, setKnown] = useState(value)
  const kept = keepUnchanged(known, value)
  if (kept !== known) setKnown(kept)
  return kept
}
