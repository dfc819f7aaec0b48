import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { Extension, ExtensionHost } from '../extension.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import type { ThreadFacts } from '../tools/tool.ts'
import { RpcError } from '../wire/rpc-error.ts'
import { mcpTool } from './mcp-tool.ts'
import { readServerSettings } from './server-settings.ts'
import { ToolServer } from './tool-server.ts'

export function mcpExtension({ config, log }: ExtensionHost, sandbox: Sandbox): Extension {
  const settings = config.isCatalogue ? [] : readServerSettings(config.settings.mcp_servers, log)
  const servers = settings.map(each => new ToolServer(each, config.commandEnvironment, sandbox))
  const serversOf = (thread: ThreadFacts) => servers.filter(server => thread.isRoot || !server.settings.root_only)

  // Waited for once, so that a broken server that isn't required delays one turn and not every one.
  const firstTries = new Map<ToolServer, Promise<unknown>>()
  const tryOnce = (server: ToolServer) => {
    const attempt =
      firstTries.get(server) ?? server.connect().catch(error => log('mcp-start-failed', { reason: messageOf(error) }))
    firstTries.set(server, attempt)
    return attempt
  }

  /** Waits only for those that are required, and fails with them. */
  async function startServers(thread: ThreadFacts): Promise<void> {
    for (const server of serversOf(thread)) void tryOnce(server)
    const missing = serversOf(thread).filter(server => server.settings.required && !server.hasStarted)
    await Promise.all(missing.map(server => server.connect()))
  }

  return {
    // The first turn will wait for a required server, so it gets a head start.
    start() {
      for (const server of servers) {
        if (server.settings.required) void tryOnce(server)
      }
    },
    async prepareThread(thread) {
      await startServers(thread).catch(error => {
        throw new RpcError(messageOf(error))
      })
    },
    // What was missing, or slow for once, may be there by now.
    beginTurn({ thread }) {
      for (const server of serversOf(thread)) {
        if (firstTries.has(server) && !server.hasStarted) server.connect().catch(() => {})
      }
    },
    async tools({ thread }) {
      await startServers(thread)
      await Promise.all(serversOf(thread).map(tryOnce))
      return serversOf(thread).flatMap(server => server.tools.map(tool => mcpTool(server, tool)))
    },
    async close() {
      await Promise.all(servers.map(server => server.close()))
    },
  }
}
