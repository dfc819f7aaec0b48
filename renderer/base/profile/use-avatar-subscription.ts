import { focusManager, onlineManager } from '@tanstack/react-query'
import { useEffect, useSyncExternalStore } from 'react'
import { newId } from '../../../lib/pure/clock.ts'
import { isOnline } from '../is-online.ts'
import { signedInRevision } from '../requests/account-revision.ts'
import { endAll } from '../store/index.ts'

/** Has the main process watch an avatar while it is on screen. Answers whether that is so now. */
export function useAvatarSubscription(path: string, onScreen: boolean): boolean {
  const present = useSyncExternalStore(onPresenceChange, isPresent)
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

function isPresent(): boolean {
  return focusManager.isFocused() && isOnline()
}

function onPresenceChange(listener: () => void): () => void {
  return endAll(focusManager.subscribe(listener), onlineManager.subscribe(listener))
}
