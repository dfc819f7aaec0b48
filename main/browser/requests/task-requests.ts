/*
 * Carries out the requests that concern a whole task, once `ResearchBrowser` has opened the task
 * and checked the owner epoch. The request's fields arrive as `unknown`, so the handlers here
 * check the ones they use before changing anything. `create`, `home` and `restore` go through the
 * account's `tabs`, whose `create` may refuse for lack of room, and so they do their own
 * bookkeeping only after it has returned.
 */
import { type BrowserArea, findWebOrigin } from '../../../common/browser/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { fieldsOf, isTextBetween } from '../../../lib/pure/records.ts'
import type { AccountBrowser } from '../account-browser.ts'
import { requireAddress } from '../browser-errors.ts'
import { showToolbarMenu } from '../menus/toolbar-menu.ts'
import type { BrowserTask } from '../tabs/browser-task.ts'

type Fields = Record<string, unknown>

/** The kinds of request that concern a task as a whole. */
export const taskRequests = {
  present,
  create,
  home,
  restore,
  clearData,
  download,
  menu: showToolbarMenu,
} satisfies Record<string, (browser: AccountBrowser, task: BrowserTask, request: Fields) => unknown>

function present({ placement, tabs }: AccountBrowser, task: BrowserTask, { visible, obscured, bounds }: Fields): void {
  const area = requireArea(bounds)
  if (!visible) {
    placement.withdraw(task)
    return
  }
  // Only a literal `true` counts as obscured; a missing field means that the page may show.
  placement.present(task, area, obscured === true)
  if (task.activeTab) tabs.materialize(task.activeTab)
}

function requireArea(bounds: unknown): BrowserArea {
  const { x, y, width, height } = fieldsOf(bounds)
  const fits = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 100_000
  if (fits(x) && fits(y) && fits(width) && fits(height)) return { x, y, width, height }
  throw invalidInput('网页区域无效。')
}

function create(
  { tabs, createdTabs }: AccountBrowser,
  task: BrowserTask,
  { url, background, requestId }: Fields,
): void {
  // The key holds the task's id, so request `1` of two tasks never collides: `task|1` and
  // `other|1`. Without a usable id each call opens a tab.
  const key = isTextBetween(requestId, 1, 200) ? `${task.id}|${requestId}` : undefined
  const knownId = key && createdTabs.findTabId(key, url)
  if (knownId) {
    const known = task.tabs.find(({ id }) => id === knownId)
    // The tab was opened and has been closed since. A late repeat must not bring it back.
    if (!known) return
    tabs.materialize(known)
    tabs.activate(known)
    return
  }
  const tab = tabs.create(task, url === undefined ? undefined : requireAddress(url), {
    background: background === true,
  })
  // Remembered with the address as it was asked for, and only now: a refused create leaves its id
  // free for another try.
  if (key) createdTabs.remember(key, url, tab.id)
}

function home({ tabs }: AccountBrowser, task: BrowserTask): void {
  tabs.activate(task.tabs.find(tab => tab.isStartTab) ?? tabs.create(task))
}

function restore({ tabs }: AccountBrowser, task: BrowserTask): void {
  const [newest] = task.closed
  if (!newest) return
  // It stays restorable when there is no room for its page.
  tabs.create(task, newest.kind === 'start' ? undefined : newest.url)
  task.closed.shift()
}

async function clearData(browser: AccountBrowser, task: BrowserTask, { origin }: Fields): Promise<void> {
  if (origin !== undefined && (typeof origin !== 'string' || findWebOrigin(origin) !== origin)) {
    throw invalidInput('网站来源无效。')
  }
  await browser.clearData(origin)
  browser.notifyAnew(task, '已清除网页数据，相关网站需要重新登录。请重新激活标签。')
}

async function download(browser: AccountBrowser, task: BrowserTask, { id, operation }: Fields): Promise<void> {
  const { system } = browser.dependencies.shell
  const listed = browser.downloads.of(task).find(state => state.id === id)
  if (!listed) throw invalidInput('下载记录不存在。')
  if (operation === 'cancel') browser.downloads.cancel({ id: listed.id })
  // Opening or revealing a download that isn't complete does nothing and raises no error.
  if (listed.status !== 'completed') return
  if (operation === 'open') await system.openPath(listed.path)
  if (operation === 'reveal') await system.showInFolder(listed.path)
}
