/*
 * Registers the window's two browser channels, one for actions and one for recent pages. Both pass
 * through `authorize` first, so `researchBrowser` is reached only after the session and browser
 * access are confirmed.
 */
import { DesktopError } from '../../common/errors/index.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import type { AccountClient } from '../account/index.ts'
import type { BrowserAccess, RegisterHandler } from '../core/index.ts'
import type { ResearchBrowser } from './research-browser.ts'

interface BrowserChannelDependencies {
  registerHandler: RegisterHandler
  account: Pick<AccountClient, 'accountKey' | 'requireLocalSession'>
  researchBrowser: ResearchBrowser
  checkBrowserAccess(accountKey: string): Promise<BrowserAccess>
}

export function registerBrowserChannels(dependencies: BrowserChannelDependencies): void {
  const { registerHandler, account, researchBrowser, checkBrowserAccess } = dependencies
  async function authorize(): Promise<void> {
    await account.requireLocalSession({ allowCached: true })
    // The key is read after the session check has passed, so it belongs to the account signed in
    // by then.
    await checkBrowserAccess(account.accountKey())
  }

  registerHandler('vrd:research-browser', async request => {
    await authorize()
    // Checked before the request is passed on, so `action` never receives this kind from here.
    if (fieldsOf(request).kind === 'agentControl')
      throw new DesktopError('USE_BROWSER_CONTROL', '请使用网页任务的控制入口。')
    return researchBrowser.action(request)
  })
  registerHandler('vrd:browser-recents', () => authorize().then(() => researchBrowser.recents()))
}
