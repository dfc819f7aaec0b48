/*
 * Shows the right-click menu of a guest page, made up of link entries, edit commands that fit the
 * target, and a reload. The open menu and its entries share one condition: the account, the guest
 * and the unlocked tab must still be as they were.
 */
import { findWebAddress } from '../../../common/browser/index.ts'
import { toDesktopError } from '../../../common/errors/index.ts'
import type { EditCommand, Guest, GuestContextMenu, MenuItem } from '../../../shell/index.ts'
import type { AccountBrowser } from '../account-browser.ts'
import type { BrowserTab } from '../tabs/browser-tab.ts'

const editLabels: Record<EditCommand, string> = {
  undo: '撤销',
  redo: '重做',
  cut: '剪切',
  copy: '复制',
  paste: '粘贴',
  selectAll: '全选',
}

export function showContextMenu(
  browser: AccountBrowser,
  tab: BrowserTab,
  guest: Guest,
  menu: GuestContextMenu,
): Promise<void> {
  const { system, clipboard } = browser.dependencies.shell
  // Tested while the menu stands and again on each click, because the guest can be replaced or the
  // tab locked between two 50 ms checks.
  const isUsable = () => browser.isValid() && tab.guest === guest && !browser.handOver?.isLocked(tab)

  function entry(label: string, act: () => unknown): MenuItem {
    async function choose(): Promise<void> {
      if (isUsable()) await act()
    }
    // A failed action reaches the user as a notice on the task, since nobody awaits the click.
    const explain = (error: unknown) => browser.notifyAnew(tab.task, toDesktopError(error).message)
    return { label, click: () => void choose().catch(explain) }
  }

  const link = findWebAddress(menu.linkUrl)
  const linkItems = (url: string): MenuItem[] => [
    entry('在此任务新标签打开', () => browser.tabs.create(tab.task, url)),
    entry('在系统浏览器打开', () => system.openExternal(url)),
    entry('复制链接', () => clipboard.writeText(url)),
    'separator',
  ]
  const editItems = editCommands(menu).map(name =>
    name === 'separator' ? name : entry(editLabels[name], () => guest.edit(name)),
  )
  const items = [...(link ? linkItems(link) : []), ...editItems, entry('刷新', () => guest.reload())]
  return browser.menu.show({ items: () => (isUsable() ? items : undefined), at: menu, checkEveryMs: 50 })
}

function editCommands({ isEditable, selectedText }: GuestContextMenu): (EditCommand | 'separator')[] {
  // An editable field gets the full set even without a selection.
  if (isEditable) return ['undo', 'redo', 'separator', 'cut', 'copy', 'paste', 'selectAll']
  return selectedText ? ['copy', 'selectAll'] : []
}
