import { isModelId } from '../../../common/account/index.ts'
import type { ModelProtocol } from '../../../common/agent/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isIntegerBetween, isRecord, isTextBetween } from '../../../lib/pure/records.ts'

export interface EnterpriseModelProfile {
  id: string
  endpoint: string
  protocol: ModelProtocol
  model: string
  /** Empty for an endpoint that asks for none. */
  apiKey: string
}

export interface EnterpriseModelDocument {
  version: 2
  /** 0 while there is no file. */
  revision: number
  /** Null exactly when there are no profiles. */
  defaultId: string | null
  /** In the order of their creation. */
  profiles: EnterpriseModelProfile[]
}

export const maxProfiles = 64
const maxEndpointLength = 2048
const maxKeyLength = 16_384
const localHosts = ['localhost', '127.0.0.1', '[::1]']

const malformed = () => invalidInput('模型配置格式无效。')

/** Returns the base URL in its normal form. */
function validateModelEndpoint(value: unknown): string {
  if (!isTextBetween(value, 0, maxEndpointLength)) throw invalidInput('请输入有效的模型 API 基址。')
  const url = URL.parse(value.trim())
  if (!url) throw invalidInput('请输入完整的模型 API 基址。')
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && localHosts.includes(url.hostname))) {
    throw invalidInput('模型端点需要使用 HTTPS；本机服务可以使用 HTTP。')
  }
  // `search` and `hash` are empty for a bare "?" or "#", which would still swallow the path that is appended.
  if (url.username || url.password || /[?#]/.test(url.href)) {
    throw invalidInput('请将 API Key 填在独立字段中，端点不能包含账号、参数或片段。')
  }
  if (/\/(responses|chat\/completions)\/*$/.test(url.pathname)) {
    throw invalidInput('请填写 API 基址，例如 https://api.example.com/v1，不包含 /responses 或 /chat/completions。')
  }
  return url.href.replace(/\/+$/, '')
}

/** The rules that a profile meets by itself, whatever else is stored. */
export function validateProfileFields(fields: Record<string, unknown>) {
  const { protocol, apiKey } = fields
  const endpoint = validateModelEndpoint(fields.endpoint)
  if (!isProtocol(protocol)) throw invalidInput('请选择支持的接口类型。')
  const model = typeof fields.model === 'string' && fields.model.trim()
  if (!isModelId(model)) throw invalidInput('请输入接口要求的具体模型 ID，不要包含空格。')
  if (apiKey !== undefined && !isApiKey(apiKey)) throw invalidInput('API Key 格式无效。')
  return { endpoint, protocol, model, apiKey: apiKey?.trim() }
}

export function validateModelProfile(
  input: unknown,
  document: EnterpriseModelDocument,
  newId: () => string,
): EnterpriseModelProfile {
  if (!isRecord(input)) throw malformed()
  checkModelConfigRevision(input.revision, document)
  const stored = input.id === undefined ? undefined : readProfile(document, input.id)
  const fields = validateProfileFields({ ...input, protocol: input.protocol ?? stored?.protocol ?? 'responses' })

  // The page never sees a key, so it must not be able to send one to another host either.
  if (stored?.apiKey && stored.endpoint !== fields.endpoint && fields.apiKey === undefined) {
    throw invalidInput('端点已更改，请重新填写 API Key，或明确选择无需 Key。')
  }
  if (!stored && document.profiles.length >= maxProfiles) {
    throw invalidInput('最多保存 64 个模型配置，请先移除不再使用的配置。')
  }
  const isTwin = ({ endpoint, protocol, model }: EnterpriseModelProfile) =>
    endpoint === fields.endpoint && protocol === fields.protocol && model === fields.model
  if (document.profiles.some(other => other !== stored && isTwin(other))) {
    throw invalidInput('相同端点和接口的模型已存在，请编辑已有配置。')
  }
  return { id: stored?.id ?? `enterprise-${newId()}`, ...fields, apiKey: fields.apiKey ?? stored?.apiKey ?? '' }
}

export function checkModelConfigRevision(revision: unknown, document: EnterpriseModelDocument): void {
  if (!isIntegerBetween(revision, 0)) throw malformed()
  if (revision !== document.revision) {
    throw new DesktopError('CONFIG_CHANGED', '模型配置已在另一窗口更新，请重新载入后再保存。')
  }
}

export function readProfile({ profiles }: EnterpriseModelDocument, id: unknown): EnterpriseModelProfile {
  const profile = profiles.find(stored => stored.id === id)
  if (!profile) throw new DesktopError('MODEL_UNAVAILABLE', '此模型配置已移除，请重新载入。')
  return profile
}

function isProtocol(value: unknown): value is ModelProtocol {
  return value === 'responses' || value === 'chat-completions'
}

function isApiKey(value: unknown): value is string {
  return isTextBetween(value, 0, maxKeyLength) && !/[\r\n\0]/.test(value)
}
