import * as v from 'valibot'
import { parseJson } from '../../lib/pure/records.ts'
import type { ConversationState } from '../conversation/index.ts'
import { hasControlCharacter } from './scope.ts'

/** Asks a host for something beside a session's items. A phone has only `image`, `files.list` and `files.chunk`. */
export interface RemoteQuery {
  kind: 'image' | 'files.list' | 'files.chunk' | 'files.read' | 'agents' | 'agent.history'
  path?: string
  offset?: number
  /** Of the first slice, so that no two versions are joined. */
  version?: string
  item_id?: string
  /** A sub-agent's thread. */
  thread_id?: string
  cursor?: string | null
  /** For a project's files, without a session. */
  project_id?: string
}

export interface FileChunk {
  /** Base64. */
  bytes: string
  version: string
  size: number
  next_offset: number | null
}

/** Its offsets count the characters of the picture's base64 text. */
export interface ImageSlice extends FileChunk {
  name: string
  mime: string
  imageVersion?: number
}

export interface AgentHistoryPage {
  state: ConversationState
  next_cursor: string | null
}

export const resourceCursorPrefix = 'mobile-resource-v1:'
const maxCursorLength = 4096

const textUpTo = (length: number) => v.pipe(v.string(), v.nonEmpty(), v.maxLength(length))
const offset = v.pipe(v.number(), v.safeInteger(), v.minValue(0), v.maxValue(2 ** 30))
const version = v.optional(textUpTo(150))
const path = v.pipe(textUpTo(2048), v.check(isPlainPath))
const itemId = v.pipe(
  textUpTo(240),
  v.check(id => !hasControlCharacter(id)),
)

const resourceCursor = v.variant('kind', [
  v.strictObject({ kind: v.literal('image'), offset, version, item_id: itemId }),
  v.strictObject({ kind: v.literal('files.chunk'), offset, version, path }),
  v.strictObject({ kind: v.literal('files.list'), offset, path: v.union([v.literal(''), path]) }),
])

/** Returns null for a cursor of the history, or none. */
export function parseResourceCursor(cursor: string | null | undefined): RemoteQuery | null {
  if (!cursor?.startsWith(resourceCursorPrefix)) return null
  const query = cursor.length <= maxCursorLength && parseJson(cursor.slice(resourceCursorPrefix.length))
  if (!v.is(resourceCursor, query)) throw new Error('MOBILE_RESOURCE_QUERY')
  return query
}

function isPlainPath(text: string): boolean {
  return !/[\\:]/.test(text) && !hasControlCharacter(text) && text.split('/').every(part => !/^\.{0,2}$/.test(part))
}
