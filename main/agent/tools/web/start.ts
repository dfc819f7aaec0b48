/*
 * Wires up the web search adapter and gives it its view of the user's settings.
 */
import { isEnterpriseEdition } from '../../../../common/build.ts'
import type { AppSettings } from '../../../core/index.ts'
import { WebSearchTools, type WebSearchToolsDependencies } from './web-search-tools.ts'
import { accountChanged } from './web-tool-error.ts'

type StartDependencies = Omit<WebSearchToolsDependencies, 'access'> & { appSettings: Pick<AppSettings, 'read'> }

export function startWebSearch({ account, businessRequests, appSettings }: StartDependencies) {
  async function access(owner: string) {
    const { accountRevision, settings } = await appSettings.read()
    if (account.accountKey() !== owner) throw accountChanged()
    // Switched off gives `false`; account revision 1 with settings revision 4 gives `1:4`.
    return settings.webSearchEnabled && `${accountRevision}:${settings.revision}`
  }
  // Without an adapter, `serveWebCall` answers with a failure.
  return {
    webSearchAdapter: isEnterpriseEdition ? undefined : new WebSearchTools({ account, businessRequests, access }),
  }
}
