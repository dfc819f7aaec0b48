/*
 * Turns a task's state into the items of the toolbar menus. Items do nothing themselves: a click
 * hands its choice to the callback, and the toolbar menu carries that out after closing. Labels
 * and enabled flags come from the state alone, so building the items again shows whether an open
 * menu is out of date.
 */
import {
  type BrowserAction,
  type BrowserCommand,
  type BrowserDownloadState,
  type BrowserTaskState,
  blankAddress,
  type ToolbarMenuName,
} from '../../../common/browser/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import type { MenuItem } from '../../../shell/index.ts'

/** A request as the window would send it, or a command that only concerns the window. */
export type MenuChoice = BrowserAction | BrowserCommand

type MakeEntry = (label: string, choice: MenuChoice, enabled?: boolean) => MenuItem

const statusTexts: Record<BrowserDownloadState['status'], string> = {
  progressing: '下载中',
  completed: '已完成',
  cancelled: '已取消',
  interrupted: '下载失败',
}

export function toolbarItems(
  menu: ToolbarMenuName,
  state: BrowserTaskState,
  choose: (choice: MenuChoice) => void,
): MenuItem[] {
  const entry: MakeEntry = (label, choice, enabled = true) => ({ label, enabled, click: () => choose(choice) })
  if (menu === 'more') return moreItems(state, entry)
  // An empty list still yields one disabled line, so the menu has something to show.
  if (state.downloads.length === 0) return [{ label: '暂无下载', enabled: false }]
  return state.downloads.map(download => downloadItem(download, entry))
}

function moreItems({ tabs, activeId, canRestore }: BrowserTaskState, entry: MakeEntry): MenuItem[] {
  const tab = tabs.find(({ id }) => id === activeId)
  // The empty id goes only with disabled entries, because without an active tab `isWebsite` is
  // false.
  const tabId = tab?.id ?? ''
  const isWebsite = tab?.kind === 'website'
  return [
    entry('恢复关闭的标签', { kind: 'restore' }, canRestore),
    entry('复制网址', { kind: 'copyURL', tabId }, isWebsite),
    entry('在系统浏览器打开', { kind: 'external', tabId }, isWebsite && tab.url !== blankAddress),
    entry('页内查找', 'find', isWebsite),
    entry('打印', { kind: 'print', tabId }, isWebsite),
    entry('保存 PDF', { kind: 'pdf', tabId }, isWebsite),
    'separator',
    entry('网页数据', 'data'),
  ]
}

function downloadItem({ id, name, status, received, total }: BrowserDownloadState, entry: MakeEntry): MenuItem {
  const kib = (bytes: number) => Math.round(bytes / 1024)
  // Line breaks are replaced first, so a file name cannot split its label over several lines.
  const shortName = cutText(name.replaceAll(/[\r\n]/g, ' '), 70)
  // A total of 0 means the size is unknown: 2048 bytes received reads `2/? KB`, and 4096 of 4096
  // reads `4/4 KB`.
  return {
    label: `${shortName} · ${statusTexts[status]} · ${kib(received)}/${total ? kib(total) : '?'} KB`,
    submenu: [
      entry('取消下载', { kind: 'download', id, operation: 'cancel' }, status === 'progressing'),
      entry('打开文件', { kind: 'download', id, operation: 'open' }, status === 'completed'),
      entry('显示位置', { kind: 'download', id, operation: 'reveal' }, status === 'completed'),
    ],
  }
}
