import { invalidInput } from '../../../common/errors/index.ts'
import type { AccountBrowser } from '../account-browser.ts'
import { readOnly } from '../browser-errors.ts'
import type { BrowserTask } from '../tabs/browser-task.ts'
import { type MenuChoice, toolbarItems } from './toolbar-items.ts'

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)

/** Returns once the menu stands. It is bound to the tab that is active now, and closes when that is no longer on screen. */
export function showToolbarMenu(browser: AccountBrowser, task: BrowserTask, request: Record<string, unknown>): void {
  const { menu, x, y } = request
  if ((menu !== 'more' && menu !== 'downloads') || !isFiniteNumber(x) || !isFiniteNumber(y)) {
    throw invalidInput('菜单位置无效。')
  }
  const { window } = browser.dependencies
  const { activeId } = task
  const isOnScreen = () => window.isVisible() && !window.isMinimized() && browser.placement.isDisplayed(task)
  const isUsable = () => browser.isValid() && isOnScreen() && task.activeId === activeId
  if (!isUsable()) throw readOnly()

  let chosen: MenuChoice | undefined
  const choose = (choice: MenuChoice) => {
    chosen = choice
  }
  const items = () => (isUsable() ? toolbarItems(menu, browser.state(task), choose) : undefined)
  void browser.menu.show({ items, at: { x, y }, checkEveryMs: 200 }).then(() => {
    if (!isUsable()) return
    // This returns the focus to the button, so it comes before a choice that wants the focus elsewhere.
    browser.command(task, `${menu}Closed`)
    if (chosen) carryOut(browser, task, chosen)
  })
}

function carryOut(browser: AccountBrowser, task: BrowserTask, choice: MenuChoice): void {
  if (typeof choice === 'string') {
    browser.command(task, choice)
    return
  }
  browser.dependencies
    .action({ ...choice, taskId: task.id, ownerEpoch: browser.epoch })
    .catch(() => browser.notifyAnew(task, '操作未完成，请重试。'))
}
