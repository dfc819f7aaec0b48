/*
 * Sends a request under the signed-in account's revision and wraps the service's reply in a
 * standard Response. A 404 therefore resolves, while a request that brought no reply rejects with
 * the desktop's message.
 */
import type { BusinessMethod } from '../../../common/account/index.ts'
import { signedInRevision } from './account-revision.ts'
import { DesktopRequestError } from './request-error.ts'
import { sendBusinessRequest } from './send-business-request.ts'
import { replyBlob } from './service-reply.ts'

interface FetchInit {
  method?: BusinessMethod
  /** JSON text. */
  body?: unknown
  signal?: AbortSignal
}

/**
 * The Response constructor throws when one of these statuses comes with a body, even an empty one,
 * so null is passed for them.
 */
const statusesWithoutBody = [204, 205, 304]

/** For code that wants a `Response`: any status that the service answers with resolves. */
export async function desktopFetch(path: string, { method = 'GET', body, signal }: FetchInit = {}): Promise<Response> {
  const revision = await signedInRevision()
  const { result } = await sendBusinessRequest({ method, path, revision, ...jsonBody(body) }, signal)
  if (!result.ok) throw new Error(result.message)
  const { status, contentType } = result.value
  const content = statusesWithoutBody.includes(status) ? null : replyBlob(result.value)
  return new Response(content, { status, headers: { 'Content-Type': contentType } })
}

function jsonBody(text: unknown): { body?: unknown } {
  if (text === undefined || text === null) return {}
  if (typeof text !== 'string') throw new DesktopRequestError('此请求需要 JSON 内容。', 'INVALID_INPUT')
  // Parsed before the request goes out, so malformed JSON rejects without anything being sent.
  return { body: JSON.parse(text) }
}
