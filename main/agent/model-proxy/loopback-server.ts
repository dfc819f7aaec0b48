import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { isSecret } from '../../../lib/is-secret.ts'

interface LoopbackServerDependencies {
  path: string
  token: string
  /** For every request that isn't a POST to the path with the token. */
  refusalStatus: number
  /** Answers its own failures. */
  receive(request: IncomingMessage, response: ServerResponse): Promise<void>
}

/** The side of a model proxy that faces the runtime. Every local user can reach it, hence the token. */
export class LoopbackServer {
  private isRefusing = false
  private readonly server = createServer({ requestTimeout: 0 }, (request, response) => {
    if (this.admits(request)) this.dependencies.receive(request, response).catch(() => response.destroy())
    else response.writeHead(this.dependencies.refusalStatus).end()
  })

  constructor(private readonly dependencies: LoopbackServerDependencies) {}

  /** Returns the origin. */
  async listen(): Promise<string> {
    await once(this.server.listen(0, '127.0.0.1'), 'listening')
    const address = this.server.address()
    if (!address || typeof address === 'string') throw new Error('MODEL_PROXY_LISTEN')
    return `http://127.0.0.1:${address.port}`
  }

  refuseRequests(): void {
    this.isRefusing = true
  }

  close(): Promise<void> {
    return new Promise(resolve => this.server.close(() => resolve()).closeAllConnections())
  }

  private admits({ method, url, headers }: IncomingMessage): boolean {
    const { path, token } = this.dependencies
    return isSecret(headers.authorization, `Bearer ${token}`) && !this.isRefusing && method === 'POST' && url === path
  }
}
