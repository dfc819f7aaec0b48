/*
 * Joins a message list to its metadata in the view store, and runs a MetadataPoll for the
 * conversation while the view is active. What the poll writes comes back through the store
 * subscription and lets further messages through.
 */
import { useCallback, useEffect, useMemo, useSyncExternalStore } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import { type CollaborationMessage, metadataLimit } from '../../../common/collaboration/index.ts'
import type { ConversationViewStore } from './conversation-view-store.ts'
import { MetadataPoll } from './metadata-poll.ts'

/** `items` are the messages that have their metadata: drawn earlier, a row would grow when its quote arrives. */
export function useMessageMetadata(
  { kind, id }: ConversationRef,
  messages: CollaborationMessage[],
  active: boolean,
  store: ConversationViewStore,
) {
  const subscribe = useCallback(
    (listener: () => void) => store.subscribeMetadata({ kind, id }, listener),
    [store, kind, id],
  )
  const metadata = useSyncExternalStore(subscribe, () => store.metadata({ kind, id }))
  // A string compares by value, so a new array with the same ids doesn't set off another `watch`.
  const idList = useMemo(() => String(messages.slice(-metadataLimit).map(message => message.message_id)), [messages])
  const poll = useMemo(() => new MetadataPoll(store, { kind, id }), [store, kind, id])

  // Must stand before the `watch` effect: starting resets the quote queue, from which `watch` then
  // takes its marks.
  useEffect(() => (active && id ? poll.start() : undefined), [poll, active, id])
  useEffect(() => {
    // Splitting an empty text would give one blank id instead of none.
    if (active) void poll.watch(idList ? idList.split(',') : [])
  }, [poll, active, idList])

  const items = useMemo(() => messages.filter(message => metadata[message.message_id]), [messages, metadata])
  const refresh = useCallback(() => poll.refresh(), [poll])
  return { metadata, items, refresh }
}
