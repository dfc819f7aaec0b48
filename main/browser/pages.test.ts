/*
 * Exercises pages through fake guests: load errors, permission and login questions, pop-ups,
 * downloads, menus, shortcuts and recent sites. A test makes the guest emit an event or calls the
 * partition's rules directly, then reads the task state, the recorded events or the fake shell.
 * Questions are promises that stay open until `answer`, a timeout or a change of the page settles
 * them, so tests often hold one unawaited. Timers are simulated; `settle` lets pending work finish
 * without a user step.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ObservationEvent } from '../../common/observation.ts'
import type { FakeGuest } from '../../shell/fake/guests.fixture.ts'
import { setObservationSink } from '../core/index.ts'
import { aBrowser, settle } from './research-browser.fixture.ts'

/**
 * Never aborted, so no question in these tests ends because its caller gave up.
 */
const { signal } = new AbortController()
const permit = (page: FakeGuest, permission: string, origin = 'https://a.org') =>
  page.partition.rules.allowPermission({ permission, origin }, page, signal)
const logIn = (page: FakeGuest, origin: string, isProxy = false) =>
  page.partition.rules.answerLogin({ origin, isProxy }, page, signal)

// The third column is the code expected on a `preview.failed` event. It is undefined for the
// rejected and the unresponsive page, although the tab itself shows an error for both.
test.each<[string, (page: FakeGuest) => void, string | undefined]>([
  ['SITE_REJECTED', page => page.finishLoad({ status: 429 }), undefined],
  ['DNS_FAILED', page => page.failLoad('ERR_NAME_NOT_RESOLVED'), 'DNS_FAILED'],
  ['PAGE_CRASHED', page => page.crash(), 'PAGE_CRASHED'],
  ['PAGE_UNRESPONSIVE', page => page.events.emit('unresponsive'), undefined],
])('%s stands until the next navigation', async (code, happen, observedCode) => {
  const { open, activeTab } = await aBrowser()
  const { page } = await open()
  const observed: ObservationEvent[] = []
  setObservationSink(event => observed.push(event))
  // The sink outlives the test unless it is removed, and would go on collecting events from later
  // ones.
  onTestFinished(() => setObservationSink(undefined))

  page.navigate('https://a.org/next')
  happen(page)
  expect((await activeTab())?.error?.code).toBe(code)
  expect(observed.find(({ event_name }) => event_name === 'preview.failed')?.error_code).toBe(observedCode)
  // The same page navigates again, which is what must clear the error.
  page.navigate('https://a.org/')
  expect((await activeTab())?.error).toBeUndefined()
})

// Answering again lifts only the unresponsive state; a crash stands even if a `responsive` event
// follows.
test.each([
  ['unresponsive', undefined],
  ['crashed', 'PAGE_CRASHED'],
] as const)('once it answers again, a page that was told as %s has the error %s', async (event, code) => {
  const { open, activeTab } = await aBrowser()
  const { page } = await open()
  page.events.emit(event)
  page.events.emit('responsive')
  expect((await activeTab())?.error?.code).toBe(code)
})

test('a permission is asked once, in place of the page; one that was never shown is asked again', async () => {
  const { act, open, state, answer, shownPages } = await aBrowser()
  const { page } = await open()
  // Full screen is granted without a question.
  expect(await permit(page, 'fullscreen')).toBe(true)

  const location = permit(page, 'geolocation')
  // Refused because another question is open. It was never shown to the user, so this refusal is
  // not remembered and the camera is asked for further down.
  expect(await permit(page, 'media')).toBe(false)
  expect((await state()).challenge).toMatchObject({ origin: 'https://a.org', message: '网站请求权限：位置信息' })
  // The page leaves the screen while its question stands, and is back once that is answered.
  expect(shownPages()).toEqual([])
  await answer(true)
  expect(await location).toBe(true)
  // Resolves with no second answer, so the consent was remembered.
  expect(await permit(page, 'geolocation')).toBe(true)
  expect(shownPages()).toEqual([page])

  const camera = permit(page, 'media')
  expect((await state()).challenge?.message).toBe('网站请求权限：摄像头或麦克风')
  // After two minutes without an answer the question counts as refused. It had been shown, so the
  // next request is refused without asking.
  await vi.advanceTimersByTimeAsync(120_000)
  expect(await camera).toBe(false)
  expect(await permit(page, 'media')).toBe(false)

  const other = await open('https://b.org/')
  await act({ kind: 'clearData', origin: 'https://b.org' })
  expect(page.partition.cleared).toEqual(['https://b.org'])
  expect(page.isDestroyed()).toBe(false)
  expect(other.page.isDestroyed()).toBe(true)
  // Index 2 because the start page and the first site come before it. The tab survives with its
  // address, though its page has been destroyed.
  expect((await state()).tabs[2]).toMatchObject({ url: 'https://b.org/', suspended: true })
  // Location was allowed earlier, yet it is asked again: clearing the data of b.org also dropped
  // the remembered answer for a.org.
  void permit(page, 'geolocation')
  expect((await state()).challenge).toBeDefined()
})

// In each case the promise must settle with a refusal, or the page would wait for an answer that
// can no longer come.
test.each<[string, (page: FakeGuest, fixture: Awaited<ReturnType<typeof aBrowser>>) => unknown]>([
  ['its page navigates', page => page.navigate('https://a.org/next')],
  ['its page crashes', page => page.crash()],
  ['its task is deleted', (_, { browser }) => browser.deleteTask('task')],
  ['the browser closes', (_, { browser }) => browser.close()],
])('a question is refused when %s', async (_, happen) => {
  const fixture = await aBrowser()
  const { page } = await fixture.open()
  const asked = permit(page, 'geolocation')
  await happen(page, fixture)
  expect(await asked).toBe(false)
  expect((await fixture.state()).challenge).toBeUndefined()
})

test('a ninth question is refused at once', async () => {
  const { open } = await aBrowser()
  // Eight tabs, because a single page can have only one question open. The promises are left
  // pending to keep all eight places taken.
  for (let count = 0; count < 8; count++) void permit((await open()).page, 'media')
  expect(await permit((await open()).page, 'media')).toBe(false)
})

test('a login names the server that gets the password, and the fourth in a row is not asked', async () => {
  const { open, state, answer, activeTab } = await aBrowser()
  const { page } = await open()

  const login = logIn(page, 'https://pictures.example')
  expect((await state()).challenge).toMatchObject({ kind: 'login', origin: 'https://pictures.example' })
  await answer(true, { username: 'anna' })
  // A password left out of the answer becomes an empty string.
  expect(await login).toEqual({ username: 'anna', password: '' })
  // These are the second and third logins in the row. The proxy is named with port 80, the default
  // for `http`, and a refusal gives no credentials even though the answer carries some.
  for (const attempt of [2, 3]) {
    const refused = logIn(page, 'http://proxy.example', true)
    expect((await state()).challenge?.origin, `attempt ${attempt}`).toBe('代理 proxy.example:80')
    await answer(false, { username: 'anna', password: 'secret' })
    expect(await refused).toBeUndefined()
  }

  // The fourth attempt names yet another server, so the count belongs to the page's run of logins
  // and not to one origin. It ends in an error on the tab.
  expect(await logIn(page, 'https://a.org')).toBeUndefined()
  expect((await activeTab())?.error?.code).toBe('AUTH_FAILED')
})

test('a page with unsaved work is left or closed only with consent', async () => {
  const { act, open, state, answer, urls } = await aBrowser()
  const { tabId, page } = await open()
  // Makes both leaving and closing ask first.
  page.hasUnsavedWork = true

  await act({ kind: 'navigate', tabId, url: 'b.org' })
  expect((await state()).challenge?.message).toBe('网站有未保存的内容。是否离开此页面？')
  await answer(false)
  await act({ kind: 'close', tabId })
  expect((await state()).challenge?.message).toBe('网站有未保存的内容。是否关闭此标签？')
  await answer(false)
  // A refused departure must not leave the tab looking as if it were still loading.
  expect(page.state.loading).toBe(false)
  expect(await urls()).toEqual(['', 'https://a.org/'])

  await act({ kind: 'close', tabId })
  await answer(true)
  // Closing goes on after the answer has been given, so the list is read only when that work is
  // done.
  await settle()
  expect(await urls()).toEqual([''])
})

test('four pop-ups in ten seconds become tabs of their opener, and the fifth is refused', async () => {
  const { browser, open, state, shownPages } = await aBrowser()
  const { tabId, page } = await open()
  const announced = vi.fn()
  browser.events.on('mcpPagesChanged', announced)
  // Refused for its address, and not counted: four more pop-ups still open below.
  expect(page.openPopup('file:///etc/passwd')).toBeUndefined()

  const popup = page.openPopup('https://b.org/')
  // The second argument opens these three in the background, which is why only the first pop-up is
  // on screen.
  for (let count = 0; count < 3; count++) page.openPopup('https://c.org/', true)
  expect(page.openPopup('https://d.org/')).toBeUndefined()

  expect(shownPages()).toEqual([popup])
  expect(announced).toHaveBeenCalledWith('task', expect.objectContaining({ contents: popup, openerId: tabId }))
  // Six tabs: the start page, the opener and four pop-ups.
  expect(await state()).toMatchObject({ tabs: { length: 6 }, notice: expect.stringContaining('已阻止过多弹窗') })
  // Ten seconds later the earlier pop-ups no longer count, and one may open again.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(page.openPopup('https://d.org/')).toBeDefined()
})

test('a refused pop-up is told of anew when somebody clicks again, and not when the page tries by itself', async () => {
  const { open, events } = await aBrowser()
  const { page } = await open()
  const click = () => page.events.emit('input', { type: 'mouseDown', button: 0, x: 1, y: 1 })
  // Counts changes of notice and not events, since one notice can be repeated in many states. The
  // same words count twice only if the notice was cleared in between.
  const told = () =>
    events
      .flatMap(event => (event.kind === 'state' ? (event.state.notice ?? '') : []))
      .filter((notice, index, notices) => notice && notice !== notices[index - 1]).length
  // The counts run on: the first click tells once, the attempt without a click adds nothing, and
  // the second click makes it two.
  for (const [act, times] of [
    [click, 1],
    [() => {}, 1],
    [click, 2],
  ] as const) {
    act()
    page.openPopup('mailto:anna@a.org')
    expect(told()).toBe(times)
  }
})

test("a download is the user's unless the agent takes it, and its menu follows it", async () => {
  const { browser, act, open, state, shell } = await aBrowser()
  const { page } = await open()
  // A returned path means the agent takes the file, so no save dialog uses up one of the answers
  // prepared below.
  browser.mcpDownload = (_taskId, _page, { suggestedName }) => (suggestedName === 'agent.csv' ? '/traces/1' : undefined)
  // The first answer goes to `counts.csv`; the second, undefined, cancels `unwanted.csv`.
  shell.dialogs.saveDialogs.answer('/home/anna/counts.csv', undefined)
  expect((await page.startDownload('https://a.org/1', 'agent.csv')).path).toBe('/traces/1')
  const download = await page.startDownload('https://a.org/2', 'counts.csv')
  await page.startDownload('https://a.org/3', 'unwanted.csv')
  download.progress(2048, 0)

  await act({ kind: 'menu', menu: 'downloads', x: 1, y: 2 })
  const [menu] = shell.popups
  expect(menu?.labels).toEqual(['counts.csv · 下载中 · 2/? KB', 'unwanted.csv · 已取消 · 0/? KB'])
  // The file is still downloading, so this must open nothing. The single `openPath` call at the
  // end comes from the menu.
  await act({ kind: 'download', id: (await state()).downloads[0]?.id ?? '', operation: 'open' })
  download.progress(4096, 4096)
  download.end('completed')
  // The open menu compares its items every 200 ms, so the finished label can be chosen only after
  // that.
  await vi.advanceTimersByTimeAsync(200)
  menu?.choose('counts.csv · 已完成 · 4/4 KB', '打开文件')
  await settle()

  expect(shell.callsOf('system.openPath')).toEqual([['/home/anna/counts.csv']])
})

test('a flood of downloads asks for one at a time, and a refusal quiets its page until that is used again', async () => {
  const { act, open, shell } = await aBrowser()
  const { saveDialogs } = shell.dialogs
  const { tabId, page } = await open()
  const asked = () => saveDialogs.shown.map(({ defaultPath }) => defaultPath).join('')
  async function download(...names: string[]): Promise<void> {
    for (const name of names) void page.startDownload(`https://a.org/${name}`, name)
    await settle()
  }
  await download('a', 'b', 'c')
  expect(asked()).toBe('a')
  // The path answers `a`, and the undefined refuses `b`, which comes up next. That refusal drops
  // `c`, already waiting, and `d` after it.
  saveDialogs.answer('/home/anna/a', undefined)
  await download('d')
  expect(asked()).toBe('ab')

  saveDialogs.answer(undefined, undefined)
  // A reload by the user counts as use, so `e` is asked. Its refusal drops `f`, while `g`, five
  // seconds later, is asked without another reload.
  await act({ kind: 'reload', tabId })
  await download('e', 'f')
  await vi.advanceTimersByTimeAsync(5000)
  await download('g')
  expect(asked()).toBe('abeg')
})

test('of a page that moves faster than its visits are stored, only the last is', async () => {
  const { open, visits } = await aBrowser()
  const { page } = await open()
  // Lets the visit from opening be stored first, so it is not counted among the new ones.
  await settle()
  const before = visits.length
  // All 200 moves happen without an await, so none can be stored before the last has arrived.
  for (let step = 1; step <= 200; step++) {
    page.events.emit('navigated-in-page', { url: `https://a.org/${step}`, isMainFrame: true })
  }
  await settle()
  expect(visits.slice(before).map(([, { url }]) => url)).toEqual(['https://a.org/200'])
})

test('the more menu belongs to the tab on screen', async () => {
  const { act, open, shell, events, answer } = await aBrowser()
  const showMenu = () => act({ kind: 'menu', menu: 'more', x: 1, y: 2 }).then(() => shell.popups.at(-1))
  const commands = () => events.flatMap(event => (event.kind === 'shortcut' ? event.command : []))
  const overStartTab = await showMenu()
  // Copying the address is disabled on the start page, and the fake menu throws for an entry it
  // does not offer.
  expect(() => overStartTab?.choose('复制网址')).toThrow('offers no')
  const { page } = await open()
  // Opening a site changes the active tab. The next check, at most 200 ms later, closes the menu,
  // and no `moreClosed` follows because the menu lost its tab.
  await vi.advanceTimersByTimeAsync(200)
  expect(overStartTab?.isOpen).toBe(false)
  expect(commands()).toEqual([])

  // The open question takes the page's place on screen, so the toolbar menu is refused until it is
  // answered.
  void permit(page, 'media')
  await expect(showMenu()).rejects.toMatchObject({ code: 'BROWSER_READ_ONLY' })
  await answer(false)
  ;(await showMenu())?.choose('页内查找')
  ;(await showMenu())?.choose('复制网址')
  await settle()
  // `moreClosed` comes before `find`: it returns the focus to the button, and afterwards the
  // search would lose it.
  expect(commands()).toEqual(['moreClosed', 'find', 'moreClosed'])
  expect(shell.clipboardText).toBe('https://a.org/')
})

test('what the user tries again and fails is told again, in the same words', async () => {
  const { act, open, shell, events } = await aBrowser()
  await open()
  vi.spyOn(shell.system, 'openExternal').mockRejectedValue(new Error('no browser'))
  for (let attempt = 0; attempt < 2; attempt++) {
    await act({ kind: 'menu', menu: 'more', x: 1, y: 2 })
    shell.popups.at(-1)?.choose('在系统浏览器打开')
    await settle()
  }
  const notices = events.flatMap(event => (event.kind === 'state' ? (event.state.notice ?? '') : []))
  // Two distinct appearances, although the text is the same, so the first notice must have been
  // cleared before the second.
  expect(notices.filter((notice, index) => notice && notice !== notices[index - 1])).toHaveLength(2)
})

test('a right click offers what lies under it, and a shortcut counts only in the page on screen', async () => {
  const { open, shell, urls, events, lastPage } = await aBrowser()
  const { page } = await open()
  function rightClick(linkUrl: string, selectedText = '') {
    page.events.emit('context-menu', { x: 1, y: 2, linkUrl, selectedText, isEditable: false })
    return shell.popups.at(-1)
  }
  // A `javascript:` address is no web address, so the link entries are missing and only the
  // selection and reload are offered.
  expect(rightClick('javascript:alert(1)', 'text')?.labels).toEqual(['复制', '全选', '刷新'])
  rightClick('https://b.org/')?.choose('在此任务新标签打开')
  expect(await urls()).toEqual(['', 'https://a.org/', 'https://b.org/'])

  // The new tab has taken the screen, so this key goes to a hidden page and gives no command. The
  // one on the visible page does, and takes the focus off it.
  page.events.emit('shortcut', { key: 'w', shift: false })
  lastPage().events.emit('shortcut', { key: 'l', shift: false })
  expect(events.filter(({ kind }) => kind === 'shortcut')).toEqual([
    { kind: 'shortcut', taskId: 'task', command: 'address' },
  ])
  expect(lastPage().calls).toContainEqual(['blur'])
})

test('recent sites: one for each origin, with its last title and its first icon that is a picture', async () => {
  const { browser, open, visits } = await aBrowser()
  const { page } = await open()
  async function visit(url: string, loaded?: { status?: number; title?: string }) {
    page.navigate(url)
    page.finishLoad(loaded)
    await settle()
  }
  async function offerIcon(type: string) {
    vi.spyOn(page, 'fetch').mockResolvedValue({ status: 200, type, body: new Uint8Array([1]) })
    page.events.emit('favicons', ['chrome://icon', 'https://a.org/icon'])
    await settle()
  }
  // The HTML reply is no picture, the GIF is taken despite its parameter, and the PNG comes too
  // late to replace it.
  for (const type of ['text/html', 'image/gif; q=1', 'image/png']) await offerIcon(type)
  await visit('https://b.org/')
  // A page answered with 404 must not appear among the recent sites.
  await visit('https://gone.org/', { status: 404 })
  await visit('https://a.org/2', { title: ' 第二\n页 ' })

  const newest = { url: 'https://a.org/2', title: '第二 页', icon: 'data:image/gif;base64,AQ==' }
  // The second site reported no title, so it goes by its origin. Line breaks and outer spaces in
  // the first title are tidied into single spaces.
  expect(await browser.recents()).toMatchObject([newest, { title: 'https://b.org' }])
  expect(visits.at(-1)).toMatchObject(['anna', newest])
  for (let index = 0; index < 11; index++) await visit(`https://${index}.org/`)
  // Eleven new sites come before a.org, which stands twelfth and last. b.org would be thirteenth
  // and has dropped out, so the list holds twelve.
  expect((await browser.recents()).slice(11)).toMatchObject([newest])
})
