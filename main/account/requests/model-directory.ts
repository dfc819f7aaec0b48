/*
 * Asks the gateway which models the account may use and turns the answer into a catalogue or into
 * the settings for one model. Every call fetches the directory again, within the session it
 * started in, and parses it in another module. The settings join the connection details, which
 * include the session's token, with what the directory says of the chosen model. A fence keeps
 * these two halves from belonging to different accounts.
 */
import {
  type AccountModelCatalog,
  type CatalogModel,
  isModelId,
  type ModelAbilities,
} from '../../../common/account/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { ServiceAnswer } from '../http/service-answer.ts'
import type { AccountClient } from '../session/account-client.ts'
import { sessionTexts } from '../session/session-texts.ts'
import { type GatewayDirectory, type MemoryModels, malformedDirectory, parseDirectory } from './model-entries.ts'

export interface ImageReferenceSettings {
  url: string
  /**
   * The token of the signed-in session itself, so it has to be handled as a secret and is of use
   * only as long as that session.
   */
  apiKey: string
  image_files: { enabled: true; credential_mode: 'independent' }
}

/** All that the agent runtime needs to reach one model through the gateway. */
export interface GatewayModelSettings extends ImageReferenceSettings, ModelAbilities {
  model: string
  memories?: MemoryModels
  memoryCapabilities?: Record<string, ModelAbilities>
  webSearch?: true
  apply_patch_tool_type: 'freeform' | null
  supports_search_tool: boolean
}

/**
 * Serves twice: as the base address handed to the runtime, and with "/models" added for the
 * directory.
 */
const gatewayPath = '/api/model/v1'
const directoryTimeoutMs = 15_000
const directoryLimit = { limitBytes: 8 * MiB, tooLarge: malformedDirectory }

/** The models that the account's membership allows. Nothing is cached: a membership may change at any time. */
export class ModelDirectory {
  constructor(
    private readonly account: AccountClient,
    private readonly origin: string,
  ) {}

  /**
   * Works without a request, from what the account client holds now. The caller names the account
   * it means, so settings prepared for one account can't be filled with another's token.
   */
  gatewayImageSettings(accountKey: string): ImageReferenceSettings {
    const { token, signedInRevision } = this.account
    if (!token || signedInRevision === undefined) throw new DesktopError('LOGIN_REQUIRED', sessionTexts.loginRequired)
    if (accountKey !== this.account.accountKey()) throw new DesktopError('SESSION_CHANGED', sessionTexts.changed)
    return {
      url: this.origin + gatewayPath,
      apiKey: token,
      image_files: { enabled: true, credential_mode: 'independent' },
    }
  }

  async gatewayModels(): Promise<AccountModelCatalog> {
    return (await this.gatewayDirectory()).catalog
  }

  /** Without an id, the default model. */
  async gatewayModel(id?: string): Promise<GatewayModelSettings> {
    if (id !== undefined && !isModelId(id)) throw invalidInput('无效模型。')
    // The directory request has a fence of its own, but the token is read only after that request.
    // Without this outer fence and its check, a switch in between could pair one account's models
    // with another's token.
    const fence = this.account.fence()
    const directory = await this.gatewayDirectory()
    fence.check()
    // The key is read and compared in the same step, so the comparison inside can't fail here. It
    // is the fence that covers the time before.
    return { ...this.gatewayImageSettings(this.account.accountKey()), ...modelSettingsOf(directory, id) }
  }

  private async gatewayDirectory(): Promise<GatewayDirectory> {
    const fence = this.account.fence()
    // A cached session is enough here, unlike for the library and group requests.
    await this.account.requireSession({ allowCached: true })
    const call = { timeoutMs: directoryTimeoutMs, signals: [this.account.signal] }
    return this.account.send(fence, `${gatewayPath}/models`, call, readDirectory)
  }
}

/** What the directory says of one model; without an id, of the default one. */
export function modelSettingsOf({ catalog, memory, webSearch }: GatewayDirectory, id: string | undefined) {
  const { id: model, capabilities, reasoningEfforts } = chooseModel(catalog, id)
  // Defaults apply to undefined only. A null for the patch tool therefore stays null, while a
  // model that says nothing about it gets "freeform".
  const { applyPatchToolType = 'freeform', supportsSearchTool = false } = capabilities ?? {}
  // Absent abilities leave their keys out instead of setting them to undefined, and spreading an
  // undefined memory adds nothing.
  return {
    model,
    ...(reasoningEfforts && { reasoningEfforts }),
    ...(capabilities && { capabilities }),
    ...memory,
    ...(webSearch && { webSearch }),
    apply_patch_tool_type: applyPatchToolType,
    supports_search_tool: supportsSearchTool,
  }
}

async function readDirectory(answer: ServiceAnswer): Promise<GatewayDirectory> {
  if (answer.ok) return parseDirectory(await answer.json(directoryLimit, malformedDirectory))
  // Only 403 is put down to the membership. Other statuses, 401 included, are reported as a
  // directory that is unavailable for now.
  const message = answer.status === 403 ? '当前账号没有可用会员或模型权限，请在账户中查看会员。' : '模型目录暂不可用。'
  throw new DesktopError('MODEL_UNAVAILABLE', message)
}

function chooseModel({ models, defaultModel }: AccountModelCatalog, id: string | undefined): CatalogModel {
  // The default goes through the same search as a chosen id, so a default that isn't listed, or an
  // empty list, ends in the error below.
  const model = models.find(offered => offered.id === (id ?? defaultModel))
  if (model) return model
  // With an id the user can pick another model. Without one even the default is missing, so the
  // text points to the membership's settings.
  const message = id ? '所选模型当前不可用，请重新选择。' : '当前会员没有可用模型，请检查后台套餐的允许模型配置。'
  throw new DesktopError('MODEL_UNAVAILABLE', message)
}
