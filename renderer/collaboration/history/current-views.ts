/*
 * Holds the window's current conversation store and replaces it when the owner changes. Stored
 * views can be loaded before a store exists; the first store to ask for them takes them, provided
 * the revision matches and nothing was withdrawn since. Pages of the change feed have to pass
 * through here, because they affect both the live store and the views still waiting to be taken.
 */
import { useEffect } from 'react'
import type { BusinessChangePage, ConversationRef } from '../../../common/account/index.ts'
import { withdrawsContent } from '../../../common/collaboration/index.ts'
import { askDesktop, useStore } from '../../base/index.ts'
import { ConversationViewStore } from './conversation-view-store.ts'

let current: ConversationViewStore | undefined
let ownerless: ConversationViewStore | undefined
let loadedAhead: { revision: number; views: Promise<unknown[] | undefined> } | undefined

/** The window's one store. Until the owner is known it is one that keeps nothing. */
export function currentConversationViewStore(owner: string): ConversationViewStore {
  if (!owner) {
    ownerless ??= new ConversationViewStore('', takeViews)
    // A closed store isn't hydrated and sends nothing to the desktop.
    ownerless.close()
    return ownerless
  }
  if (current?.owner !== owner) {
    // Closing saves the former owner's views before the store is let go.
    current?.close()
    current = new ConversationViewStore(owner, takeViews)
  }
  return current
}

/** Redraws when the store's windows change behind the view's back, and keeps `shown` from being evicted. */
export function useConversationViewStore(owner: string, shown?: ConversationRef) {
  const cache = currentConversationViewStore(owner)
  const { generation, ready } = useStore(cache)
  const { kind, id } = shown ?? {}
  useEffect(() => {
    if (cache.active) void cache.hydrate()
  }, [cache])
  // Depends on the two strings and not on `shown`, so that an equal object made anew at each draw
  // doesn't release and renew the pin.
  useEffect(() => (kind && id ? cache.pin({ kind, id }) : undefined), [cache, kind, id])
  return { cache, generation, ready }
}

export async function warmConversationViews(revision: number): Promise<void> {
  loadedAhead = { revision, views: loadViews(revision) }
  await loadedAhead.views
}

export function resetConversationViews(): void {
  current?.close()
  current = undefined
  loadedAhead = undefined
}

export function applyCollaborationChangePage(page: BusinessChangePage): void {
  // The waiting views may still contain what was withdrawn, so they are loaded afresh instead.
  if (withdrawsContent(page)) loadedAhead = undefined
  current?.applyChanges(page)
}

async function takeViews(revision: number): Promise<unknown[]> {
  const ahead = loadedAhead
  const views = ahead?.revision === revision ? await ahead.views : undefined
  // Compared by identity after the wait: if the views were dropped or replaced in the meantime,
  // the ones just received are not used.
  const isStillGood = ahead === loadedAhead
  // Views loaded ahead serve once. A later store loads its own, as these would be out of date by
  // then.
  loadedAhead = undefined
  return (isStillGood && views) || ((await loadViews(revision)) ?? [])
}

async function loadViews(revision: number): Promise<unknown[] | undefined> {
  const answer = await askDesktop(() => window.desktop.collaborationView({ kind: 'load', revision }))
  // Undefined stands for a failed load, unlike an empty list, so `takeViews` tries again after a
  // failed load ahead.
  return answer.ok ? answer.value : undefined
}
