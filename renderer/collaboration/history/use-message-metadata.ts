import { useCallback, useEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import { type CollaborationMessage, metadataLimit } from '../../../common/collaboration/index.ts'
import type { Poller } from '../sync/poller.ts'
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
  const idList = useMemo(() => String(messages.slice(-metadataLimit).map(message => message.message_id)), [messages])
  const poller = useRef<Poller>(undefined)

  useEffect(() => {
    if (!active || !id || !idList) return
    poller.current = new MetadataPoll(store, { kind, id }, idList.split(',')).start()
    return poller.current
  }, [store, kind, id, idList, active])

  const items = useMemo(() => messages.filter(message => metadata[message.message_id]), [messages, metadata])
  const refresh = useCallback(() => poller.current?.refresh(), [])
  return { metadata, items, refresh }
}
