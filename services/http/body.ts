/*
 * Turns a received body into JSON or form fields, and failures to do so into an `HttpRefusal` with
 * a fitting status. The content type is checked before anything is parsed.
 */
import { gunzipSync } from 'node:zlib'
import { HttpRefusal } from './http-refusal.ts'
import { type ReceivedRequest, tooLarge } from './request.ts'

export interface UploadedFile {
  name: string
  type: string
  bytes: Uint8Array
}

export function readJson(request: ReceivedRequest, limitBytes: number): unknown {
  requireType(request, 'application/json')
  const bytes = unpack(request, limitBytes)
  try {
    // With `fatal`, bytes that aren't UTF-8 throw instead of turning into replacement characters,
    // and end in the same refusal as bad JSON.
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch {
    throw new HttpRefusal(400, 'BODY_MALFORMED', 'The body is not JSON in UTF-8')
  }
}

export async function readForm(request: ReceivedRequest): Promise<Record<string, string | UploadedFile>> {
  // The whole header is passed on, since the form can't be split without the boundary in it.
  const headers = { 'content-type': requireType(request, 'multipart/form-data') }
  const form = await new Response(request.body, { headers }).formData().catch(() => {
    throw new HttpRefusal(400, 'BODY_MALFORMED', 'The body is not a multipart form')
  })
  const parts: [string, string | UploadedFile][] = []
  for (const [name, part] of form) {
    if (typeof part === 'string') parts.push([name, part])
    else parts.push([name, { name: part.name, type: part.type, bytes: new Uint8Array(await part.arrayBuffer()) }])
  }
  return eachOnce('body', parts)
}

export function eachOnce<Value>(part: string, entries: [string, Value][]): Record<string, Value> {
  const seen = new Set<string>()
  // Needed before `Object.fromEntries`, which would silently keep the last of two equal names.
  for (const [name] of entries) {
    if (seen.has(name)) throw new HttpRefusal(422, 'REQUEST_INVALID', `${part}.${name} is given twice`)
    seen.add(name)
  }
  return Object.fromEntries(entries)
}

export function requireType({ headers }: ReceivedRequest, wanted: string): string {
  const given = headers['content-type'] ?? ''
  // Parameters and case don't matter: 'Application/JSON; charset=utf-8' passes for
  // 'application/json'. A missing header is refused.
  if (given.split(';')[0]?.trim().toLowerCase() === wanted) return given
  throw new HttpRefusal(415, 'CONTENT_TYPE_UNSUPPORTED', `Content-Type must be ${wanted}`)
}

function unpack({ headers, body }: ReceivedRequest, limitBytes: number): Buffer {
  const encoding = headers['content-encoding'] ?? 'identity'
  if (encoding === 'identity') return body
  if (encoding !== 'gzip')
    throw new HttpRefusal(415, 'ENCODING_UNSUPPORTED', 'Content-Encoding must be gzip or identity')
  try {
    // Stops unpacking once the output would exceed the limit, so a small body can't grow without
    // bound in memory. That case throws a `RangeError`, which tells it from damaged gzip below.
    return gunzipSync(body, { maxOutputLength: limitBytes })
  } catch (error) {
    throw error instanceof RangeError
      ? tooLarge(limitBytes)
      : new HttpRefusal(400, 'BODY_MALFORMED', 'The body is not gzip')
  }
}
