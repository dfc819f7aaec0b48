// The only file that loads the SDK, which takes longer to read than the rest of the runtime. Import it late.

import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { type CallToolResult, CallToolResultSchema, type Tool } from '@modelcontextprotocol/sdk/types.js'
import { hasErrorCode } from '../../lib/system-error.ts'
import type { Environment } from '../config/config.ts'
import type { ServerSettings } from './server-settings.ts'

export type RemoteTool = Tool
export type RemoteResult = CallToolResult

/** One session with a tool server. */
export class Connection {
  private readonly client = new Client({ name: 'virelo-runtime', version: '1' })
  private readonly transport: StdioClientTransport | StreamableHTTPClientTransport
  private lost = false

  constructor(
    private readonly settings: ServerSettings,
    environment: Environment,
  ) {
    this.transport = transportOf(settings, environment)
    this.client.onclose = () => {
      this.lost = true
    }
  }

  get isLost(): boolean {
    return this.lost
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
    // The SDK waits two seconds before it signals, and the desktop gives the whole runtime hardly more.
    const pid = this.transport instanceof StdioClientTransport ? this.transport.pid : null
    this.lost = true
    const closing = this.client.close()
    try {
      if (pid) process.kill(pid)
    } catch (error) {
      if (!hasErrorCode(error, 'ESRCH')) throw error
    }
    await closing
  }
}

function transportOf(settings: ServerSettings, environment: Environment) {
  if ('url' in settings) return new StreamableHTTPClientTransport(new URL(settings.url))
  const { command, args, cwd } = settings
  const env = Object.fromEntries(Object.entries(environment).map(([name, value]) => [name, value ?? '']))
  // A server that held the runtime's error stream would keep the desktop waiting for it to close.
  return new StdioClientTransport({ command, args, cwd, env, stderr: 'ignore' })
}
