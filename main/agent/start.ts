/*
 * Starts the runtime's verification and decides where model settings come from. The enterprise
 * edition reads them from its own store, other builds from the gateway's directory, and a
 * development profile can turn the gateway off. Every read is bound to the account key that the
 * caller holds.
 */
import { developmentProfile, isEnterpriseEdition } from '../../common/build.ts'
import { DesktopError, standardMessages } from '../../common/errors/index.ts'
import type { AccountServices } from '../account/index.ts'
import { type BuildInfo, type RuntimeStatusDependencies, startRuntimeStatus } from '../core/index.ts'
import type { EnterpriseModelStore } from './endpoints/enterprise-model-store.ts'
import { RuntimeClient } from './runtime-client.ts'

interface ModelSettingsDependencies extends Pick<AccountServices, 'account' | 'modelDirectory'> {
  enterpriseModels: EnterpriseModelStore
}

export function verifyRuntime(dependencies: RuntimeStatusDependencies & { buildInfo: BuildInfo }) {
  const { version } = dependencies.buildInfo
  // The runtime is started in its home folder, as no workspace is involved.
  return startRuntimeStatus(dependencies, (binary, home) => new RuntimeClient({ binary, home, cwd: home }, version))
}

/** How whoever works for an account learns which one it is, and how to reach a model in its name. */
export function startModelSettings({ account, modelDirectory, enterpriseModels }: ModelSettingsDependencies) {
  // Without a development profile the comparison is `undefined !== false`, so the gateway is used.
  // Only an explicit false turns it off.
  const usesGateway = !isEnterpriseEdition && developmentProfile?.accountModel !== false
  const localAuthorize = () => account.accountKey()

  async function read(accountKey: string, selection?: string) {
    // A caller that began under another account is refused before any settings are read.
    if (accountKey !== localAuthorize()) {
      throw new DesktopError(
        'SESSION_CHANGED',
        isEnterpriseEdition ? '本地身份已变更。' : standardMessages.SESSION_CHANGED,
      )
    }
    if (isEnterpriseEdition) return enterpriseModels.settings(selection)
    if (usesGateway) return modelDirectory.gatewayModel(selection)
    // With no source of models a named selection is an error, while no selection gives null.
    if (selection) throw new DesktopError('MODEL_UNAVAILABLE', '所选模型当前不可用。')
    return null
  }

  const readImageReferenceSettings = (accountKey: string) =>
    usesGateway ? modelDirectory.gatewayImageSettings(accountKey) : null
  return { localAuthorize, modelSettingsAdapter: { read, readImageReferenceSettings } }
}
