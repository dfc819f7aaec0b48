/*
 * Turns a root turn's summary into answers short enough for a tool. Arguments are parsed first,
 * then the contents are narrowed to the child asked for. A query that names a child turn or a file
 * gets a slice of that record's JSON; any other gets a list of shortened records. Cursors carry
 * the list's offset together with the scope they were made for, and are refused in any other.
 */
import * as v from 'valibot'
import type { ChildTurnSummary, RootTurnSummary, TurnFileRecord } from '../../../../common/conversation/index.ts'
import { fieldsOf, isIntegerBetween, isRecord } from '../../../../lib/pure/records.ts'
import { cutText } from '../../../../lib/pure/text/cut-text.ts'

// Pages are small because the runtime cuts a tool's long answer.
const listPageLength = 6000
const detailPageLength = 4000
const textLimits = { scope: 500, conclusion: 1500, error: 500 }

const text = v.optional(v.string())
/**
 * An unknown key is an error, not ignored. Without values, `limit` is 20 and `diffOffset` 0.
 */
const querySchema = v.strictObject({
  threadId: text,
  cursor: text,
  file: text,
  childTurnId: text,
  limit: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(50)), 20),
  diffOffset: v.optional(v.pipe(v.number(), v.integer(), v.minValue(0)), 0),
})
export type SummaryQuery = v.InferOutput<typeof querySchema>

/** What a cursor is good for. */
interface CursorScope {
  root: string
  turn: string
  revision: number
  /**
   * The thread id that narrows the list, or an empty string for the whole list.
   */
  filter: string
}

type Contents = Pick<RootTurnSummary, 'children' | 'files'>

export function parseQuery(args: unknown): SummaryQuery {
  const parsed = v.safeParse(querySchema, args)
  if (!isRecord(args) || !parsed.success) throw new Error('SUMMARY_INVALID_ARGUMENTS')
  return parsed.output
}

export function encodeCursor({ root, turn, revision, filter }: CursorScope, offset: number): string {
  return Buffer.from(JSON.stringify({ root, turn, revision, offset, filter })).toString('base64url')
}

export function offsetOfCursor(cursor: string, scope: CursorScope): number {
  const decoded = fieldsOf(JSON.parse(Buffer.from(cursor, 'base64url').toString()))
  // Offsets only mean something within one ordering of records, so root, turn, revision and filter
  // must all be equal.
  const isOfScope = Object.entries(scope).every(([key, value]) => decoded[key] === value)
  if (!isOfScope || !isIntegerBetween(decoded.offset, 0)) throw new Error('SUMMARY_CURSOR_EXPIRED')
  return decoded.offset
}

/** Narrowed to one child when the query names one. */
export function contentsOf(turn: RootTurnSummary | undefined, { threadId }: SummaryQuery): Contents {
  const { children = [], files = [] } = turn ?? {}
  if (!threadId) return { children, files }
  const own = children.filter(child => child.threadId === threadId)
  if (own.length === 0) throw new Error('SUMMARY_AGENT_NOT_IN_TURN')
  // A shared file keeps the operations of the other agents too.
  const touched = files.filter(({ operations }) => operations.some(({ source }) => source.threadId === threadId))
  return { children: own, files: touched }
}

/** Returns nothing for a query that asks for the list. */
export function findDetailPage({ children, files }: Contents, { childTurnId, file, diffOffset }: SummaryQuery) {
  // If both are given, the child turn wins over the file.
  if (childTurnId) {
    const child = children.find(({ turnId }) => turnId === childTurnId)
    if (!child) throw new Error('SUMMARY_AGENT_NOT_IN_TURN')
    return { childTurnId, ...detailOf(child, diffOffset) }
  }
  if (!file) return undefined
  const record = files.find(({ path }) => path === file)
  if (!record) throw new Error('SUMMARY_FILE_NOT_IN_TURN')
  return { file, ...detailOf(record, diffOffset) }
}

export function listPage({ children, files }: Contents, header: object, offset: number, limit: number) {
  // Children come before files in one numbering: with 3 children and 2 files, offset 3 is the
  // first file.
  const records = [...children.map(childRecord), ...files.map(fileRecord)]
  const data: typeof records = []
  let length = JSON.stringify(header).length
  for (const record of records.slice(offset, offset + limit)) {
    length += JSON.stringify(record).length
    // The first record is taken whatever its length, as an empty page would leave the next cursor
    // at the same offset.
    if (data.length > 0 && length > listPageLength) break
    data.push(record)
  }
  return { totalRecords: records.length, data }
}

function detailOf(record: object, offset: number) {
  const whole = JSON.stringify(record)
  // A record of 9000 characters is read at 0, 4000 and 8000, and the last piece has no next
  // offset. An offset beyond the end gives an empty piece.
  const detail = whole.slice(offset, offset + detailPageLength)
  const end = offset + detail.length
  return { totalCharacters: whole.length, offset, detail, nextDiffOffset: end < whole.length ? end : null }
}

function childRecord(child: ChildTurnSummary) {
  const { threadId, turnId, name, status, verification } = child
  // A missing or empty text passes through unchanged and so doesn't count as truncated.
  const clipped = (field: keyof typeof textLimits) => child[field] && cutText(child[field], textLimits[field])
  return {
    kind: 'child',
    threadId,
    turnId,
    name,
    status,
    scope: clipped('scope'),
    conclusion: clipped('conclusion'),
    error: clipped('error'),
    fileCount: child.files.length,
    deliverableCount: child.deliverables.length,
    verification,
    detailAvailable: true,
    textTruncated: (['scope', 'conclusion', 'error'] as const).some(field => clipped(field) !== child[field]),
  }
}

/**
 * The operations are only counted here; a query for the file gives them in full.
 */
function fileRecord({ operations, ...file }: TurnFileRecord) {
  return { kind: 'file', ...file, operationCount: operations.length, detailAvailable: true }
}
