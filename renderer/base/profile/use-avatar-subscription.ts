import { useEffect, useSyncExternalStore } from 'react'
import { newId } from '../../../lib/pure/clock.ts'
import { signedInRevision } from '../requests/account-revision.ts'

/** Has the main process watch an avatar while it is on screen. Answers whether that is so now. */
export function useAvatarSubscription(path: string, onScreen: boolean): boolean {
  const present = useSyncExternalStore(onPresenceChange, () => !document.hidden && navigator.onLine)
  const active = onScreen && present && path !== ''
  useEffect(() => (active ? subscribeToAvatar(path) : undefined), [active, path])
  return active
}

function subscribeToAvatar(path: string): () => void {
  const id = newId()
  const subscribed = signedInRevision().then(async revision => {
    await window.desktop.avatarSubscribe({ id, path, revision, active: true })
    return revision
  })
  // Without the subscription the picture still shows; it is only slower to follow a change.
  const ignore = () => {}
  subscribed.catch(ignore)
  return () => {
    subscribed.then(revision => window.desktop.avatarSubscribe({ id, path, revision, active: false })).catch(ignore)
  }
}

function onPresenceChange(listener: () => void): () => void {
  const listening = new AbortController()
  const { signal } = listening
  document.addEventListener('visibilitychange', listener, { signal })
  window.addEventListener('online', listener, { signal })
  window.addEventListener('offline', listener, { signal })
  return () => listening.abort()
}
