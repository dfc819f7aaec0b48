/*
 * Turns one request into one message: its kind picks a method of the reader, and the result
 * travels with the request's id and the reader's version. A failure becomes a message too, so the
 * sender can still match it by that id.
 */
import type { SequenceAnswers, SequenceRead, SequenceWorkerMessage } from '../../common/files/index.ts'
import { withoutAnchors } from '../../lib/files/pinned-folder.ts'
import type { SequenceFileReader } from './sequence-file-reader.ts'

export async function answerRequest(
  reader: SequenceFileReader,
  request: SequenceRead & { requestId: string },
): Promise<SequenceWorkerMessage> {
  const { requestId } = request
  try {
    // An index request has no recordId; spreading false then adds no key.
    const echoed = 'recordId' in request && { recordId: request.recordId }
    return { value: { requestId, version: reader.version, ...echoed, ...(await read(reader, request)) } }
  } catch (error) {
    // A thrown value that is no Error, or a message left empty, gets the general text.
    return { requestId, error: (error instanceof Error && withoutAnchors(error.message)) || '序列解析失败。' }
  }
}

async function read(reader: SequenceFileReader, request: SequenceRead): Promise<Partial<SequenceAnswers>> {
  switch (request.kind) {
    case 'index':
      return { index: await reader.index() }
    case 'record':
      return { record: (await reader.record(request.recordId, request.offset)).record }
    case 'search':
      return { search: (await reader.record(request.recordId, 0, request.query)).search }
    case 'source':
      return { source: await reader.source(request.recordId, request.offset) }
    case 'selection':
      return { selection: await reader.selection(request.recordId, request.start, request.end) }
  }
}
