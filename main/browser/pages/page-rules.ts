import {
  blankAddress,
  browserShortcuts,
  isBrowsableUrl,
  originLabel,
  type SiteAnswer,
} from '../../../common/browser/index.ts'
import type { Guest, GuestRules, LoginQuestion, PartitionOptions } from '../../../shell/index.ts'
import type { AccountBrowser } from '../account-browser.ts'
import type { BrowserTab } from '../tabs/browser-tab.ts'
import type { SiteQuestion } from './site-questions.ts'

const popupLimit = 4
const popupWindowMs = 10_000
const loginAttemptLimit = 3

/** What the pages of an account's partition may do. Their `alert`, `confirm` and `prompt` are left to the shell. */
export function pageRules(browser: AccountBrowser): Omit<PartitionOptions, 'name' | 'lasting'> {
  const { tabs, permissions, downloads } = browser
  const tabOf = (guest: Guest) => (browser.isValid() ? tabs.identify(guest) : undefined)
  return {
    blanksDataFrames: true,
    shortcuts: browserShortcuts.map(({ key, shift }) => ({ key, shift })),
    allowRequest: () => browser.isValid(),
    allowNavigation: ({ url }) => isBrowsableUrl(url),
    allowPopup: popupRule(browser, tabOf),
    ...(browser.handOver && { answerDialog: browser.handOver.answerDialog }),

    async allowPermission(question, guest, signal) {
      const tab = tabOf(guest)
      if (!tab) return false
      return (await permissions.decide(question, asked => ask(browser, tab, asked, signal))) && browser.isValid()
    },

    async allowLeaving({ closing }, guest, signal) {
      const tab = tabOf(guest)
      const message = `网站有未保存的内容。${closing ? '是否关闭此标签？' : '是否离开此页面？'}`
      const question = { kind: 'beforeunload', origin: originLabel(guest.state.url), message } as const
      if (!tab) return false
      // The user's wish to leave ends whatever the page was asking.
      browser.questions.cancelFor(tab)
      return (await ask(browser, tab, question, signal))?.accepted ?? false
    },

    async answerLogin(question, guest, signal) {
      const tab = tabOf(guest)
      if (!tab || !countLoginAttempt(browser, tab)) return undefined
      const answer = await ask(browser, tab, loginQuestion(question), signal)
      return answer?.accepted ? { username: answer.username ?? '', password: answer.password ?? '' } : undefined
    },

    placeDownload(download, guest) {
      const tab = tabOf(guest)
      if (!tab) return undefined
      if (guest.state.url === blankAddress) forgetAddress(browser, tab)
      return (
        browser.dependencies.mcpDownload(tab.task.id, tab.toMcpPage(guest), download) ?? downloads.take(tab, download)
      )
    },
  }
}

async function ask(
  browser: AccountBrowser,
  tab: BrowserTab,
  question: SiteQuestion,
  signal: AbortSignal,
): Promise<SiteAnswer | undefined> {
  const answer = await browser.questions.ask(tab, question, signal)
  return browser.isValid() ? answer : undefined
}

function popupRule(browser: AccountBrowser, tabOf: (guest: Guest) => BrowserTab | undefined): GuestRules['allowPopup'] {
  let allowedAt: number[] = []
  return ({ url }, opener) => {
    const tab = tabOf(opener)
    if (!tab) return false
    const now = browser.dependencies.clock.now()
    allowedAt = allowedAt.filter(time => Math.abs(now - time) < popupWindowMs)
    if (!isBrowsableUrl(url) || allowedAt.length >= popupLimit) {
      return refusePopup(browser, tab, '已阻止过多弹窗或不支持的协议。请在网站中手动重试。')
    }
    if (browser.tabs.isFull) {
      return refusePopup(browser, tab, '网页标签已达上限，请关闭不需要的标签后重试。')
    }
    allowedAt.push(now)
    return true
  }
}

/** A link that the user clicks must not fail in silence, though they dismissed the same words before. */
function refusePopup(browser: AccountBrowser, tab: BrowserTab, notice: string): false {
  if (tab.wasUsed) browser.notifyAnew(tab.task, notice)
  else browser.notify(tab.task, notice)
  tab.wasUsed = false
  return false
}

/** A tab that was opened for a file shows nothing, and would download it again each time it gets a page. */
function forgetAddress(browser: AccountBrowser, tab: BrowserTab): void {
  tab.awaitedUrl = undefined
  tab.state.url = blankAddress
  tab.state.loading = false
  browser.changed(tab.task)
}

/** Returns whether the user may be asked once more. */
function countLoginAttempt(browser: AccountBrowser, tab: BrowserTab): boolean {
  if (++tab.authAttempts <= loginAttemptLimit) return true
  tab.state.error = { code: 'AUTH_FAILED', message: '认证多次失败，请刷新后重试。' }
  browser.emit(tab.task)
  return false
}

/** Names the server that gets the password. It needn't be the page's: a picture from another site can ask, too. */
function loginQuestion({ origin, isProxy }: LoginQuestion): SiteQuestion {
  if (!isProxy) return { kind: 'login', origin, message: '网站需要 HTTP 认证' }
  const { protocol, hostname, port } = new URL(origin)
  const proxy = `${hostname}:${port || (protocol === 'https:' ? 443 : 80)}`
  return { kind: 'login', origin: `代理 ${proxy}`, message: '代理服务器需要认证' }
}
