/*
 * Carries out the requests that act on one tab, through a table from kind to function. Those that
 * need a live page get it from `pageOf`, which provides one if the tab has none, while copying or
 * opening the address just reads the tab's state. What a function returns is what its caller can
 * wait for: saving a PDF lasts until the file is written, whereas closing and finding return at
 * once. A start tab has neither page nor address to offer, so such requests throw on it.
 */
import { zoomRange } from '../../../common/browser/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { replaceChosenFile } from '../../../lib/files/replace-chosen-file.ts'
import type { Guest } from '../../../shell/index.ts'
import type { AccountBrowser } from '../account-browser.ts'
import { ownerMismatch, requireAddress } from '../browser-errors.ts'
import type { BrowserTab } from '../tabs/browser-tab.ts'

type Fields = Record<string, unknown>

/** The kinds of request that name a tab. */
export const tabRequests = {
  activate({ tabs }, tab) {
    tabs.materialize(tab)
    tabs.activate(tab)
  },
  // Not awaited: the page may ask the user first, and other requests mustn't wait for that.
  close: ({ tabs }, tab) => void tabs.requestRemoval(tab),
  suspend() {
    throw new DesktopError('UNSAFE_SUSPEND', '无法可靠判断未提交表单，不自动回收已加载网页。请手动关闭标签。')
  },
  navigate,
  reload,
  stop: (browser, tab) => pageOf(browser, tab).stop(),
  back: (browser, tab) => pageOf(browser, tab).goBack(),
  forward: (browser, tab) => pageOf(browser, tab).goForward(),
  print: (browser, tab) => pageOf(browser, tab).print(),
  copyURL: ({ dependencies }, tab) => dependencies.shell.clipboard.writeText(websiteAddress(tab)),
  external: ({ dependencies }, tab) => dependencies.shell.system.openExternal(requireAddress(websiteAddress(tab))),
  zoom,
  find,
  pdf,
} satisfies Record<string, (browser: AccountBrowser, tab: BrowserTab, request: Fields) => unknown>

const notOnStartTab = () => invalidInput('科研首页不支持此网页操作。')

function pageOf({ tabs }: AccountBrowser, tab: BrowserTab): Guest {
  const guest = tabs.materialize(tab)
  if (!guest) throw notOnStartTab()
  return guest
}

function websiteAddress(tab: BrowserTab): string {
  if (tab.isStartTab) throw notOnStartTab()
  return tab.state.url
}

/**
 * A deliberate new attempt lifts what earlier ones had used up: the login count starts from 0, and
 * a download may open its dialog even just after a refusal.
 */
function startAfresh({ downloads }: AccountBrowser, tab: BrowserTab): void {
  downloads.noteUse(tab)
  tab.authAttempts = 0
  tab.state.error = undefined
}

function navigate(browser: AccountBrowser, tab: BrowserTab, { url }: Fields): void {
  const address = requireAddress(url)
  startAfresh(browser, tab)
  if (tab.guest) {
    tab.state.url = address
    // While this is set, updates from the page show this address instead of the one that the page
    // is still on. It is cleared when the load arrives, fails or is stopped.
    tab.awaitedUrl = address
    tab.guest.load(address)
  } else browser.tabs.materializeAt(tab, address)
}

function reload(browser: AccountBrowser, tab: BrowserTab): void {
  // Read before `pageOf`, which gives the tab a page and would make this true every time. A page
  // that has only just been made needs no reload on top.
  const hadPage = tab.guest !== undefined
  const guest = pageOf(browser, tab)
  startAfresh(browser, tab)
  if (!hadPage) return
  // A first load that was stopped has left the page blank.
  if (guest.state.url === tab.state.url) guest.reload()
  else guest.load(tab.state.url)
}

function zoom(browser: AccountBrowser, tab: BrowserTab, { factor }: Fields): void {
  const guest = pageOf(browser, tab)
  // Written as a negated range so that NaN, which fails every comparison, is refused too.
  if (typeof factor !== 'number' || !(factor >= zoomRange.least && factor <= zoomRange.most)) {
    throw invalidInput('缩放范围为 50% 到 200%。')
  }
  // Zoom factors are fractions that may come back slightly rounded, so a difference this small
  // counts as no change.
  if (Math.abs(factor - guest.state.zoom) > 0.000001) guest.setZoom(factor)
}

function find(browser: AccountBrowser, tab: BrowserTab, { text, next, forward }: Fields): void {
  const guest = pageOf(browser, tab)
  if (typeof text !== 'string' || text.length > 1000) throw invalidInput('查找内容过长。')
  // Not awaited: a page that hangs would hold up every later request.
  guest.find(text, { next: next === true, backwards: forward === false }).then(
    result => {
      tab.find = text ? result : undefined
      browser.emit(tab.task)
    },
    // The page has crashed or gone, which the tab shows.
    () => {},
  )
}

async function pdf(browser: AccountBrowser, tab: BrowserTab): Promise<void> {
  const guest = pageOf(browser, tab)
  // Each navigation raises the revision. If it is 7 here and the page moves on while the dialog is
  // open, `check` finds 8 and throws before anything is printed. The second check covers the
  // printing itself, so the chosen file is replaced only once the bytes are known to belong to the
  // page that was asked for.
  const { revision } = tab.state
  function check(): void {
    if (!browser.isValid()) throw ownerMismatch()
    if (tab.state.revision !== revision) throw new DesktopError('NAVIGATION_CHANGED', '网页已变化，请重新保存。')
  }
  const path = await browser.dependencies.shell.dialogs.showSaveDialog({
    title: '保存网页 PDF',
    defaultPath: '网页.pdf',
    filters: [{ name: 'PDF', extensions: ['pdf'] }],
  })
  if (!path) return
  check()
  const bytes = await guest.printToPdf()
  check()
  await replaceChosenFile(path, { prefix: '.vrd-page-', mode: 0o666, write: file => file.writeFile(bytes) })
}
