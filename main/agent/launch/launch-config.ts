import { join } from 'node:path'
import { developmentProfile } from '../../../common/build.ts'
import { type AgentPolicy, validateAgentPolicy } from '../../../common/settings/index.ts'
import { developmentKeyPath } from '../../core/index.ts'
import { mcpLaunchConfig } from './mcp-servers.ts'
import { memoryRuntimeOverrides } from './memory-overrides.ts'
import { writeModelCatalog } from './model-catalog.ts'
import { modelProviderLaunchConfig } from './model-provider.ts'
import type { ModelSettings } from './model-settings.ts'
import { joinLaunchConfigs, overrideLines, type RuntimeLaunchConfig } from './override-lines.ts'

/** What is the same for every runtime of this application. */
export interface LaunchHost {
  userData: string
  /** Of the maker's services, as this run reaches them. */
  serviceOrigin: string
}

export interface LaunchRequest extends LaunchHost {
  /** The account's runtime home. */
  home: string
  /** Null for a runtime that only keeps the catalogue, in an edition that has no model yet. */
  settings: ModelSettings | null
  /** Without one, long-term memory is off. */
  policy?: AgentPolicy
  /** Wins over the variables made here. */
  env?: Record<string, string>
}

/** A connection joins its proxy's lines to this, and the runtime client its fixed ones. */
export async function buildRuntimeLaunchConfig(request: LaunchRequest): Promise<RuntimeLaunchConfig> {
  const { home, userData, serviceOrigin, settings, env } = request
  return joinLaunchConfigs(
    settings ? await modelLaunchConfig(settings, request) : {},
    await mcpLaunchConfig(home, serviceOrigin),
    { config: sandboxLines(userData), env },
  )
}

async function modelLaunchConfig(settings: ModelSettings, { home, serviceOrigin, policy }: LaunchRequest) {
  const catalogPath = await writeModelCatalog(home, settings, validateAgentPolicy(policy)?.multiAgentVersion)
  return joinLaunchConfigs(modelProviderLaunchConfig(settings, serviceOrigin, catalogPath), {
    config: overrideLines(memoryRuntimeOverrides(policy, settings.memories)),
  })
}

/** Keeps the agent's commands from the storage keys and the browser's cookies, and from changing what we trust. */
function sandboxLines(userData: string): string[] {
  const developmentKey = developmentProfile ? [developmentKeyPath(developmentProfile.data)] : []
  return overrideLines({
    'sandbox.hidden_folders': [join(userData, 'local-secrets'), join(userData, 'chromium'), ...developmentKey],
    'sandbox.guarded_folders': [userData],
  })
}
