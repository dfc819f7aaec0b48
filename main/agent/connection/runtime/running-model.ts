import { buildModelCatalog } from '../../launch/model-catalog.ts'
import { type ModelSettings, modelAlias } from '../../launch/model-settings.ts'

/** What follows from the settings that a runtime was started with. */
export interface RunningModel {
  /** The model's id as the runtime knows it. */
  id: string
  capabilityKey: string
  /** The traffic passes the maker's gateway. */
  serverRouted: boolean
  webSearchAvailable: boolean
  /** The model can look for tools by itself. */
  searchEnabled: boolean
}

export const noRunningModel: RunningModel = {
  id: '',
  capabilityKey: '',
  serverRouted: false,
  webSearchAvailable: false,
  searchEnabled: false,
}

export function runningModelOf(settings: ModelSettings): RunningModel {
  const isDirect = settings.transport === 'direct'
  return {
    id: modelAlias(settings.model, isDirect),
    capabilityKey: capabilityKey(settings),
    serverRouted: !isDirect && /\/api\/model\/v1\/?$/.test(new URL(settings.url).pathname),
    webSearchAvailable: !isDirect && settings.webSearch === true,
    searchEnabled: buildModelCatalog(settings)?.models[0]?.supports_search_tool === true,
  }
}

/** Settings with the same key need no restart of the runtime. */
function capabilityKey(settings: ModelSettings): string {
  return JSON.stringify([
    settings.url,
    settings.protocol,
    settings.selectionId,
    settings.configurationRevision,
    settings.capabilities,
    settings.reasoningEfforts,
    settings.apply_patch_tool_type,
    settings.experimental_supported_tools,
    settings.supports_search_tool,
    settings.memoryCapabilities,
    settings.webSearch,
  ])
}
