/*
 * Shapes the stored model document for three uses: the page that edits it, the catalog to choose a
 * model from, and the settings to launch with. Only the launch settings carry the API key.
 */
import type { AccountModelCatalog, ModelCapabilities } from '../../../common/account/index.ts'
import type { EnterpriseModelView, ModelProtocol } from '../../../common/agent/index.ts'
import type { ModelSettings } from '../launch/model-settings.ts'
import type { EnterpriseModelDocument, EnterpriseModelProfile } from './profile-rules.ts'

const protocolLabels: Record<ModelProtocol, string> = {
  responses: 'Responses',
  'chat-completions': '兼容接口（Chat Completions）',
}

/** An endpoint doesn't say what its model can do, so little is assumed. */
const capabilities: ModelCapabilities = { maxInputTokens: 32_768, inputModalities: ['text'] }

export function viewOf({ revision, defaultId, profiles }: EnterpriseModelDocument): EnterpriseModelView {
  // The rest of the profile is passed on whole, so a new secret field would have to be taken out
  // here like the key.
  const shown = profiles.map(({ apiKey, ...profile }) => ({ ...profile, keyConfigured: apiKey !== '' }))
  const chosen = shown.find(({ id }) => id === defaultId)
  // The default profile's fields are repeated at the top level, and fall back to blanks when there
  // are no profiles.
  const { endpoint = '', model = '', keyConfigured = false } = chosen ?? {}
  return { revision, profiles: shown, defaultId, configured: chosen !== undefined, endpoint, model, keyConfigured }
}

export function catalogOf({ profiles, defaultId }: EnterpriseModelDocument): AccountModelCatalog {
  // The profile's id identifies an entry, since two endpoints may offer the same model. Their
  // labels are then equal, and the description tells them apart.
  const models = profiles.map(({ id, model, protocol, endpoint }) => ({
    id,
    label: model,
    description: `${protocolLabels[protocol]} · ${endpoint}`,
    reasoningEfforts: [],
    capabilities,
  }))
  return { models, defaultModel: defaultId }
}

export function settingsOf(profile: EnterpriseModelProfile, configurationRevision: number): ModelSettings {
  const { id, endpoint, apiKey, model, protocol } = profile
  return {
    url: endpoint,
    apiKey,
    model,
    selectionId: id,
    protocol,
    transport: 'direct',
    configurationRevision,
    reasoningEfforts: [],
    capabilities: { ...capabilities, applyPatchToolType: null, supportsSearchTool: false },
    apply_patch_tool_type: null,
    supports_search_tool: false,
  }
}
