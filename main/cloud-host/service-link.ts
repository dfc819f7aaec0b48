/*
 * Opens a loopback port that pipes each connection to a local socket, and sends HTTP requests to
 * the services through it. The relay, attachment and model calls all go through send, which adds
 * the token, limits the time and turns an error status into an exception. The same origin and
 * token are handed out with the model settings, so that their user can reach the model gateway
 * directly.
 */
import { once } from 'node:events'
import { type AddressInfo, connect, createServer } from 'node:net'
import { pipeline } from 'node:stream'
import { DesktopError } from '../../common/errors/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { parseJson } from '../../lib/pure/records.ts'
import { modelSettingsOf, parseDirectory } from '../account/index.ts'
import type { ModelSettings } from '../agent/index.ts'
import type { ReadAttachment, RelayRequest } from '../remote/index.ts'

interface Identity {
  computerId: string
  /** Holds for this start only. */
  token: string
}

const gatewayPath = '/api/model/v1'
const timeoutMs = 30_000

/** The computer has a network of its own. A port of it leads to the socket, so that everything inside speaks plain HTTP. */
export async function openServiceLink(socketPath: string, identity: Identity): Promise<ServiceLink> {
  // The inner socket is both source and end, so requests flow out and answers flow back. The empty
  // callback takes the error of a broken connection, which pipeline cleans up by destroying the
  // streams.
  const listener = createServer({ noDelay: true }, inner => pipeline(inner, connect(socketPath), inner, () => {}))
  // Port 0 lets the system choose a free port, which is known only once listening has begun.
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  return new ServiceLink(`http://127.0.0.1:${(listener.address() as AddressInfo).port}`, identity)
}

/** All that a cloud computer asks of the services. */
export class ServiceLink {
  /**
   * Made once per link, so all relay calls of one start carry the same id.
   */
  readonly instance = newId()

  constructor(
    readonly origin: string,
    readonly identity: Identity,
  ) {}

  readonly relay: RelayRequest = async (path, body) => {
    const { computerId, token } = this.identity
    // For computer c1, /host/claim becomes /api/mobile-control/v1/hosts/c1/claim.
    const answer = await this.send(`/api/mobile-control/v1${path.replace('/host/', `/hosts/${computerId}/`)}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'x-vrd-host-token': token, 'x-vrd-host-instance': this.instance },
      body: JSON.stringify(body),
    })
    return JSON.parse(answer.toString())
  }

  /** Nothing has happened yet when this fails, so the message is refused and goes back to its sender. */
  readonly readAttachment: ReadAttachment = ({ id }) =>
    this.send(`/api/cloud-computers/v1/attachments/${encodeURIComponent(id)}`).catch(cause => {
      throw new DesktopError('INVALID_ATTACHMENT', '附件引用无效。', undefined, { cause })
    })

  async modelSettings(selection?: string): Promise<ModelSettings> {
    const answer = await this.send(`${gatewayPath}/models`).catch(cause => {
      throw new DesktopError('MODEL_UNAVAILABLE', '模型目录暂不可用。', undefined, { cause })
    })
    // Set after the spread, so web search is off whatever the directory says.
    const directory = { ...parseDirectory(parseJson(answer.toString())), webSearch: false }
    return { url: this.origin + gatewayPath, apiKey: this.identity.token, ...modelSettingsOf(directory, selection) }
  }

  private async send(path: string, init: { method?: string; headers?: Record<string, string>; body?: string } = {}) {
    // Placed last, so that a caller's headers cannot replace the token.
    const headers = { ...init.headers, authorization: `Bearer ${this.identity.token}` }
    const answer = await fetch(this.origin + path, {
      ...init,
      headers,
      signal: AbortSignal.timeout(timeoutMs),
    })
    // Read before the status is checked, so that the error can quote the body. The time limit
    // covers this reading too.
    const bytes = Buffer.from(await answer.arrayBuffer())
    if (!answer.ok) throw new Error(`${path} was answered ${answer.status}: ${bytes}`)
    return bytes
  }
}
