/*
 * Reads what the service lists for one conversation: a page of its files, search hits or pinned
 * messages, or a page of its search authors. Each answer goes through `readService` with a schema,
 * and the exported types are inferred from those same schemas, so a changed field changes both.
 * The caller owns the abort signal and passes back a cursor to go on.
 */
import * as v from 'valibot'
import type { ConversationRef } from '../../../common/account/index.ts'
import { listPageSchema, messageSchema, objectRefActionSchema } from '../../../common/collaboration/index.ts'
import { messagePinSchema } from './pins.ts'
import { collaborationPageQuery, conversationFeaturesPath, readService } from './requests.ts'

export type ConversationTool = 'files' | 'search' | 'message-pins'

const maybeText = v.nullish(v.string())

/**
 * One shape serves all three tools, so everything but the message id may be null or absent. Check
 * a field before using it.
 */
const entrySchema = v.object({
  /** A message has a row for each of its attachments. */
  row_id: maybeText,
  message_id: v.string(),
  message: v.nullish(messageSchema),
  ref_index: v.nullish(v.number()),
  actions: v.nullish(objectRefActionSchema),
  file_name: maybeText,
  media_type: maybeText,
  size_bytes: v.nullish(v.number()),
  author: maybeText,
  created_at: maybeText,
  available: v.nullish(v.boolean()),
  pinned_by: maybeText,
  pin: v.nullish(messagePinSchema),
})

const pageSchema = v.object({
  ...listPageSchema(entrySchema).entries,
  metadata_coverage: maybeText,
  requires_filter: v.nullish(v.boolean()),
})

const authorSchema = v.object({ principal_id: v.string(), display_name: v.string() })

export type ConversationToolEntry = v.InferOutput<typeof entrySchema>
export type ConversationToolPage = v.InferOutput<typeof pageSchema>
export type Author = v.InferOutput<typeof authorSchema>

/** The newest results first. Without a cursor it is the first page. */
export function readToolPage(
  conversation: ConversationRef,
  tool: ConversationTool,
  { query, cursor }: { query: string; cursor?: string | null },
  signal: AbortSignal,
): Promise<ConversationToolPage> {
  // Escapes the cursor, so `a+b` becomes `&cursor=a%2Bb`. An empty cursor counts as none. `query`
  // goes into the URL as it stands, so it must already be encoded and have no leading `?`.
  const paging = cursor ? `&${new URLSearchParams({ cursor })}` : ''
  return readService(pageSchema, `${conversationFeaturesPath(conversation)}/${tool}?${query}${paging}`, { signal })
}

export function readAuthors(conversation: ConversationRef, cursor: string | undefined, signal: AbortSignal) {
  const query = collaborationPageQuery({ pageSize: 100, cursor })
  const path = `${conversationFeaturesPath(conversation)}/search-authors?${query}`
  return readService(listPageSchema(authorSchema), path, { signal })
}
