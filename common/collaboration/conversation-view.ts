/*
 * Defines the shape of a stored conversation view (message window, optional metadata index and
 * reading position) as valibot schemas, and derives the TypeScript types from them so that the
 * static type and the runtime check change together. A value passes validateConversationView only
 * when each nested schema accepts it.
 */
import * as v from 'valibot'
import type { ConversationRef } from '../account/index.ts'
import { type ConversationViewIndex, isConversationViewIndex } from './conversation-view-index.ts'
import type { CollaborationMessage } from './message.ts'

export const messageWindowLimits = { chunks: 10, receipts: 100 }

const text = v.string()
/**
 * v.number() refuses NaN by itself but lets Infinity through, hence the second check.
 */
const finite = v.pipe(v.number(), v.finite())
const width = v.pipe(finite, v.minValue(0))

/** Only what the caches themselves read of a message is checked again. */
const keptMessageSchema = v.object({ message_id: text, sequence_no: finite })

/**
 * v.custom tests a message without rebuilding it, so fields beyond the two checked ones stay on it
 * unverified. `most` bounds the list: 600 in a chunk, 100 for receipts.
 */
const messages = (most: number) =>
  v.pipe(v.array(v.custom<CollaborationMessage>(value => v.is(keptMessageSchema, value))), v.maxLength(most))

const windowSchema = v.object({
  version: v.literal(1),
  chunks: v.pipe(
    v.array(v.object({ items: messages(600), older: v.nullable(text) })),
    v.maxLength(messageWindowLimits.chunks),
  ),
  receipts: messages(messageWindowLimits.receipts),
  covered: v.optional(finite),
  hasNewer: v.boolean(),
  catchingUp: v.boolean(),
  /** Each recalled message's id, with the time of its recall. */
  tombstones: v.pipe(v.array(v.strictTuple([text, text])), v.maxLength(10_000)),
})

const measuredRowSchema = v.object({ height: v.pipe(finite, v.gtValue(0)), width, version: text })

/**
 * `top` and `offset` may be negative, since they only have to be finite; `width` may not.
 */
const readingSchema = v.object({
  top: finite,
  following: v.boolean(),
  anchor: v.optional(v.object({ id: text, offset: finite })),
  width: v.optional(width),
  heights: v.optional(v.pipe(v.record(text, measuredRowSchema), v.maxEntries(700))),
})

const viewSchema = v.object({
  version: v.literal(1),
  kind: v.picklist(['direct', 'group']),
  id: v.pipe(text, v.nonEmpty(), v.maxLength(256)),
  at: finite,
  window: windowSchema,
  metadata: v.optional(v.custom<ConversationViewIndex>(isConversationViewIndex)),
  reading: readingSchema,
})

export type MessageWindowSnapshot = v.InferOutput<typeof windowSchema>
export type MeasuredRow = v.InferOutput<typeof measuredRowSchema>
export type ReadingPosition = v.InferOutput<typeof readingSchema>

/** A conversation as it was last seen. */
export type ConversationViewSnapshot = v.InferOutput<typeof viewSchema>

export type ConversationViewRequest = { revision: number } & (
  | { kind: 'load' }
  | { kind: 'save'; view: ConversationViewSnapshot }
  | { kind: 'remove'; conversationKind: ConversationRef['kind']; id: string }
)

export function validateConversationView(value: unknown): value is ConversationViewSnapshot {
  // v.is answers only true or false, so the caller goes on with the original object, unknown
  // fields included.
  return v.is(viewSchema, value)
}
