/*
 * Reads and changes the pins of conversations and of single messages. Each change sends the
 * revision that the caller last saw and a new key. The hook keeps a list of conversations up to
 * date by polling in batches and hands over all pins of a round at once.
 */
import { useEffect, useEffectEvent } from 'react'
import * as v from 'valibot'
import type { ConversationRef } from '../../../common/account/index.ts'
import { inBatches } from '../../../lib/pure/in-batches.ts'
import { idsPerRequest } from '../history/metadata-poll.ts'
import { startCollaborationPoller } from '../sync/poller.ts'
import { collaborationKey, conversationFeaturesPath, readService, writeService } from './requests.ts'

const pollEveryMs = 5000
/**
 * Conversations after the first 500 aren't polled.
 */
const mostPolled = 500

export const pinSchema = v.object({ conversation_id: v.string(), pinned: v.boolean(), revision: v.number() })
const pinListSchema = v.object({ items: v.array(pinSchema) })
export const messagePinSchema = v.object({
  pinned: v.boolean(),
  revision: v.optional(v.number()),
  can_unpin: v.optional(v.boolean()),
})

type MessagePin = v.InferOutput<typeof messagePinSchema>
export type ConversationPin = v.InferOutput<typeof pinSchema>

export function readConversationPin(conversation: ConversationRef): Promise<ConversationPin> {
  return readService(pinSchema, `${conversationFeaturesPath(conversation)}/pin`)
}

export function setConversationPin(conversation: ConversationRef, revision: number, pinned: boolean) {
  const path = `${conversationFeaturesPath(conversation)}/pin`
  return writeService(pinSchema, 'put', path, { pinned, expected_revision: revision }, { key: collaborationKey('pin') })
}

/**
 * Asks for the opposite of the known state. No pin gives `pinned: true` with revision 0; a pin at
 * revision 3 gives `pinned: false` with 3.
 */
export function toggleMessagePin(conversation: ConversationRef, messageId: string, pin?: MessagePin | null) {
  const path = `${conversationFeaturesPath(conversation)}/message-pins/${messageId}`
  const body = { pinned: !pin?.pinned, expected_revision: pin?.revision ?? 0 }
  return writeService(messagePinSchema, 'put', path, body, { key: collaborationKey('message-pin') })
}

/** Polls which of the listed conversations are pinned, since another device may pin them too. */
export function useConversationPins(
  kind: ConversationRef['kind'],
  conversationIds: string[],
  active: boolean,
  onPins: (pins: ConversationPin[]) => void,
): void {
  // The effect depends on this text, so a new array or another order of the same ids doesn't
  // restart the poller. `slice` makes a copy, which keeps `sort` from reordering the caller's
  // array.
  const idList = String(conversationIds.slice(0, mostPolled).sort())
  // Calls the newest `onPins` without making it a dependency of the effect.
  const tell = useEffectEvent(onPins)
  useEffect(() => {
    if (!active || !idList) return
    const ids = idList.split(',')
    async function poll(signal: AbortSignal): Promise<void> {
      // One failed batch fails the whole round, so `tell` doesn't get a partial list.
      const answers = await Promise.all(inBatches(ids, idsPerRequest).map(batch => readPins(kind, batch, signal)))
      if (!signal.aborted) tell(answers.flatMap(answer => answer.items))
    }
    return startCollaborationPoller(poll, pollEveryMs, { scope: { kind, ids } })
  }, [kind, idList, active])
}

/**
 * Repeats the field for each id, as in `kind=group&conversation_ids=a&conversation_ids=b`.
 */
function readPins(kind: string, ids: string[], signal: AbortSignal) {
  const query = new URLSearchParams([['kind', kind], ...ids.map(id => ['conversation_ids', id])])
  return readService(pinListSchema, `/conversation-features/pins?${query}`, { signal })
}
