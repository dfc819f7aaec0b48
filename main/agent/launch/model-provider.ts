/*
 * Builds the launch lines and variables that lead the runtime to its model. The first function
 * describes the provider itself; the two proxy functions give only the lines that change when a
 * local proxy stands between. Since a later line for a key wins, a proxy's part must be joined
 * after the provider's. Keys and tokens go into variables, and the lines hold just the variable's
 * name.
 */
import { compactionPrompt } from './instructions.ts'
import { checkImageFilesConfig, isMakerModelGateway, type ModelSettings, modelAlias } from './model-settings.ts'
import { overrideLines, type RuntimeLaunchConfig } from './override-lines.ts'

/**
 * Holds the account's token for the gateway, or the proxy's token for a direct endpoint.
 */
const keyVariable = 'VRD_MODEL_API_KEY'
const proxyVariable = 'VIRELO_MODEL_TRANSPORT_PROXY_URL'

/** What never reaches the agent's commands. */
const hiddenVariables = (...more: string[]) => [
  keyVariable,
  'VRD_IMAGE_FILES_V1',
  'VIRELO_IMAGE_FILES_BASE_URL',
  ...more,
  'VRD_BLOCKING_HITL',
  'VIRELO_RETIRED_DYNAMIC_TOOLS',
]

/** The proxy parks a broken stream while it recovers, and the runtime must sit that out. */
const parkedStreamLimitMs = 14 * 60_000

export function modelProviderLaunchConfig(
  settings: ModelSettings,
  serviceOrigin: string,
  catalogPath?: string,
): RuntimeLaunchConfig {
  const direct = settings.transport === 'direct'
  // Throws on a malformed or unsupported image setting, before any line is made.
  const usesImageFiles = checkImageFilesConfig(settings, serviceOrigin)
  // When this is false the value below is undefined and no line is written, which leaves the
  // runtime's own setting in force.
  const hasNoOwnSearch = settings.webSearch || (direct && settings.protocol === 'chat-completions')
  return {
    config: overrideLines({
      model_provider: 'vrd',
      model: modelAlias(settings.model, direct),
      'model_providers.vrd': providerTable(settings, serviceOrigin),
      compact_prompt: compactionPrompt,
      model_catalog_json: catalogPath,
      web_search: hasNoOwnSearch ? 'disabled' : undefined,
      'features.code_mode': { enabled: true, input_format: 'json' },
      'tools.update_plan.enabled': true,
      ...(!direct && { model_reasoning_effort: 'high', model_reasoning_summary: 'auto' }),
      'shell_environment_policy.exclude': hiddenVariables(),
    }),
    env: {
      ...(!direct && { [keyVariable]: settings.apiKey }),
      VRD_IMAGE_FILES_V1: usesImageFiles ? '1' : '0',
      VIRELO_IMAGE_FILES_BASE_URL: usesImageFiles ? settings.url : '',
      VRD_BLOCKING_HITL: '1',
    },
  }
}

/**
 * For a direct endpoint no key variable is named here and the key isn't put in the environment.
 * directProxyLaunchConfig adds the variable's name, with the proxy's token as its value.
 */
function providerTable({ url, transport }: ModelSettings, serviceOrigin: string) {
  const direct = transport === 'direct'
  // Only the maker's own gateway is sent the extra header; another address that isn't direct goes
  // without it.
  const isMakers = !direct && isMakerModelGateway(url, serviceOrigin)
  return {
    name: 'VRD model service',
    base_url: url,
    env_key: direct ? undefined : keyVariable,
    wire_api: 'responses',
    requires_vendor_auth: false,
    supports_websockets: false,
    ...(direct && { request_max_retries: 0, stream_max_retries: 0 }),
    ...(isMakers && { http_headers: { '"X-VRD-Gateway-Error-Contract"': '2' } }),
  }
}

/** The token goes by the environment: other users of the computer can read a command line. */
export function directProxyLaunchConfig(proxyUrl: string, token: string): RuntimeLaunchConfig {
  // Dotted keys change two members of the provider's table and leave the rest, such as the zero
  // retries, as they were.
  return {
    config: overrideLines({ 'model_providers.vrd.base_url': proxyUrl, 'model_providers.vrd.env_key': keyVariable }),
    env: { [keyVariable]: token },
  }
}

export function gatewayProxyLaunchConfig(proxyUrl: string): RuntimeLaunchConfig {
  // The exclude list is given whole again with the proxy's variable added, because a later line
  // replaces the earlier list and doesn't extend it. The idle limit comes to 840,000 ms.
  return {
    config: overrideLines({
      'model_providers.vrd.base_url': proxyUrl,
      'model_providers.vrd.request_max_retries': 0,
      'model_providers.vrd.stream_max_retries': 0,
      'model_providers.vrd.stream_idle_timeout_ms': parkedStreamLimitMs,
      'shell_environment_policy.exclude': hiddenVariables(proxyVariable),
    }),
    env: { [proxyVariable]: proxyUrl },
  }
}
