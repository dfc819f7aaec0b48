import { setImmediate } from 'node:timers/promises'
import { DesktopError } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { type Deadline, withDeadline } from '../../../lib/waiting/with-deadline.ts'
import { ServiceAnswer, type ServiceResponse } from './service-answer.ts'

export type RequestFunction = (url: string, init: RequestInit) => Promise<ServiceResponse>

export interface ServiceCall extends Deadline {
  /** POST when there is something to send, else GET. */
  method?: string
  headers?: Record<string, string | undefined>
  json?: unknown
  body?: FormData | Uint8Array
  /** Short JSON that is sent all the time. */
  isFrequent?: boolean
  /** Asked before sending and after every wait. It throws when the call no longer counts. */
  check?: () => void
}

export type AnswerReader<T> = (answer: ServiceAnswer) => T | Promise<T>

const pieceBytes = MiB

/** The one road to the maker's services: a fixed origin, no redirects, and no body left unread. */
export class ServiceConnection {
  constructor(
    readonly origin: string,
    private readonly request: RequestFunction,
    private readonly frequentRequest = request,
  ) {}

  /**
   * The time-out and the signals hold until `read` is done, and what it leaves of the body is dropped. Only silence
   * runs out of time: a large file on a slow line may take as long as it keeps coming.
   */
  exchange<T>(path: string, call: ServiceCall, read: AnswerReader<T>, token?: string): Promise<T> {
    return withDeadline(call, async (signal, restart) => {
      const check = () => {
        signal.throwIfAborted()
        call.check?.()
      }
      const checkArrival = () => {
        check()
        restart()
      }
      const request = call.isFrequent ? this.frequentRequest : this.request
      let response: ServiceResponse | undefined
      try {
        check()
        response = await request(this.origin + path, { ...requestInit(call, token), redirect: 'error', signal })
        check()
        const result = await read(new ServiceAnswer(response, checkArrival))
        check()
        return result
      } catch (error) {
        // A connection that breaks after the call was given up is the effect, not the cause.
        if (!(error instanceof DesktopError)) check()
        throw error
      } finally {
        // A body that has failed by itself refuses to be cancelled, and holds nothing.
        if (!response?.bodyUsed) response?.body?.cancel?.().catch(() => {})
      }
    })
  }
}

function requestInit(call: ServiceCall, token: string | undefined): RequestInit {
  const headers = new Headers()
  for (const [name, value] of Object.entries(call.headers ?? {})) {
    if (value !== undefined) headers.set(name, value)
  }
  if (call.json !== undefined) headers.set('Content-Type', 'application/json')
  if (token !== undefined) headers.set('Authorization', `Bearer ${token}`)
  const body = call.json === undefined ? call.body : JSON.stringify(call.json)
  const method = call.method ?? (body === undefined ? 'GET' : 'POST')
  if (!(body instanceof Uint8Array) || body.length <= pieceBytes) return { method, headers, body }
  headers.set('Content-Length', String(body.length))
  return { method, headers, body: piecesOf(body), duplex: 'half' }
}

/** `fetch` copies what it is given in one go, which for 100 MiB would hold the thread and double the memory. */
async function* piecesOf(bytes: Uint8Array): AsyncIterable<Uint8Array> {
  for (let start = 0; start < bytes.length; start += pieceBytes) {
    yield bytes.subarray(start, start + pieceBytes)
    await setImmediate()
  }
}
