/*
 * Holds what the requests of this folder share: paths, queries, keys, forms and the two functions
 * that send. `readService` and `writeService` put the root before the path and pass the answer
 * through `checked`, so callers get either a value that fits the schema or an error.
 */
import * as v from 'valibot'
import type { ConversationRef } from '../../../common/account/index.ts'
import type { ListPage } from '../../../common/collaboration/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { dropMisfits } from '../../../lib/pure/drop-misfits.ts'
import { DesktopRequestClient } from '../../base/index.ts'

export const collaborationRoot = '/v1/collaboration'

/**
 * Applies to reads only, and a `timeout` in the options replaces it.
 */
const readTimeoutMs = 20_000

export interface ReadOptions {
  signal?: AbortSignal
  revision?: number
  timeout?: number
}

export interface WriteOptions {
  /** The same key makes the same effect only once. */
  key?: string
  revision?: number
  signal?: AbortSignal
}

export interface PageQuery {
  pageSize?: number
  cursor?: string | null
  query?: string
  direction?: 'incoming' | 'outgoing'
  updatedAfter?: string
}

/**
 * New at every call. To repeat an operation, keep the result instead of calling this again.
 */
export function collaborationKey(purpose: string): string {
  return `${purpose}-${newId()}`
}

export function conversationFeaturesPath({ kind, id }: ConversationRef): string {
  return `/conversation-features/${kind}/${id}`
}

/**
 * Leaves out empty fields, so a null cursor or a blank query adds nothing. The query ' a b ' gives
 * `page_size=50&query=a+b`.
 */
export function collaborationPageQuery({
  pageSize = 50,
  cursor,
  query,
  direction,
  updatedAfter,
}: PageQuery = {}): string {
  const fields = { page_size: String(pageSize), cursor, query: query?.trim(), direction, updated_after: updatedAfter }
  return String(new URLSearchParams(Object.entries(fields).flatMap(([name, value]) => (value ? [[name, value]] : []))))
}

/** Unlike parsing, this keeps the fields that the schema doesn't name: the caches store records as they came. */
export function checked<Schema extends v.GenericSchema>(schema: Schema, value: unknown): v.InferInput<Schema> {
  // A poll often brings a single message, and those after it must still come.
  dropMisfits(schema, value, { mayEmptyLists: true, mayDropParts: true })
  // Must come after the misfits are dropped from `value` itself. What still doesn't fit then
  // throws.
  v.assert(schema, value)
  return value
}

/** Paths are those below `collaborationRoot`. */
export async function readService<Schema extends v.GenericSchema>(schema: Schema, path: string, options?: ReadOptions) {
  return checked(
    schema,
    await DesktopRequestClient.get(collaborationRoot + path, { timeout: readTimeoutMs, ...options }),
  )
}

export async function writeService<Schema extends v.GenericSchema>(
  schema: Schema,
  method: 'post' | 'put' | 'patch',
  path: string,
  body: unknown,
  { key, ...options }: WriteOptions = {},
) {
  // Called apart from the client, so these methods must work without `this`.
  const send = DesktopRequestClient[method]
  return checked(
    schema,
    await send(collaborationRoot + path, body, { ...options, headers: { 'Idempotency-Key': key } }),
  )
}

/**
 * Skips undefined and empty text, so callers can list optional fields without testing them.
 */
export function formOf(fields: Record<string, string | File | undefined>): FormData {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) {
    if (value) form.append(name, value)
  }
  return form
}

/**
 * A cursor counts only together with `has_more`; on the last page the result is undefined even if
 * a cursor came along.
 */
export function nextCursor(page: Omit<ListPage<unknown>, 'items'> | null | undefined): string | undefined {
  return (page?.has_more && page.next_cursor) || undefined
}
