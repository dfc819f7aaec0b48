/*
 * Reads a conversation's pin, mute and remark in one request but changes them one at a time. A pin
 * goes the way of `pins.ts`; the other two share a patch request.
 */
import * as v from 'valibot'
import type { ConversationRef } from '../../../common/account/index.ts'
import { pinSchema, setConversationPin } from './pins.ts'
import { collaborationKey, conversationFeaturesPath, readService, writeService } from './requests.ts'

/** Each of the three has a revision of its own; `revision` is the pin's. */
const preferencesSchema = v.object({
  ...pinSchema.entries,
  muted: v.boolean(),
  muted_revision: v.number(),
  remark: v.nullish(v.string()),
  remark_revision: v.number(),
})

export type ConversationPreferences = v.InferOutput<typeof preferencesSchema>
/**
 * The field decides the type of the value: text for the remark, a boolean for the others.
 */
export type PreferenceChange = { field: 'remark'; value: string } | { field: 'muted' | 'pinned'; value: boolean }

export function readConversationPreferences(conversation: ConversationRef, signal: AbortSignal) {
  return readService(preferencesSchema, `${conversationFeaturesPath(conversation)}/preferences`, { signal })
}

/**
 * `known` must be the state last read, since its revision is sent along. Muting with a
 * `muted_revision` of 4 sends `expected_revision: 4`, whatever the remark's revision is.
 */
export function writeConversationPreference(
  conversation: ConversationRef,
  known: ConversationPreferences,
  { field, value }: PreferenceChange,
): Promise<unknown> {
  if (field === 'pinned') return setConversationPin(conversation, known.revision, value)
  const path = `${conversationFeaturesPath(conversation)}/preferences`
  const body = { field, value, expected_revision: known[`${field}_revision`] }
  return writeService(v.unknown(), 'patch', path, body, { key: collaborationKey('preference') })
}
