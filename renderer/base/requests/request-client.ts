/*
 * Turns a path, a body and options into one request to the main process and gives back the decoded
 * answer or throws. A post to a sign-in route leaves early through its own channel; the rest meets
 * in `sendDesktopRequest`, which settles the account revision before it reads the body. From there
 * a form posted to the upload path goes slice by slice and anything else as a single request. Both
 * give the same kind of reply, so one status check and one decoding serve them.
 */
import type { BusinessFormPart, BusinessMethod, BusinessRequest } from '../../../common/account/index.ts'
import { raiseWindowEvent } from '../window-events.ts'
import { signedInRevision } from './account-revision.ts'
import { DesktopRequestError, isSessionFailure } from './request-error.ts'
import { sendBusinessRequest } from './send-business-request.ts'
import { decodeReply, isSuccess, replyBlob, type ServiceReply, serviceRefusal } from './service-reply.ts'
import { isSignInRoute, type SignInRoutes, signInRoutes } from './sign-in-routes.ts'
import { uploadResourceInChunks } from './upload-resource.ts'

interface RequestOptions {
  params?: Record<string, string | number | boolean | null | undefined>
  /**
   * Travels as the request's `key`; no other header can be passed along.
   */
  headers?: { 'Idempotency-Key'?: string }
  /** The account revision under which the user acted; without it, the current one. */
  revision?: number
  signal?: AbortSignal
  /** In milliseconds, and for GET only. */
  timeout?: number
  responseType?: 'blob'
}

const uploadPath = '/v1/assets/upload'

/** The window's one road to the maker's services. Answers are `unknown`: whoever reads one checks it. */
export const DesktopRequestClient = {
  get,
  post,
  put: (path: string, body?: unknown, options?: RequestOptions) => sendDesktopRequest('PUT', path, body, options),
  patch: (path: string, body?: unknown, options?: RequestOptions) => sendDesktopRequest('PATCH', path, body, options),
  delete: (path: string, options?: RequestOptions) => sendDesktopRequest('DELETE', path, undefined, options),
}

/**
 * The literal `'blob'` narrows the answer's type, because `replyBlob` is then the last step. Other
 * callers get `unknown`.
 */
function get(path: string, options: RequestOptions & { responseType: 'blob' }): Promise<Blob>
function get(path: string, options?: RequestOptions): Promise<unknown>
function get(path: string, options?: RequestOptions): Promise<unknown> {
  return sendDesktopRequest('GET', path, undefined, options)
}

/**
 * A sign-in route takes its body's type and its answer's type from the route table, and has no
 * options: a signal or revision would not reach it.
 */
function post<Path extends keyof SignInRoutes>(
  path: Path,
  body: Parameters<SignInRoutes[Path]>[0],
): ReturnType<SignInRoutes[Path]>
function post(path: string, body?: unknown, options?: RequestOptions): Promise<unknown>
function post(path: string, body?: unknown, options?: RequestOptions): Promise<unknown> {
  // The main process checks the body of a sign-in route.
  return isSignInRoute(path) ? signInRoutes[path](body as never) : sendDesktopRequest('POST', path, body, options)
}

async function sendDesktopRequest(
  method: BusinessMethod,
  barePath: string,
  body: unknown,
  { params, headers, signal, timeout, responseType, revision: expected }: RequestOptions = {},
): Promise<unknown> {
  signal?.throwIfAborted()
  const revision = await signedInRevision(expected)
  const path = withQuery(barePath, params)
  const key = headers?.['Idempotency-Key']
  const timeoutMs = method === 'GET' ? timeout : undefined

  // The query is already part of `path` here, so it is cut off before comparing:
  // `/v1/assets/upload?folder_id=7` still counts as an upload.
  const reply =
    method === 'POST' && body instanceof FormData && path.split('?')[0] === uploadPath
      ? await upload(path, body, revision, signal)
      : await send({ method, path, revision, key, timeoutMs, ...(await payloadOf(body)) }, signal)
  signal?.throwIfAborted()

  // The status is checked before the blob is made, so that a refusal is thrown with its message
  // instead of being returned as a file.
  if (!isSuccess(reply)) throw serviceRefusal(reply)
  return responseType === 'blob' ? replyBlob(reply) : decodeReply(reply)
}

function withQuery(path: string, params: RequestOptions['params'] = {}): string {
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(params)) {
    // Only null and undefined are left out; `false`, `0` and an empty string are sent. `/a?x=1`
    // with `{ page: 2, q: null }` becomes `/a?x=1&page=2`.
    if (value !== null && value !== undefined) query.append(name, String(value))
  }
  return query.size === 0 ? path : `${path}${path.includes('?') ? '&' : '?'}${query}`
}

async function payloadOf(body: unknown): Promise<Pick<BusinessRequest, 'body' | 'form'>> {
  if (body instanceof FormData) return { form: await Promise.all([...body].map(formPart)) }
  // Without a body neither field is set, whereas null counts as a body and is sent.
  return body === undefined ? {} : { body }
}

async function formPart([name, value]: [string, FormDataEntryValue]): Promise<BusinessFormPart> {
  if (typeof value === 'string') return { name, value }
  return { name, bytes: new Uint8Array(await value.arrayBuffer()), filename: value.name, type: value.type }
}

async function send(request: BusinessRequest, signal?: AbortSignal): Promise<ServiceReply> {
  const { requestId, result } = await sendBusinessRequest(request, signal)
  if (result.ok) return result.value
  if (isSessionFailure(result.code)) raiseWindowEvent('vrd:account-changed')
  // There is no service response to attach here, so `refusalStatus` reports 0 for this error.
  throw new DesktopRequestError(result.message, result.code, undefined, undefined, requestId)
}

function upload(path: string, form: FormData, revision: number, signal?: AbortSignal): Promise<ServiceReply> {
  const file = form.get('file')
  if (!(file instanceof File)) throw new Error('请选择文件。')
  // A folder that isn't a number travels as NaN and is refused, rather than landing in the top folder.
  const folder = new URLSearchParams(path.slice(uploadPath.length)).get('folder_id')
  return uploadResourceInChunks(file, folder === null ? null : Number(folder), revision, signal)
}
