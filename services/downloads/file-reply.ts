/*
 * Turns a file on disk into a streamed reply, complete or resumed from an offset.
 */
import { createReadStream } from 'node:fs'
import { HttpRefusal } from '../http/http-refusal.ts'
import { chunked, type Reply } from '../http/reply.ts'
import { mib } from '../http/request.ts'

/** The whole file, or its rest from the byte that a `Range` header names. */
export function fileReply(path: string, sizeBytes: number, range: unknown): Reply {
  // An absent header or another form, such as `bytes=0-99`, doesn't match, so the whole file is
  // sent.
  const from = /^bytes=(\d+)-$/.exec(String(range))?.[1]
  const start = Number(from ?? 0)
  if (start >= sizeBytes) throw new HttpRefusal(416, 'RANGE_INVALID', `The file has only ${sizeBytes} bytes`)
  async function* chunks() {
    yield* createReadStream(path, { start, highWaterMark: mib })
  }
  const reply = chunked('application/octet-stream', sizeBytes - start, chunks())
  if (from === undefined) return reply
  // For 10 bytes and `bytes=4-`, the length is 6 and this reads `bytes 4-9/10`.
  const contentRange = `bytes ${start}-${sizeBytes - 1}/${sizeBytes}`
  return { ...reply, status: 206, headers: { ...reply.headers, 'content-range': contentRange } }
}
