/*
 * Tests how tabs live and die across requests, pages, storage and accounts. Each test builds its
 * own browser with `aBrowser`, whose task `task` is on screen with a single start tab unless
 * records were stored for it. Time stands still unless a test advances it: `settle` lets pending
 * promises run, `untilSaved` also lets the delayed write happen. Several tests hold back a promise
 * of the storage or a page to fix the order in which overlapping requests meet.
 */
import { expect, test, vi } from 'vitest'
import type { BrowserAction, StoredTab } from '../../common/browser/index.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { aBrowser, area, settle } from './research-browser.fixture.ts'

const website = (id: string, url: string): StoredTab => ({ id, kind: 'website', url, title: id })
/**
 * Changes are written after a delay, and 150 ms is long enough for it to pass.
 */
const untilSaved = () => vi.advanceTimersByTimeAsync(150)

// The `file:` tab is dropped from the open and the closed tabs alike, and as it was the active
// one, `a` takes its place. The fixture's `present` is what gives `a` its page. Dropping a tab
// counts as a change, so the cleaned record is written back.
test('stored tabs come back suspended, and only the one on screen gets a page, which keeps its address until it loads', async () => {
  const tabs = [website('file', 'file:///etc/passwd'), website('a', 'https://a.org/'), website('b', 'https://b.org/')]
  const { state, shell, records, lastPage } = await aBrowser({ task: { tabs, activeId: 'file', closed: tabs } })
  await untilSaved()

  expect(shell.guests.all).toHaveLength(1)
  expect((await state()).tabs).toMatchObject([
    { id: 'a', url: 'https://a.org/', title: 'a', loading: true, suspended: false },
    { id: 'b', suspended: true },
  ])
  expect(records.get('anna/task')).toEqual({ tabs: tabs.slice(1), activeId: 'a', closed: tabs.slice(1) })
  // Titles are cut at 300 characters: of these 301, one goes.
  lastPage().finishLoad({ title: '题'.repeat(301) })
  expect((await state()).tabs[0]).toMatchObject({ title: '题'.repeat(300), loading: false, revision: 1 })
})

test('a tab shows the address that it was sent to while that loads, and its own again when the load is stopped', async () => {
  const { act, open, activeTab } = await aBrowser()
  const { tabId, page } = await open()

  await act({ kind: 'navigate', tabId, url: 'slow.org' })
  expect(await activeTab()).toMatchObject({ url: 'https://slow.org/', loading: true })
  await act({ kind: 'stop', tabId })
  expect((await activeTab())?.url).toBe('https://a.org/')

  // Once the load has finished, the address that was asked for must no longer cover the page's
  // own, or the move to `/next` would stay unseen.
  await act({ kind: 'navigate', tabId, url: 'b.org' })
  page.finishLoad()
  page.navigate('https://b.org/next')
  page.finishLoad()
  expect((await activeTab())?.url).toBe('https://b.org/next')
})

test('a start tab becomes a website, and looking at a task stores nothing', async () => {
  const { act, state, records, shownPages, lastPage } = await aBrowser()
  await untilSaved()
  // The task got a start tab when it was opened, yet that alone is no reason to write a record.
  expect(records.size).toBe(0)
  const [tab] = (await state()).tabs
  const tabId = tab?.id ?? ''
  expect(tab).toMatchObject({ kind: 'start', title: '新标签页' })
  await expect(act({ kind: 'reload', tabId })).rejects.toThrow('科研首页不支持此网页操作。')

  const { tabs } = await act({ kind: 'navigate', tabId, url: 'a.org' })

  expect(tabs).toMatchObject([{ id: tabId, kind: 'website', url: 'https://a.org/', title: '新标签' }])
  expect(shownPages()).toEqual([lastPage()])
})

// There are 22 tabs: the start tab and 21 websites. Closing number 3 activates number 4, and the
// loop then closes the other 21. The twenty closed last are the websites 20 down to 4, then 2, 1
// and 0, so number 3 has dropped out of the list.
test('a closed tab gives way to its right neighbour, the last one to a start tab, and twenty can be restored', async () => {
  const { act, open, state, urls, activeTab } = await aBrowser()
  const tabIds = []
  for (let index = 0; index < 21; index++) tabIds.push((await open(`https://a.org/${index}`)).tabId)
  await act({ kind: 'activate', tabId: tabIds[3] ?? '' })
  await act({ kind: 'close', tabId: tabIds[3] ?? '' })
  expect((await activeTab())?.url).toBe('https://a.org/4')

  for (const { id } of (await state()).tabs) await act({ kind: 'close', tabId: id })
  expect(await activeTab()).toMatchObject({ kind: 'start' })
  // One more than can be restored: the 21st finds the list empty and does nothing. That leaves the
  // new start tab and twenty websites, the one closed last coming first.
  for (let count = 0; count < 21; count++) await act({ kind: 'restore' })

  expect(await urls()).toHaveLength(21)
  expect((await urls()).slice(0, 3)).toEqual(['', 'https://a.org/20', 'https://a.org/19'])
})

test('the 25th page is refused in every way that it can be asked for, and nothing is lost by that', async () => {
  const { act, open, state } = await aBrowser()
  const startTabId = (await state()).activeId ?? ''
  // Closing a tab gives the `restore` below something to bring back, and frees its page again.
  await act({ kind: 'close', tabId: (await open()).tabId })
  const { tabId, page } = await open()
  // Adds 23 pages in another task to the one just opened, which makes 24. The start tab has no
  // page and doesn't count, while the limit spans all tasks.
  for (let count = 1; count < 24; count++) await open('https://b.org/', 'other')
  const before = await state()

  const asks: BrowserAction[] = [
    { kind: 'create', url: 'c.org' },
    { kind: 'navigate', tabId: startTabId, url: 'c.org' },
    { kind: 'restore' },
  ]
  // Only the tabs of the asking task that hold a page are named, although the other task holds 23
  // of the 24.
  const details = { active_count: 24, limit: 24, task_tab_ids: [tabId] }
  for (const ask of asks) await expect(act(ask)).rejects.toMatchObject({ code: 'BROWSER_CAPACITY', details })
  expect(page.openPopup('https://c.org/')).toBeUndefined()
  // Compares the whole state: the refused restore has kept its entry, the start tab is still one,
  // and only the notice is new.
  expect(await state()).toEqual({ ...before, notice: '网页标签已达上限，请关闭不需要的标签后重试。' })
})

test('a repeated create opens no second tab', async () => {
  const { act, urls, activeTab } = await aBrowser()
  await act({ kind: 'create', url: 'a.org', requestId: '1' })
  // Moves to the start tab, so that the repeat has to bring the website back to the front as well
  // as not open it twice.
  await act({ kind: 'home' })
  const { activeId } = await act({ kind: 'create', url: 'a.org', requestId: '1' })
  expect(await urls()).toEqual(['', 'https://a.org/'])
  expect((await activeTab())?.kind).toBe('website')
  await expect(act({ kind: 'create', url: 'b.org', requestId: '1' })).rejects.toThrow('打开请求的目标已变化。')

  // The id outlives its tab: a repeat after the close is accepted but opens nothing.
  await act({ kind: 'close', tabId: activeId ?? '' })
  await act({ kind: 'create', url: 'a.org', requestId: '1' })
  expect(await urls()).toEqual([''])
})

// Each row is laid over a valid request, so it names only what is wrong. `NaN` needs its own row
// because comparisons with it are false, and `toString` because every plain object inherits a
// property of that name. Hiding with an old epoch is refused in other words than `reload`, as it
// takes the way past the queue.
test.each<[object, string]>([
  [{ kind: 'present', visible: true, bounds: { ...area, width: 100_001 } }, '网页区域无效。'],
  [{ kind: 'create', url: 'file:///etc/passwd' }, '仅支持 HTTP 或 HTTPS 网址。'],
  [{ kind: 'zoom', factor: 0.4 }, '缩放范围为 50% 到 200%。'],
  [{ kind: 'zoom', factor: Number.NaN }, '缩放范围为 50% 到 200%。'],
  [{ kind: 'find', text: 'a'.repeat(1001) }, '查找内容过长。'],
  [{ kind: 'clearData', origin: 'https://a.org/' }, '网站来源无效。'],
  [{ kind: 'download', id: 'none', operation: 'open' }, '下载记录不存在。'],
  [{ kind: 'menu', menu: 'more', x: '1', y: 1 }, '菜单位置无效。'],
  [{ kind: 'suspend' }, '不自动回收已加载网页'],
  [{ kind: 'toString' }, '不支持的网页操作。'],
  [{ kind: 'reload', taskId: 'other' }, '网页不存在或不属于此任务。'],
  [{ kind: 'reload', taskId: '' }, '网页任务无效。'],
  [{ kind: 'reload', ownerEpoch: 'old' }, '网页操作已失效，请重新打开。'],
  [{ kind: 'present', visible: false, ownerEpoch: 'old' }, '网页操作已失效。'],
  [{ kind: 'answer', challengeId: 'none' }, '认证请求已失效。'],
])('request %# is refused in its own words', async (request, message) => {
  const { browser, open, state } = await aBrowser()
  const { tabId } = await open()
  const refusal = browser.action({ taskId: 'task', ownerEpoch: (await state()).ownerEpoch, tabId, ...request })
  await expect(refusal).rejects.toMatchObject({ name: 'DesktopError', message: expect.stringContaining(message) })
})

test('one page is shown, inside the window, and hiding it gets past a request that waits', async () => {
  const { browser, state, act, open, shownPages, storage } = await aBrowser()
  await open()
  const { page } = await open()
  await open('https://b.org/', 'other')
  await act({ kind: 'present', visible: true, obscured: true, bounds: area })
  expect(shownPages()).toEqual([])
  // The left edge rounds to 1000. The window is 1240 wide, so 240 of the 600 remain, and the
  // height rounds to 400.
  const bounds = { x: 999.6, y: 0, width: 600, height: 400.2 }
  const { ownerEpoch } = await act({ kind: 'present', visible: true, obscured: false, bounds })
  expect(shownPages()).toEqual([page])
  expect(page.placement).toMatchObject({ x: 1000, y: 0, width: 240, height: 400 })

  // Holds back the next load only, that of the task `slow`. Its request then occupies the queue,
  // and the `present` sent after it has to wait.
  const loading = deferred<undefined>()
  vi.spyOn(storage, 'load').mockReturnValueOnce(loading.promise)
  void state('slow')
  await settle()
  void browser.action({ kind: 'present', visible: true, bounds, taskId: 'task', ownerEpoch })
  // Awaited while the queue is still blocked: if hiding took its turn there, the test would hang
  // here.
  await browser.action({ kind: 'present', visible: false, taskId: 'task', ownerEpoch })
  expect(shownPages()).toEqual([])

  // The waiting `present` now runs and would show the page again, but the second withdrawal that
  // `hide` has queued comes right after it.
  loading.resolve(undefined)
  await settle()
  expect(shownPages()).toEqual([])
})

test('a page that has changed isn’t saved as a PDF, and one that hangs while it is printed can be closed', async () => {
  const { act, open, urls, shell } = await aBrowser()
  const { tabId, page } = await open()
  const saving = act({ kind: 'pdf', tabId })
  await settle()
  page.navigate('https://a.org/next')
  // The first answer goes to the dialog that is already open, the second to the PDF requested
  // below. The page moved on while the first dialog was waiting, so what the user chose to save is
  // no longer there.
  shell.dialogs.saveDialogs.answer('/no/such/folder/page.pdf', '/no/such/folder/hung.pdf')
  await expect(saving).rejects.toThrow('网页已变化，请重新保存。')

  // Printing never ends. The close below gets through because a PDF request holds the queue only
  // while its task is opened.
  page.printToPdf = () => new Promise(() => {})
  void act({ kind: 'pdf', tabId })
  await settle()
  await act({ kind: 'close', tabId })
  expect(await urls()).toEqual([''])
})

// The second page closes itself, which activates the tab of the first. When that page is lost, the
// tab keeps its address, and reloading gives it a new page.
test('a page that closes itself takes its tab along, while one that is lost leaves it suspended', async () => {
  const { act, open, activeTab, urls, lastPage, shownPages } = await aBrowser()
  const { tabId, page } = await open('https://lost.org/')
  ;(await open()).page.destroy('closed-itself')
  page.destroy('lost')

  expect(await urls()).toEqual(['', 'https://lost.org/'])
  expect(await activeTab()).toMatchObject({ suspended: true, loading: false })
  await act({ kind: 'reload', tabId })
  lastPage().finishLoad()
  expect(shownPages().map(({ state }) => state.url)).toEqual(['https://lost.org/'])
})

// Both changes happen before the delayed write. A write under the old name would leave a record
// `anna/task`, and one for the deleted task would bring it back.
test('changes that wait to be stored follow a renamed task, and go with a deleted one', async () => {
  const { browser, open, records, shownPages, urls } = await aBrowser()
  const { page } = await open()
  const doomed = await open('https://b.org/', 'doomed')
  browser.renameTask('task', 'thread')
  browser.deleteTask('doomed')
  await untilSaved()
  expect([...records.keys()]).toEqual(['anna/thread'])
  expect(shownPages()).toEqual([page])
  expect(doomed.page.isDestroyed()).toBe(true)

  // An archived session may come back.
  await open('https://c.org/', 'doomed')
  // Closing writes what is pending, and the next request reads it from the storage: a deleted id
  // can be used and stored again.
  await browser.close()
  expect(await urls('doomed')).toEqual(['', 'https://c.org/'])
})

// The first write fails and the second, made by closing, is held back. The reopened browser has to
// wait for it, or it would load a task that has no record yet.
test('a failed write is told, and tried again when the browser closes; a reopened one reads it back', async () => {
  const { browser, open, state, storage, urls } = await aBrowser()
  const { save } = storage
  const slowDisk = deferred()
  vi.spyOn(storage, 'save')
    .mockRejectedValueOnce(new Error('ENOSPC'))
    .mockImplementationOnce((...args) => slowDisk.promise.then(() => save(...args)))
  await open()
  await untilSaved()
  expect((await state()).notice).toBe('网页标签恢复信息未能保存。')

  void browser.close()
  const reopened = urls()
  await settle()
  slowDisk.resolve()
  expect(await reopened).toEqual(['', 'https://a.org/'])
})

test('when the account changes the browser closes by itself, and the next account gets nothing of the last', async () => {
  const { browser, account, open, state, shell, urls, records } = await aBrowser()
  const { page } = await open()
  const revoked = vi.fn()
  browser.events.on('mcpRevoked', revoked)
  const { ownerEpoch } = await state()
  expect(await browser.recents()).toHaveLength(1)

  account.key = 'ben'
  // Requests of the old page are refused as soon as the account differs, before the owner check
  // closes the browser.
  expect(page.partition.rules.allowRequest({ url: 'https://a.org/', method: 'GET', resourceType: 'image' }, page)).toBe(
    false,
  )
  // The owner check runs every 500 ms, so one round is enough to close the browser.
  await vi.advanceTimersByTimeAsync(500)

  expect(page.isDestroyed()).toBe(true)
  expect(page.partition.isClosed).toBe(true)
  expect(revoked.mock.calls.length).toBe(1)
  await expect(browser.action({ kind: 'home', taskId: 'task', ownerEpoch })).rejects.toThrow('已失效')
  expect(await urls()).toEqual([''])
  expect(await browser.recents()).toEqual([])
  // The second account has only looked at its task, so nothing is stored for it, and the first
  // one's record remains.
  expect([...records.keys()]).toEqual(['anna/task'])
  expect(new Set(shell.guests.partitions.map(({ options }) => options.name)).size).toBe(2)
})

// Closing during the load raises the generation, which the request compares once the load returns.
// Without that it would open a browser that nobody closes.
test('a request that was loading its task when the browser closed opens nothing', async () => {
  const { browser, storage, state } = await aBrowser()
  vi.spyOn(storage, 'load').mockImplementationOnce(() => browser.close().then(() => undefined))
  await expect(state()).rejects.toThrow('账号已切换。')
  expect(browser.taskControlStates()).toEqual([])
})

// At this moment no browser is current, so closing finds none to close. The request that is
// opening one must notice the new generation and close it itself, which is why both partitions end
// up closed.
test('a browser that closes while it opens lets go of its partition', async () => {
  const { browser, shell, state } = await aBrowser()
  await browser.close()
  const open = shell.guests.openPartition.bind(shell.guests)
  vi.spyOn(shell.guests, 'openPartition').mockImplementationOnce(options => {
    const opened = open(options)
    return browser.close().then(() => opened)
  })
  await expect(state()).rejects.toThrow('账号已切换。')
  expect(shell.guests.partitions.map(({ isClosed }) => isClosed)).toEqual([true, true])
})

test("the agent gets every website tab but those that were stopped, and never another account's", async () => {
  const tabs = [website('a', 'https://a.org/'), website('b', 'https://b.org/')]
  const { browser, act, state } = await aBrowser({ thread: { tabs, activeId: 'a', closed: [] } })
  const listed = async () => (await browser.mcpPages('anna', 'thread')).map(({ id }) => id)
  const retired = vi.fn()
  browser.events.on('tabRetired', retired)
  expect(await listed()).toEqual(['a', 'b'])

  // A call for another account is ignored without an error, and the pages stay.
  browser.mcpQuiesce('ben', 'thread')
  expect(await listed()).toEqual(['a', 'b'])
  browser.mcpQuiesce('anna', 'thread')
  expect(await listed()).toEqual([])
  expect((await state('thread')).tabs[0]).toMatchObject({ suspended: true, error: { code: 'BROWSER_STOPPED' } })
  // Reloading lifts the stop from `b` alone, so `a` stays off the agent's list.
  await act({ kind: 'reload', tabId: 'b' }, 'thread')
  const blank = await browser.mcpCreate('anna', 'thread')
  expect(await listed()).toEqual(['b', blank.id])
  browser.mcpClose('anna', 'thread', blank.id)
  // Stopping pages retires no tab; only the closed one is reported.
  expect(retired.mock.calls).toEqual([['anna', 'thread', blank.id]])
  expect(blank.contents.isDestroyed()).toBe(true)

  await expect(browser.mcpPages('ben', 'thread')).rejects.toThrow('OWNER_MISMATCH')
  expect(() => browser.mcpActivate('ben', 'thread', 'a')).toThrow('OWNER_MISMATCH')
  expect(() => browser.mcpClose('anna', 'task', 'a')).toThrow('不属于此任务')
  browser.setAgentToolsEnabled(false)
  await expect(listed()).rejects.toThrow('BROWSER_TOOLS_DISABLED')
})

// Room is given to the active tab first, then to the first 23 others. The list keeps the order of
// the tabs, so the active one, the last of the thirty, comes at the end.
test('the agent gets the active tab of a task with more tabs than there may be pages, and as many others as fit', async () => {
  const tabs = Array.from({ length: 30 }, (_, index) => website(`tab-${index}`, `https://a.org/${index}`))
  const { browser } = await aBrowser({ thread: { tabs, activeId: 'tab-29', closed: [] } })
  const listed = await browser.mcpPages('anna', 'thread')
  expect(listed).toHaveLength(24)
  expect(listed.at(-1)?.id).toBe('tab-29')
})

test('a page whose area was told before the window had grown is shown once it has', async () => {
  const { act, open, window, shownPages } = await aBrowser()
  await open()
  window.setBounds({ width: 640 })
  // The left edge, 737, lies beyond a window 640 wide, so no part is visible. The area is kept,
  // and at 1240 it fits whole, as 737 + 495 is 1232. No second `present` is needed.
  await act({ kind: 'present', visible: true, obscured: false, bounds: { x: 737, y: 160, width: 495, height: 600 } })
  expect(shownPages()).toEqual([])
  window.setBounds({ width: 1240 })
  expect(shownPages()).toMatchObject([{ placement: { x: 737, width: 495 } }])
})
