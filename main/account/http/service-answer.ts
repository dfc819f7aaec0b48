import { DesktopError } from '../../../common/errors/index.ts'
import { readBounded } from '../../../lib/files/read-bounded.ts'
import { parseJson } from '../../../lib/pure/records.ts'

/** What is needed of a `Response`, which is costly to make. */
export interface ServiceResponse extends Pick<Response, 'status' | 'ok' | 'bodyUsed'> {
  headers: Pick<Headers, 'get'>
  body: (AsyncIterable<Uint8Array> & { cancel?(): Promise<void> }) | null
}

/** An error that isn't made until it is needed. */
export type Refusal = readonly [code: string, message: string]

export interface BodyLimit {
  limitBytes: number
  tooLarge: Refusal
}

export type ChunkConsumer = (chunk: Uint8Array) => void | Promise<void>

const utf8 = new TextDecoder()

/** Returns `undefined` for bytes that aren't JSON. */
export function parseJsonBytes(bytes: Uint8Array): unknown {
  return parseJson(utf8.decode(bytes))
}

export function isSuccessStatus(status: number): boolean {
  return status >= 200 && status < 300
}

/** How a service says that it doesn't have a route at all. */
export function isUnsupportedStatus(status: unknown): boolean {
  return status === 404 || status === 405 || status === 501
}

/** A response whose body can only be read within a limit, and only while its request still counts. */
export class ServiceAnswer {
  constructor(
    private readonly response: ServiceResponse,
    private readonly check: () => void,
  ) {}

  get status(): number {
    return this.response.status
  }

  get ok(): boolean {
    return this.response.ok
  }

  get hasBody(): boolean {
    return this.response.body !== null
  }

  get contentType(): string {
    return this.header('content-type') ?? 'application/octet-stream'
  }

  get isJson(): boolean {
    return this.contentType.includes('application/json')
  }

  get declaredBytes(): number | undefined {
    const declared = this.header('content-length')
    // The length of a compressed body says nothing about what it unpacks to.
    const isCompressed = (this.header('content-encoding') ?? 'identity') !== 'identity'
    return declared === undefined || isCompressed ? undefined : Number(declared)
  }

  header(name: string): string | undefined {
    return this.response.headers.get(name) ?? undefined
  }

  /** The wait that the service asks for, in seconds or as a date, kept between 0 and `longestMs`. */
  retryAfterMs(now: number, longestMs = Number.POSITIVE_INFINITY): number | undefined {
    const text = this.header('retry-after')
    if (!text) return undefined
    const waitMs = Number.isNaN(Number(text)) ? Date.parse(text) - now : Number(text) * 1000
    return Number.isFinite(waitMs) ? Math.min(Math.max(waitMs, 0), longestMs) : undefined
  }

  async *chunks({ limitBytes, tooLarge }: BodyLimit): AsyncGenerator<Uint8Array> {
    let size = 0
    for await (const chunk of this.response.body ?? []) {
      this.check()
      size += chunk.byteLength
      if (size > limitBytes) throw new DesktopError(...tooLarge)
      yield chunk
    }
    this.check()
  }

  bytes(limit: BodyLimit): Promise<Uint8Array> {
    return readBounded(this.chunks(limit), limit.limitBytes)
  }

  async json(limit: BodyLimit, notJson: Refusal): Promise<unknown> {
    const value = parseJsonBytes(await this.bytes(limit))
    if (value === undefined) throw new DesktopError(...notJson)
    return value
  }

  /** Returns nothing for a body that is too long, breaks off or isn't JSON. */
  async findJson(limitBytes: number): Promise<unknown> {
    try {
      return this.response.body ? parseJsonBytes(await readBounded(this.response.body, limitBytes)) : undefined
    } catch {
      return undefined
    } finally {
      this.check()
    }
  }

  /** Reads no faster than the consumer takes the chunks, and returns how many bytes it got. */
  async streamTo(consume: ChunkConsumer, limit: BodyLimit, incomplete: Refusal): Promise<number> {
    let size = 0
    try {
      for await (const chunk of this.chunks(limit)) {
        size += chunk.byteLength
        await consume(chunk)
      }
    } catch (error) {
      // This is how `fetch` reports a body that ends before its declared length.
      if (!(error instanceof TypeError && error.message === 'terminated')) throw error
      throw new DesktopError(...incomplete, undefined, { cause: error })
    }
    if (size !== (this.declaredBytes ?? size)) throw new DesktopError(...incomplete)
    return size
  }
}
