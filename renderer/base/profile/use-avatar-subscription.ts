import { focusManager, onlineManager } from '@tanstack/react-query'
import { useEffect, useSyncExternalStore } from 'react'
import { newId } from '../../../lib/pure/clock.ts'
import { SharedByKey } from '../../../lib/pure/shared-by-key.ts'
import { isOnline } from '../is-online.ts'
import { signedInRevision } from '../requests/account-revision.ts'
import { endAll } from '../store/index.ts'

/** Has the main process watch an avatar while it is on screen. Returns whether that is so now. */
export function useAvatarSubscription(path: string, onScreen: boolean): boolean {
  const present = useSyncExternalStore(onPresenceChange, isPresent)
  const active = onScreen && present && path !== ''
  useEffect(() => (active ? subscriptions.hold(path).release : undefined), [active, path])
  return active
}

interface Subscription {
  id: string
  path: string
  /** Resolves with the account revision that it was made for. */
  made: Promise<number>
}

const subscriptions = new SharedByKey(subscribe, unsubscribe)

// Without a subscription the picture still shows; it is only slower to follow a change.
const ignore = () => {}

function subscribe(path: string): Subscription {
  const id = newId()
  const made = signedInRevision().then(async revision => {
    await window.desktop.avatarSubscribe({ id, path, revision, active: true })
    return revision
  })
  made.catch(ignore)
  return { id, path, made }
}

function unsubscribe({ id, path, made }: Subscription): void {
  made.then(revision => window.desktop.avatarSubscribe({ id, path, revision, active: false })).catch(ignore)
}

function isPresent(): boolean {
  return focusManager.isFocused() && isOnline()
}

function onPresenceChange(listener: () => void): () => void {
  return endAll(focusManager.subscribe(listener), onlineManager.subscribe(listener))
}
