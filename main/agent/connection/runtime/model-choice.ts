/*
 * Reads a model's settings for the current account and mirrors them into the conversation state.
 * Reading neither stores the choice nor shows it; choose does both, while modelStatus shows what
 * the present choice yields and leaves the choice alone.
 */
import { isModelId, modelDisplayLabel } from '../../../../common/account/index.ts'
import type { ConversationState } from '../../../../common/conversation/index.ts'
import { DesktopError, invalidInput, standardError } from '../../../../common/errors/index.ts'
import type { ModelSettings } from '../../launch/model-settings.ts'
import type { ConnectionContext } from '../context.ts'

/**
 * The id to compare selections by; the model name serves only where the settings have no
 * selectionId.
 */
export const selectionOf = (settings: ModelSettings): string => settings.selectionId ?? settings.model

export const modelUnavailable = () => new DesktopError('MODEL_UNAVAILABLE', '所选模型当前不可用，请重新选择。')

export const modelConfigRequired = () =>
  new DesktopError(
    'MODEL_CONFIG_REQUIRED',
    '此安装包未包含模型执行配置，请联系分发者提供已配置的安装包。重复安装当前版本无法解决。',
  )

/** The model that the user has chosen, and its settings as the account has them now. */
export class ModelChoice {
  selectedModel: string | undefined

  constructor(private readonly context: ConnectionContext) {}

  async readModel(selection = this.selectedModel): Promise<ModelSettings | null> {
    // Without any selection the check is skipped, and models.read decides which settings apply.
    if (selection !== undefined && !isModelId(selection)) throw invalidInput('无效模型。')
    const { context } = this
    const { owner } = context
    const fence = context.scope()
    const settings = await context.dependencies.models.read(owner, selection)
    // Owner and scope were taken before the read, so settings fetched for one account are not
    // returned after a change to another.
    if ((await context.authorize()) !== owner || !fence.holds) throw standardError('SESSION_CHANGED')
    // A direct endpoint without a selectionId accepts any selection: its model 'local' passes for
    // 'other'. Elsewhere, settings for 'a' in answer to 'b' are refused, as are missing ones.
    // Missing settings come back as null only when nothing was selected.
    const servesAny = settings?.transport === 'direct' && !settings.selectionId
    if (selection && !servesAny && (!settings || selectionOf(settings) !== selection)) throw modelUnavailable()
    return settings
  }

  async modelStatus(): Promise<ConversationState> {
    await this.context.guard()
    this.show(await this.readModel())
    this.context.changed()
    return this.context.state
  }

  choose(settings: ModelSettings): void {
    this.selectedModel = selectionOf(settings)
    this.show(settings)
  }

  private show(settings: ModelSettings | null): void {
    const { state } = this.context
    state.modelReady = settings !== null
    state.model = settings ? selectionOf(settings) : undefined
    if (!settings) state.modelLabel = '尚未配置模型服务'
    else state.modelLabel = settings.transport === 'direct' ? settings.model : modelDisplayLabel(settings.model)
  }
}
