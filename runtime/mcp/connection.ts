// The only file that loads the SDK, which takes longer to read than the rest of the runtime. Import it late.

import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { type CallToolResult, CallToolResultSchema, type Tool } from '@modelcontextprotocol/sdk/types.js'
import { hasErrorCode } from '../../lib/system-error.ts'
import type { ServerProcess } from './server-process.ts'
import type { ServerSettings } from './server-settings.ts'

export type RemoteTool = Tool
export type RemoteResult = CallToolResult

/** One session with a tool server. */
export class Connection {
  private readonly client = new Client({ name: 'virelo-runtime', version: '1' })
  private readonly transport: ServerProcess | StreamableHTTPClientTransport
  private lost = false

  constructor(
    private readonly settings: ServerSettings,
    server: ServerProcess | URL,
  ) {
    this.transport = server instanceof URL ? new StreamableHTTPClientTransport(server) : server
    this.client.onclose = () => {
      this.lost = true
    }
  }

  get isLost(): boolean {
    return this.lost || ('hasEnded' in this.transport && this.transport.hasEnded)
  }

  /** Returns the server's tools. */
  async open(): Promise<RemoteTool[]> {
    const timeout = this.settings.startup_timeout_sec * 1000
    const deadline = performance.now() + timeout
    await this.client.connect(this.transport, { timeout })
    const tools: RemoteTool[] = []
    let cursor: string | undefined
    do {
      const leftMs = deadline - performance.now()
      if (leftMs <= 0) throw new Error('Its list of tools did not end in time')
      const page = await this.client.listTools({ cursor }, { timeout: leftMs })
      tools.push(...page.tools)
      cursor = page.nextCursor
    } while (cursor)
    return tools
  }

  async call(name: string, input: Record<string, unknown>, signal: AbortSignal): Promise<RemoteResult> {
    // The SDK never takes its listener off a signal, and would cancel finished calls when the turn is interrupted.
    const own = new AbortController()
    const abort = () => own.abort(signal.reason)
    signal.throwIfAborted()
    signal.addEventListener('abort', abort)
    try {
      const options = { signal: own.signal, timeout: this.settings.tool_timeout_sec * 1000 }
      return await this.client.request(
        { method: 'tools/call', params: { name, arguments: input } },
        CallToolResultSchema,
        options,
      )
    } catch (error) {
      // Nothing tells that an HTTP server was restarted, except that it no longer knows the session.
      if (hasErrorCode(error, '400', '404')) void this.close()
      throw error
    } finally {
      signal.removeEventListener('abort', abort)
    }
  }

  async close(): Promise<void> {
    this.lost = true
    await this.transport.close()
  }
}
