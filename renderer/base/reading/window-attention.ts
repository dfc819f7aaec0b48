import type { Unsubscribe } from '../../../lib/pure/emitter.ts'

/** Only what is shown in a visible window that has the focus counts as seen. */
export function isWindowWatched(): boolean {
  return document.visibilityState === 'visible' && document.hasFocus()
}

export function onWindowWatchedChange(listener: () => void): Unsubscribe {
  const listening = new AbortController()
  const { signal } = listening
  document.addEventListener('visibilitychange', listener, { signal })
  window.addEventListener('focus', listener, { signal })
  window.addEventListener('blur', listener, { signal })
  return () => listening.abort()
}
