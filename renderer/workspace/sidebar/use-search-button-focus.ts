import { useEffect, useRef } from 'react'

/** The search box takes its button's place, so closing it would leave the keyboard nowhere. Returns the button's ref. */
export function useSearchButtonFocus(searching: boolean) {
  const button = useRef<HTMLButtonElement>(null)
  const wasSearching = useRef(false)
  useEffect(() => {
    if (wasSearching.current && document.activeElement === document.body) button.current?.focus()
    wasSearching.current = searching
  }, [searching])
  return button
}
