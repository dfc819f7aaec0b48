import { describeNetError, findShortcutCommand, isBrowsableUrl, type TabError } from '../../../common/browser/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import type { Guest } from '../../../shell/index.ts'
import type { AccountBrowser } from '../account-browser.ts'
import { showContextMenu } from '../menus/context-menu.ts'
import type { BrowserTab } from '../tabs/browser-tab.ts'
import { untitledTabTitle } from '../tabs/task-record.ts'
import { observeLoads } from './observe-loads.ts'

const longestTitle = 300
const rejectingStatuses = [403, 429]

const siteRejected = {
  code: 'SITE_REJECTED',
  message: '网站拒绝或限制了此请求。可以在系统浏览器继续，但其登录状态不会迁移回 VRD。',
}
const pageCrashed = { code: 'PAGE_CRASHED', message: '网页进程已退出，请刷新重试。' }
const pageUnresponsive = { code: 'PAGE_UNRESPONSIVE', message: '网页暂时没有响应，可关闭标签后重试。' }

/** Wires a tab to its new page. The page's end, which is its last event, is the tab keeper's business. */
export function followPage(browser: AccountBrowser, tab: BrowserTab, guest: Guest): void {
  followLoading(browser, tab, guest)
  followUser(browser, tab, guest)
  browser.recents.follow(guest)
  observeLoads(guest, tab.task)
  guest.events.on('popup', (popup, { url, background }) =>
    browser.tabs.adopt(tab, popup, { url, background: background || browser.handOver?.isDriving(tab.task) === true }),
  )
  for (const name of ['navigation-started', 'crashed', 'destroyed'] as const) {
    guest.events.on(name, () => browser.questions.cancelFor(tab))
  }
}

function followLoading(browser: AccountBrowser, tab: BrowserTab, guest: Guest): void {
  const { events } = guest
  // Until its first document a page calls itself blank, which must not replace the address that the tab is waiting for.
  let hasDocument = false

  function update(): void {
    const { url, title, loading, canGoBack, canGoForward, zoom } = guest.state
    // It may have been called off.
    if (tab.state.loading && !loading) tab.awaitedUrl = undefined
    tab.state.loading = loading
    tab.state.back = canGoBack
    tab.state.forward = canGoForward
    tab.state.zoom = zoom
    if (hasDocument) {
      if (isBrowsableUrl(url)) tab.state.url = tab.awaitedUrl ?? url
      tab.state.title = cutText(title, longestTitle) || untitledTabTitle
    }
    browser.changed(tab.task)
  }
  function arrive(): void {
    tab.awaitedUrl = undefined
    update()
  }
  function show(error: TabError | undefined): void {
    tab.state.error = error
    update()
  }

  events.on('changed', update)
  for (const name of ['navigated', 'navigated-in-page', 'load-failed'] as const) events.on(name, arrive)
  events.on('navigation-started', () => {
    tab.state.revision++
    show(undefined)
  })
  events.on('navigated', ({ status }) => {
    hasDocument = true
    tab.find = undefined
    if (status < 400) tab.authAttempts = 0
    show(rejectingStatuses.includes(status) ? siteRejected : tab.state.error)
  })
  events.on('load-failed', ({ code }) => {
    hasDocument = true
    // Calling off the last login fails the load, and that reason says more.
    show(tab.state.error?.code === 'AUTH_FAILED' ? tab.state.error : describeNetError(code))
  })
  events.on('crashed', () => show(pageCrashed))
  events.on('unresponsive', () => show(pageUnresponsive))
  events.on('responsive', () => show(tab.state.error === pageUnresponsive ? undefined : tab.state.error))
}

function followUser(browser: AccountBrowser, tab: BrowserTab, guest: Guest): void {
  const { events } = guest
  events.on('context-menu', menu => showContextMenu(browser, tab, guest, menu))
  events.on('input', ({ type }) => {
    if (type !== 'keyDown' && type !== 'mouseDown') return
    tab.wasUsed = true
    browser.downloads.noteUse(tab)
    browser.dependencies.events.emit('used', tab.task.id)
  })
  events.on('shortcut', ({ key, shift }) => {
    const command = findShortcutCommand(key, shift)
    // The window applies a command to the tab that the user sees, so the agent's keys in another mustn't give one.
    if (!command || tab !== tab.task.activeTab || !browser.placement.isDisplayed(tab.task)) return
    if (browser.handOver?.isLocked(tab)) return
    if (command === 'address' || command === 'find') guest.blur()
    browser.command(tab.task, command)
  })
}
