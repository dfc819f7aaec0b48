interface SentRequest {
  method: string
  /** With its query. */
  path: string
  headers: Headers
  token: string | undefined
  body: RequestInit['body']
  json: Record<string, unknown>
  signal: AbortSignal | null | undefined
}

/** Anything but a `Response` is sent as JSON with status 200. */
export type Responder = (request: SentRequest) => unknown

export const json = (status: number, body: unknown = {}, headers: Record<string, string> = {}) =>
  Response.json(body, { status, headers })

/** How `fetch` fails. */
export function networkFailure(cause: object = { code: 'ECONNREFUSED' }): never {
  throw new TypeError('fetch failed', { cause })
}

/** Never answers: only the request's signal ends it. */
export const silence: Responder = ({ signal }) =>
  new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))

/** A body that has no end, and notes whether its reader let go of it. */
export function endlessBody(status = 200, contentType = 'application/json') {
  const state = { sentBytes: 0, isReleased: false }
  const chunk = new Uint8Array(256 * 1024).fill(32)
  const body = new ReadableStream({
    pull(controller) {
      state.sentBytes += chunk.length
      controller.enqueue(chunk)
    },
    cancel() {
      state.isReleased = true
    },
  })
  return { state, response: new Response(body, { status, headers: { 'content-type': contentType } }) }
}

/** The services as a function, for tests that own the clock or need answers that an honest server never gives. */
export class ScriptedService {
  readonly sent: SentRequest[] = []
  private readonly routes: [start: string, responder: Responder][] = []

  /** Whoever signs in gets the token `token-<phone>`. */
  constructor() {
    const issueToken: Responder = request => ({ access_token: `token-${request.json.phone}` })
    this.on('POST /api/auth/login', issueToken)
    this.on('POST /api/auth/register', issueToken)
    this.on('POST /api/auth/logout', () => ({}))
    this.on('GET /api/auth/me', ({ token = '' }) => ({
      id: Number(token.slice(-1)),
      phone: token.replace('token-', ''),
      nickname: `用户${token.slice(-1)}`,
    }))
  }

  /** Answers what begins like this, such as `GET /api/auth/me`, until it is undone. The latest order wins. */
  on(start: string, responder: Responder): () => void {
    const route: [string, Responder] = [start, responder]
    this.routes.unshift(route)
    return () => void this.routes.splice(this.routes.indexOf(route), 1)
  }

  once(start: string, responder: Responder): void {
    const undo = this.on(start, request => {
      undo()
      return responder(request)
    })
  }

  sentTo(start: string): SentRequest[] {
    return this.sent.filter(request => addressOf(request).startsWith(start))
  }

  readonly fetch = async (url: string, { method = 'GET', body, signal, ...init }: RequestInit): Promise<Response> => {
    const { pathname, search } = new URL(url)
    const headers = new Headers(init.headers)
    const token = headers.get('authorization')?.replace('Bearer ', '')
    const fields = typeof body === 'string' ? JSON.parse(body) : {}
    const request = { method, path: pathname + search, headers, token, body, json: fields, signal }
    this.sent.push(request)
    const responder = this.routes.find(([start]) => addressOf(request).startsWith(start))?.[1] ?? (() => json(404))
    const answer = await responder(request)
    return answer instanceof Response ? answer : json(200, answer)
  }
}

function addressOf({ method, path }: SentRequest): string {
  return `${method} ${path}`
}
