/*
 * Checks sequence preview requests that arrive as untyped payloads, in two stages. The first
 * covers the fields that every request carries, the second the position, search and selection
 * fields of a request that has passed the first. Both throw an invalid-input error at the first
 * field that doesn't fit.
 */
import { invalidInput } from '../../../common/errors/index.ts'
import { maxSequenceQueryLength, type SequencePreviewRequest } from '../../../common/files/index.ts'
import { fieldsOf, isIntegerBetween, isTextBetween, matches } from '../../../lib/pure/records.ts'

const kinds: unknown[] = ['index', 'record', 'search', 'source', 'selection', 'cancel', 'release']

/** Enough to find the grant and to stop it. A read must also pass `checkReadFields`. */
export function readSequenceRequest(payload: unknown): SequencePreviewRequest {
  const { kind, token, requestId } = fieldsOf(payload)
  if (!kinds.includes(kind) || typeof token !== 'string' || !isTextBetween(requestId, 0, 128)) {
    throw invalidInput('无效序列预览请求。')
  }
  // The cast vouches only for the three fields tested above.
  return payload as SequencePreviewRequest
}

export function checkReadFields(request: SequencePreviewRequest): void {
  const { kind, recordId, offset, query, start, end } = fieldsOf(request)
  if (recordId !== undefined && !matches(recordId, /^record-\d+$/)) throw invalidInput('无效记录。')
  if (offset !== undefined && !isIntegerBetween(offset, 0)) throw invalidInput('无效区间。')
  if (kind === 'search' && !(isTextBetween(query, 0, maxSequenceQueryLength) && /^[A-Za-z*]*$/.test(query))) {
    throw invalidInput('请输入最多 4096 个序列字符。')
  }
  // Both ends are required for a selection, whereas `recordId` and `offset` may be absent.
  if (kind === 'selection' && !(isIntegerBetween(start, 0) && isIntegerBetween(end, 0)))
    throw invalidInput('无效选区。')
}
