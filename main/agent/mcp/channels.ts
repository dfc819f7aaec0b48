/*
 * Answers the window's requests to show and change the local tool server of the signed-in account.
 * Each handler first finds the account's home and takes a fence on the account's revision, then
 * passes its later waits through that fence. An update reads the stored file, checks the new
 * server, writes, and returns the same view that a plain read gives.
 */
import { join } from 'node:path'
import type { McpConfigView } from '../../../common/agent/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import { hasOnlyKeys } from '../../../lib/pure/records.ts'
import type { AccountClient } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { AgentHost } from '../connection/dependencies.ts'
import { type McpConfig, readMcpConfig, writeMcpConfig } from '../launch/mcp-config-file.ts'
import { checkLocalServer } from './check-local-server.ts'

interface ChannelDependencies extends Pick<DesktopCore, 'registerHandler'> {
  account: AccountClient
  agentHost: Pick<AgentHost, 'homeRoot'>
}

/** A change holds for the runtimes that start after it. */
export function registerMcpConfigChannels({ registerHandler, account, agentHost }: ChannelDependencies): void {
  async function signedInHome() {
    // Must come before the account key is used for the path. A cached session is enough, as the
    // configuration is a local file.
    await account.requireLocalSession({ allowCached: true })
    const home = join(agentHost.homeRoot, account.accountKey())
    return { home, fence: new Fence(() => [account.state().revision]) }
  }

  registerHandler('vrd:mcp-config', async () => {
    const { home, fence } = await signedInHome()
    return viewOf(await fence.after(readMcpConfig(home)))
  })

  registerHandler('vrd:mcp-config-update', async request => {
    const { home, fence } = await signedInHome()
    // Further members are refused, so a request can't slip in a change to `cloud`.
    if (!hasOnlyKeys(request, ['enabled', 'python', 'repository']) || typeof request.enabled !== 'boolean') {
      throw invalidInput('本地 MCP 配置无效。')
    }
    // The cloud switch isn't part of the request and is carried over from the file. A file that
    // can't be read ends the update here.
    const { cloud } = await fence.after(readMcpConfig(home))
    // When disabling, the paths in the request are ignored and the `local` member is dropped from
    // the file; the old paths remain in the backup.
    const local = request.enabled ? await fence.after(checkLocalServer(request.python, request.repository)) : undefined
    const config: McpConfig = { schemaVersion: 1, cloud, local }
    await fence.after(writeMcpConfig(home, config))
    return viewOf(config)
  })
}

/**
 * Both flags follow from whether `local` exists, and absent paths become null for the window.
 */
function viewOf({ cloud, local }: McpConfig): McpConfigView {
  const { python = null, repository = null } = local ?? {}
  return { enabled: local !== undefined, configured: local !== undefined, python, repository, cloudEnabled: cloud }
}
