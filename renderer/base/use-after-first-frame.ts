import { startTransition, useEffect, useState } from 'react'

/**
 * False until what `key` names has been painted once. What can wait that long is then drawn in the background.
 * `useDeferredValue` wouldn't do: it starts at once, and its drawing often lands in the first frame.
 */
export function useAfterFirstFrame(key: unknown): boolean {
  const [frame, setFrame] = useState({ key, isPainted: false })
  if (frame.key !== key) setFrame({ key, isPainted: false })

  useEffect(() => {
    let timer: number | undefined
    const markPainted = () =>
      startTransition(() => setFrame(last => (last.key === key ? { key, isPainted: true } : last)))
    const request = requestAnimationFrame(() => {
      timer = window.setTimeout(markPainted)
    })
    return () => {
      cancelAnimationFrame(request)
      clearTimeout(timer)
    }
  }, [key])

  return frame.key === key && frame.isPainted
}
