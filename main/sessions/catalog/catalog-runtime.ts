/*
 * Launches the catalogue's client for one account: it makes the home folder, reads the model
 * settings, builds the launch configuration and starts the client. Each wait goes through the
 * caller's fence, and the context gets the client only once it has started.
 */
import { mkdir } from 'node:fs/promises'
import type { Fence } from '../../../common/fence.ts'
import { buildRuntimeLaunchConfig, joinLaunchConfigs, modelConfigRequired } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'

/** Starts the runtime that lists and changes projects and threads. It never runs a turn. */
export async function startCatalog(context: SessionContext, fence: Fence): Promise<void> {
  const { owner, home } = context
  const { binary, userData, serviceOrigin, models, createClient } = context.dependencies.agentHost
  await fence.after(mkdir(home, { recursive: true, mode: 0o700 }))
  const settings = await fence.after(models.read(owner))
  if (!settings && !context.dependencies.modelFreeCatalog) throw modelConfigRequired()
  const base = await fence.after(buildRuntimeLaunchConfig({ userData, serviceOrigin, home, settings }))
  const launch = joinLaunchConfigs(base, { config: ['thread_unload_delay_secs=0'] })
  const client = createClient({ binary, home, cwd: home, ...launch })
  client.events.on('rpc-error', context.report)
  client.events.on('disconnected', () => {
    // A late disconnect of an older client must not clear the newer one that has taken its place.
    if (context.catalog === client) context.catalog = null
  })
  try {
    await fence.after(client.start())
  } catch (error) {
    // A fence that fails after the start also lands here, so the client doesn't stay running
    // without an owner. A failing stop is only reported, and the first error is the one thrown.
    await client.stop().catch(context.report)
    throw error
  }
  context.catalog = client
  context.memoryAvailable = Boolean(settings?.memories)
}
