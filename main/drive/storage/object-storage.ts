import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { connect } from 'node:net'
import type { Readable } from 'node:stream'
import type { Agent, buildConnector, Dispatcher } from 'undici'
import { DesktopError } from '../../../common/errors/index.ts'
import { TooLargeError } from '../../../lib/files/read-bounded.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { withDeadline } from '../../../lib/waiting/with-deadline.ts'
import { isSuccessStatus } from '../../account/index.ts'
import type { StorageUrl } from './storage-url.ts'

/** What a range of bytes must be, or has turned out to be. */
export interface Digested {
  sizeBytes: number
  /** In base64. */
  md5: string
}

interface Limits {
  /** For the whole exchange. A download begins it anew with every chunk. */
  timeoutMs: number
  signal: AbortSignal
}

interface DownloadLimits extends Limits {
  limitBytes: number
  /** Asked before each chunk is written. */
  check?(): void
}

type Exchange = Pick<Dispatcher.RequestOptions, 'method' | 'headers' | 'body'>

const connectionFailure = /^(UND_ERR_|ECONN|EAI_|ENET|EHOST|EPIPE$|ENOTFOUND$|ETIMEDOUT$)/

/** The one HTTP client for signed addresses. It streams both ways and follows no redirect. */
export class ObjectStorage {
  private agent: Promise<Agent> | undefined

  constructor(private readonly serviceOrigin: string) {}

  /** Returns whether the store took the bytes. What `chunks` throws is thrown as it is. */
  upload(
    url: StorageUrl,
    chunks: AsyncIterable<Uint8Array>,
    { sizeBytes, md5 }: Digested,
    limits: Limits,
  ): Promise<boolean> {
    const headers = {
      'Content-Length': String(sizeBytes),
      'Content-MD5': md5,
      'Content-Type': 'application/octet-stream',
    }
    // undici takes any async iterable, though its types name only streams.
    return this.exchange(
      url,
      { method: 'PUT', headers, body: chunks as Readable },
      limits,
      async ({ statusCode, body }) => {
        await body.dump()
        return isSuccessStatus(statusCode)
      },
    )
  }

  /**
   * Writes into a new private file, which the caller moves or removes whatever happens. Returns nothing when the store
   * refuses, and throws `TooLargeError` at the first chunk beyond the limit.
   */
  download(url: StorageUrl, path: string, limits: DownloadLimits): Promise<Digested | undefined> {
    return this.exchange(url, { method: 'GET' }, limits, async ({ statusCode, body }, restart) => {
      // A failure that comes while the file is being opened must wait for the reader, not end the process.
      body.on('error', () => {})
      const check = () => {
        restart()
        limits.check?.()
      }
      try {
        return isSuccessStatus(statusCode) ? await writeNewFile(path, body, { ...limits, check }) : undefined
      } finally {
        body.destroy()
      }
    })
  }

  async close(): Promise<void> {
    await (await this.agent)?.destroy()
  }

  private async exchange<T>(
    url: StorageUrl,
    request: Exchange,
    { timeoutMs, signal }: Limits,
    read: (response: Dispatcher.ResponseData, restart: () => void) => Promise<T>,
  ): Promise<T> {
    this.agent ??= createAgent(this.serviceOrigin)
    const agent = await this.agent
    return withDeadline({ timeoutMs, signals: [signal] }, async (limit, restart) => {
      const place = { origin: url.origin, path: url.pathname + url.search }
      try {
        return await read(await agent.request({ ...request, ...place, signal: limit }), restart)
      } catch (cause) {
        limit.throwIfAborted()
        if (!matches(fieldsOf(cause).code, connectionFailure)) throw cause
        throw new DesktopError('NETWORK_UNAVAILABLE', '网络连接暂不可用，请恢复网络后重试。', undefined, { cause })
      }
    })
  }
}

async function createAgent(serviceOrigin: string): Promise<Agent> {
  const { Agent } = await import('undici')
  const { protocol, hostname, port } = new URL(serviceOrigin)
  const isLocal = protocol === 'http:' && ['127.0.0.1', 'localhost'].includes(hostname)
  return new Agent({
    headersTimeout: 0,
    bodyTimeout: 0,
    connect: isLocal ? toLocalServices(hostname, Number(port || 80)) : undefined,
  })
}

/** The local services keep the store on their own port, without TLS, and know it by `Host`. */
function toLocalServices(host: string, port: number): buildConnector.connector {
  return (_target, done) => {
    const socket = connect({ host, port, noDelay: true })
    const fail = (error: Error) => done(error, null)
    socket.once('error', fail).once('connect', () => done(null, socket.off('error', fail)))
  }
}

async function writeNewFile(
  path: string,
  chunks: AsyncIterable<Buffer>,
  { limitBytes, check }: DownloadLimits,
): Promise<Digested> {
  const file = await open(path, 'wx', 0o600)
  const hash = createHash('md5')
  let sizeBytes = 0
  try {
    for await (const chunk of chunks) {
      check?.()
      sizeBytes += chunk.length
      if (sizeBytes > limitBytes) throw new TooLargeError(limitBytes)
      hash.update(chunk)
      await file.writeFile(chunk)
    }
    await file.sync()
  } finally {
    await file.close()
  }
  return { sizeBytes, md5: hash.digest('base64') }
}
