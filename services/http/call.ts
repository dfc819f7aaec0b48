import * as v from 'valibot'
import { eachOnce, readForm, readJson, requireType } from './body.ts'
import { HttpRefusal } from './http-refusal.ts'
import { kib, type ReceivedRequest, tooLarge } from './request.ts'
import { appVersion, checked, matching, uuid } from './schemas.ts'

export interface Caller {
  accountId: number
}

type Schema<Output> = v.GenericSchema<unknown, Output>

/** All that a route accepts. What it doesn't name is refused: a bearer token, a query, a body. */
export interface Expectation<Who, Params, Query, Body> {
  /** Tells who calls, from the bearer token. */
  caller?: (token: string | undefined) => Who
  /** Whether the three trace headers must be there, as on account and business requests. */
  traced?: boolean
  headers?: Schema<unknown>
  /** The `:name` segments of the path; one that doesn't fit is a 404. */
  params?: Schema<Params>
  query?: Schema<Query>
  /** The query names that may come more than once. Each gives a list. */
  repeated?: string[]
  body?: Schema<Body>
  /** A multipart form in place of a JSON body. */
  form?: Schema<Body>
  /** Plain bytes in place of a JSON body. The route finds them in the request. */
  binary?: true
  limitBytes?: number
  /** The code with which a body of the wrong shape is refused. */
  invalidCode?: string
}

export interface RoutedRequest extends ReceivedRequest {
  params: Record<string, string>
  /** The services' own id of this request. */
  id: string
  /** Fires when the client has gone or the server stops. */
  signal: AbortSignal
}

/** A request that has passed every check. */
export interface Call<Who, Params, Query, Body> {
  caller: Who
  params: Params
  query: Query
  body: Body
  request: RoutedRequest
}

const usualLimitBytes = 64 * kib

const traceHeaders = v.object({
  'x-request-id': matching(/^[a-zA-Z0-9-]{8,100}$/),
  'x-vrd-operation-id': uuid,
  traceparent: matching(/^00-[0-9a-f]{32}-[0-9a-f]{16}-01$/),
})

const optionalHeaders = v.partial(
  v.object({
    ...traceHeaders.entries,
    authorization: matching(/^Bearer \S+$/),
    'idempotency-key': matching(/^[\w:-]{1,160}$/),
    'x-vrd-client-version': appVersion,
    'x-vl-collaboration-accept': v.literal('composed-message-v2'),
  }),
)

export async function checkCall<Who, Params, Query, Body>(
  expected: Expectation<Who, Params, Query, Body>,
  request: RoutedRequest,
): Promise<Call<Who, Params, Query, Body>> {
  const params = v.safeParse(expected.params ?? v.unknown(), request.params)
  if (!params.success) throw new HttpRefusal(404, 'ROUTE_NOT_FOUND', `${request.path} holds an id of the wrong form`)
  const { authorization } = checked('headers', optionalHeaders, request.headers)
  const caller = (expected.caller ?? nobody)(authorization?.slice('Bearer '.length))
  if (expected.traced) checked('headers', traceHeaders, request.headers)
  if (expected.headers) checked('headers', expected.headers, request.headers)
  const query = checked<unknown>(
    'query',
    expected.query ?? v.strictObject({}),
    readQuery(request.query, expected.repeated),
  )
  const body = await checkBody(expected, request)
  // A part without a schema has the type `unknown`, which the compiler can't tell from in here.
  return { caller, params: params.output, query, body, request } as Call<Who, Params, Query, Body>
}

function readQuery(query: URLSearchParams, repeated: string[] = []) {
  const single = [...query].filter(([name]) => !repeated.includes(name))
  return { ...eachOnce('query', single), ...Object.fromEntries(repeated.map(name => [name, query.getAll(name)])) }
}

function nobody(token: string | undefined): void {
  if (token !== undefined) throw new HttpRefusal(400, 'CREDENTIAL_UNEXPECTED', 'This route takes no bearer token')
}

async function checkBody(expected: Expectation<unknown, unknown, unknown, unknown>, request: ReceivedRequest) {
  const { body, form, invalidCode, limitBytes = usualLimitBytes } = expected
  if (request.body.length > limitBytes) throw tooLarge(limitBytes)
  if (body) return checked('body', body, readJson(request, limitBytes), invalidCode)
  if (form) return checked('body', form, await readForm(request), invalidCode)
  if (expected.binary) return void requireType(request, 'application/octet-stream')
  if (request.body.length > 0) throw new HttpRefusal(400, 'BODY_UNEXPECTED', 'This route takes no body')
  return undefined
}
