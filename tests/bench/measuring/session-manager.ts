// A session manager in this process, on the built runtime.

import { join, resolve } from 'node:path'
import { defaultAppSettings } from '../../../common/settings/index.ts'
import { newId, systemClock } from '../../../lib/pure/clock.ts'
import type { AgentHost } from '../../../main/agent/index.ts'
import { RuntimeClient } from '../../../main/agent/runtime-client.ts'
import type { SessionManagerDependencies } from '../../../main/sessions/session-dependencies.ts'
import { SessionManager } from '../../../main/sessions/session-manager.ts'

interface Options {
  userData: string
  sealer: SessionManagerDependencies['sealer']
  serviceOrigin: string
  /** The account's token at the model gateway. */
  apiKey: string
  playwrightFactory?: AgentHost['playwrightFactory']
}

/**
 * Both authorize functions below answer with this one key, so they can't disagree.
 */
export const accountKey = 'a'.repeat(64)

/**
 * The agent host gets its homeRoot from here too, so a caller finds the same folder.
 */
export const accountsFolder = (userData: string) => join(userData, 'divur-accounts')

/**
 * Account, settings and model are fixed values here, so no window has to supply them. The path of
 * the runtime's binary is resolved against the working directory, so the process has to be started
 * from the folder that holds resources.
 */
export function openSessionManager(options: Options): SessionManager {
  const { userData, sealer, serviceOrigin, apiKey, playwrightFactory } = options
  const model = { url: `${serviceOrigin}/api/model/v1`, apiKey, model: 'vrd-default' }
  return new SessionManager({
    agentHost: {
      binary: resolve('resources/runtime/bin/virelo-runtime'),
      homeRoot: accountsFolder(userData),
      userData,
      serviceOrigin,
      playwrightFactory,
      request: fetch,
      createClient: launch => new RuntimeClient(launch, '1.0.0'),
      authorize: async () => accountKey,
      models: { read: async () => model },
    },
    sealer,
    localAuthorize: () => accountKey,
    // The same number as in the settings below; it stays constant, so the account never seems to
    // change.
    accountRevision: () => 1,
    appSettings: { read: async () => ({ accountRevision: 1, settings: defaultAppSettings() }) },
    modelFreeCatalog: false,
    clock: systemClock,
    newId,
  })
}
