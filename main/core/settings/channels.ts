/*
 * Serves reading and changing the settings over one channel: a request of undefined reads,
 * anything else has to pass validation as an update. A local session is required first, and a
 * cached one will do.
 */
import type { RegisterHandler } from '../bridge/channel-types.ts'
import type { AppSettings } from './app-settings.ts'
import { validateSettingsUpdate } from './settings-update.ts'

interface SettingsChannelDependencies {
  registerHandler: RegisterHandler
  appSettings: AppSettings
  account: { accountKey(): string; requireLocalSession(check: { allowCached: boolean }): Promise<void> }
  /** `read` fails for a model that the account can't use. */
  modelSettingsAdapter: { read(accountKey: string, selection: string): Promise<unknown> }
  sessionManager: { memory: { status(): Promise<unknown> } }
}

export function registerSettingsChannel(dependencies: SettingsChannelDependencies): void {
  const { registerHandler, appSettings, account, modelSettingsAdapter, sessionManager } = dependencies

  registerHandler('vrd:app-settings', async request => {
    await account.requireLocalSession({ allowCached: true })
    if (request === undefined) return appSettings.read()
    validateSettingsUpdate(request)
    const { defaultModel } = request.patch
    // Rejects before anything is saved when the account can't use the model. A null, which clears
    // the choice, needs no check.
    if (defaultModel) await modelSettingsAdapter.read(account.accountKey(), defaultModel)
    const result = await appSettings.update(request)
    if (request.patch.longTermMemoryEnabled === undefined) return result
    // The settings are already on disk here, so a failing memory service adds a warning instead of
    // failing the request.
    return sessionManager.memory.status().then(
      () => result,
      () => ({ ...result, warning: '设置已保存，长期记忆服务暂未完成同步。' }),
    )
  })
}
