/*
 * Drives the application's built-in browser through its real window, against journal and archive
 * sites served by the test's own services. Tests begin in a session whose first turn has ended,
 * with the web panel open, and then work on two levels: `web` acts inside the shown web page,
 * while `journey.control` acts on the window around it. Text in the page or a control in the
 * window is waited for before the next step, because the two sides don't change at the same
 * moment. Restarts, reloads and kills discard the window, after which the session and its web
 * panel have to be opened again.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { sha256Hex } from '../../lib/sha256.ts'
import { archive, journal } from '../../services/sites/site.ts'
import type { Journey } from '../support/journeys/journey.ts'
import { aScientist, openSession, sendMessage, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import {
  addressOn,
  clickBesidePage,
  pressKeys,
  resizeWindow,
  ShownPage,
  screenPicture,
} from '../support/journeys/web-pages.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'
import { faults } from '../support/services.ts'
import { accessibilityProblems } from '../support/window/accessibility.ts'

/**
 * The web panel is opened from within a session, so a task is started and its first turn awaited
 * before the button is clicked. Tests that count turns afterwards start from one, not zero.
 */
async function aBrowsingScientist() {
  const { journey, folder } = await aScientist()
  await startTask(journey, folder, '你好')
  await untilTurnsEnded(journey, 1)
  await journey.control('button', '网页').click()
  return { journey, folder, web: new ShownPage(journey) }
}

async function chooseMore(journey: Journey, label: string): Promise<void> {
  await journey.control('button', '网页更多操作').click()
  await journey.control('menuitem', label).click()
}

/**
 * The session goes by the text of its first message, which `aBrowsingScientist` sent. A new window
 * starts without the panel open, so the same wait and click are needed again.
 */
async function reopenBrowser(journey: Journey): Promise<void> {
  await openSession(journey, '你好')
  await untilTurnsEnded(journey, 1)
  await journey.control('button', '网页').click()
}

/**
 * Takes the page out of the journey at the moment of the call, so it also works after a restart
 * has given the journey a new page.
 */
const tabTitles = ({ page }: Journey) => page.getByRole('tab').allInnerTexts()
const shownPages = ({ page }: Journey) => page.locator('.seat.shown')

test('a person logs in through a pop-up, reads, saves and downloads, and is still logged in after a restart', async () => {
  const { journey, folder, web } = await aBrowsingScientist()
  const { page } = journey
  await journey.control('textbox', '搜索或输入网址').fill(addressOn(journey, journal))
  await page.keyboard.press('Enter')
  await web.click('接受 Cookie')
  await web.click('登录')
  // The name is typed further down without naming a field, and so goes to whatever has the focus.
  // The pop-up must first have put it on its reader field.
  await web.until('document.activeElement.name === "reader"')
  await screenPicture(journey, 'pop-up')
  await web.click('登录')
  await page.keyboard.type('Lin')
  await page.keyboard.press('Enter')
  await web.untilText('已登录：Lin')
  // A single title shows both that the pop-up has closed itself and that the login reached the
  // page that opened it.
  await expect.poll(() => tabTitles(journey)).toEqual(['最新文章 - 演示生物学报'])

  await web.click('查找附近的馆藏')
  await journey.control('dialog', '网站请求').getByText('网站请求权限：位置信息').waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await screenPicture(journey, 'permission')
  await journey.control('button', '取消').click()
  // The site gives up after two seconds, which the pictures may have taken. The refusal is remembered.
  await web.click('查找附近的馆藏')
  await web.untilText('未获准读取位置。')

  await web.click('低氧处理')
  await web.untilText('讨论')
  await pressKeys(journey, 'ctrl+f')
  await journey.control('searchbox', '页内查找').waitFor()
  // The text occurs twice in the article, so the counter goes from 1/2 to 2/2 on Enter.
  // `insertText` hands over the characters without key presses, which Chinese ones don't have.
  await page.keyboard.insertText('24 小时')
  await page.getByText('1/2', { exact: true }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('2/2', { exact: true }).waitFor()
  await screenPicture(journey, 'article')
  await journey.control('button', '关闭查找').click()
  // Opened a second time to close it from the keyboard, as the button was used before.
  await pressKeys(journey, 'ctrl+f')
  await journey.control('searchbox', '页内查找').press('Escape')
  await journey.control('searchbox', '页内查找').waitFor({ state: 'detached' })

  await chooseMore(journey, '网页数据')
  await journey.control('button', '放大网页').click()
  await journey.control('button', '110%').waitFor()
  // No web page is shown while the data panel is open. The zoom is therefore changed on a hidden
  // page, and its effect can be read in the page after the panel closes.
  await expect.poll(() => shownPages(journey).count()).toBe(0)
  await screenPicture(journey, 'data-panel')
  await journey.control('button', '关闭面板').click()
  await web.until('Math.abs(devicePixelRatio - 1.1) < 0.01')
  const usualSize = await resizeWindow(journey, { width: 900, height: 700 })
  await journey.control('button', '折叠对话').waitFor({ state: 'detached' })
  const surfaceWidth = await page.locator('.vrd-research-surface').evaluate(({ clientWidth }) => clientWidth)
  // `innerWidth` counts CSS pixels, which zooming makes larger. At 110% a surface 880 wide gives a
  // page about 800 wide, and 800 × 1.1 is 880 again. The margin of 3 takes up the rounding of
  // `innerWidth` to whole pixels. A page that had kept its width from before the resize would fall
  // outside it.
  await web.until(`Math.abs(innerWidth * devicePixelRatio - ${surfaceWidth}) < 3`)
  await resizeWindow(journey, usualSize)

  const pdf = join(folder, 'article.pdf')
  expect(await journey.saveAs(pdf, () => chooseMore(journey, '保存 PDF'))).toMatch(/网页\.pdf$/)
  // A Chromium of its own is started to print it.
  await expect.poll(() => readFile(pdf, 'latin1').catch(() => ''), { timeout: 100_000 }).toMatch(/^%PDF-/)

  await web.click('VDA-1001', 'right')
  await clickBesidePage(journey.control('menuitem', '在此任务新标签打开'))
  const table = join(folder, 'counts.csv')
  // The path on disk is chosen by the test, while the returned name is the one that was suggested
  // for the file.
  expect(await journey.saveAs(table, () => web.click('下载 '))).toMatch(/hypoxia-counts\.csv$/)
  await journey.control('button', '下载').click()
  // The file is read just once below, so the download has to be complete by then.
  await journey.control('menuitem', /^hypoxia-counts.csv · 已完成/).waitFor()
  await page.keyboard.press('Escape')
  await screenPicture(journey, 'data-set')
  // The data set's page states a checksum. Finding that of the saved file there proves that the
  // download arrived whole.
  await web.untilText(sha256Hex(await readFile(table)))

  await pressKeys(journey, 'ctrl+w')
  await expect.poll(() => tabTitles(journey)).toHaveLength(1)
  // Brings back the data set's tab that was just closed, which the next click needs since the
  // download link is on it.
  await pressKeys(journey, 'ctrl+shift+t')
  await journey.saveAs(join(folder, 'again.csv'), () => web.click('在新窗口下载'))
  await expect.poll(() => readFile(join(folder, 'again.csv'), 'utf8').catch(() => '')).toMatch(/^gene,/)
  // The link opened a tab of its own that became a download instead of a page, so its address is
  // empty. The tab stays until it is closed by hand.
  expect(await journey.control('textbox', '网页地址').inputValue()).toBe('')
  await journey.control('button', '关闭网页 新标签').click()
  // Closing a tab must leave the keyboard focus on the tab that is selected next, or a keyboard
  // user would lose their place.
  await page.locator('[role="tab"][aria-selected="true"]:focus').waitFor()
  await web.untilText('在新窗口下载')
  await pressKeys(journey, 'ctrl+t')
  await journey.control('navigation', '最近浏览').getByRole('button', { name: archive.hostName }).waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await screenPicture(journey, 'start-page')

  await journey.restart()
  await reopenBrowser(journey)
  await journey.control('tab', /^低氧处理后/).click()
  await web.untilText('已登录：Lin')
  // The article, the data set and the start page opened with ctrl+t make three.
  expect(await tabTitles(journey)).toHaveLength(3)

  await chooseMore(journey, '网页数据')
  await journey.control('combobox', '清除范围').selectOption({ index: 1 })
  // The click isn't awaited yet, because it may not finish before the message box is answered.
  // Awaiting it first could block the test for good.
  const clearing = journey.control('button', '清除网页数据').click()
  await (await journey.messageBox()).press('确定')
  await clearing
  await journey.control('button', '关闭面板').click()
  // `page` from the top of the test still holds the page from before the restart, so it is read
  // from the journey again.
  await journey.page.getByText('已清除网页数据').waitFor()
  // The article asks for a login once more, which shows that the cookie is gone and that the open
  // page has noticed.
  await web.untilText('登录后可以阅读全文')
  await screenPicture(journey, 'cleared')
})

test('pages that flood, crash and hang are told of, and the window goes on', async () => {
  const { journey, web } = await aBrowsingScientist()
  const { page } = journey
  const notice = (text: string) => page.locator('.vrd-browser-notice').getByText(text).waitFor()
  await web.go(addressOn(journey, archive))
  await web.untilText('全部数据集')

  await web.evaluate(`for (let count = 0; count < 30; count++) void open('/search?q=' + count)`)
  await notice('已阻止过多弹窗')
  // Of the thirty pop-ups four are let through, for the searches 0 to 3. With the tab that opened
  // them that makes five, and the last one let through is the one shown.
  await expect.poll(() => tabTitles(journey)).toHaveLength(5)
  await web.untilText('检索：3')

  await web.go(addressOn(journey, journal))
  await web.untilText('最新文章')
  // It is never answered.
  web.send('Page.crash').catch(() => {})
  await notice('网页进程已退出，请刷新重试。')
  await screenPicture(journey, 'crashed')
  await journey.control('button', '重试网页').click()
  await web.untilText('最新文章')

  // The endless loop runs from a timer, so that `evaluate` returns before the page hangs. Called
  // directly, it would keep the test waiting as well.
  await web.evaluate('setTimeout(() => { while (true); })')
  await sendMessage(journey, '你好')
  // The first turn is that of the opening message. A second one that ends shows that the
  // conversation works while the page is stuck.
  await untilTurnsEnded(journey, 2)
  await notice('网页暂时没有响应，可关闭标签后重试。')
  await journey.control('button', /^关闭网页 最新文章/).click()
  // Closing the stuck tab uncovers its neighbour from the flood, and that one must still be able
  // to load a page.
  await web.untilText('检索：2')
  await web.go(addressOn(journey, journal))
  await web.untilText('最新文章')
})

test('a website that asks for a login gets nothing of the message that is being written', async () => {
  const { journey, web } = await aBrowsingScientist()
  const composer = journey.control('textbox', '会话输入')
  await web.go(addressOn(journey, journal))
  await web.untilText('最新文章')
  await composer.focus()
  const challenge = { 'www-authenticate': 'Basic realm="members"' }
  // The fault has to be in place before the page sets off, since it applies to the next request
  // for that path.
  journey.services.faults.next('GET /members', faults.answerWith(401, {}, challenge))
  // Leaving from a timer lets `evaluate` return before its page is replaced.
  await web.evaluate(`void setTimeout(() => location.assign('/members'))`)
  await journey.control('textbox', '用户名').waitFor()
  // Typed without clicking a field first. The login prompt has appeared by now, and the letters
  // must still reach the composer, which had the focus before.
  await journey.page.keyboard.type('draft')
  expect(await composer.inputValue()).toBe('draft')
  await journey.control('button', '取消').click()
})

test('an address that was begun gives way to that of the page once the user goes on there', async () => {
  const { journey, web } = await aBrowsingScientist()
  await web.go(addressOn(journey, archive))
  await web.untilText('全部数据集')
  const address = journey.control('textbox', '网页地址')
  // Filled in but not confirmed with Enter, so the page stays where it is and the field holds an
  // unfinished address.
  await address.fill('b.org')
  await web.click('提交数据')
  await expect.poll(() => address.inputValue()).toBe(addressOn(journey, archive, '/submit'))
})

test('tabs come back after a reload of the window, and after a kill of Chromium or the application', async () => {
  const { journey, web } = await aBrowsingScientist()
  async function findTabs(): Promise<void> {
    await reopenBrowser(journey)
    await web.untilText('数据文件')
    // Both titles are expected in their order, so a lost, doubled or swapped tab fails here.
    await expect.poll(() => tabTitles(journey)).toEqual(['全部数据集 - 演示数据档案馆', '提交数据 - 演示数据档案馆'])
  }
  await web.go(addressOn(journey, archive))
  await web.click('提交数据', 'right')
  await clickBesidePage(journey.control('menuitem', '在此任务新标签打开'))
  // The second tab must exist before the window is reloaded, or there would be just one to bring
  // back.
  await journey.control('tab', /^提交数据/).waitFor()

  await journey.page.reload()
  await findTabs()

  await journey.installation.killChromium()
  // The window is looked for again because the processes behind the former one were killed. The
  // application itself has kept running, unlike in the last case.
  await journey.findWindow()
  await findTabs()

  await journey.kill()
  await journey.start()
  await findTabs()
})

test('two accounts share no cookie, permission or recent site', async () => {
  const { journey, folder, web } = await aBrowsingScientist()
  const { page, services } = journey
  async function switchTo(account: { phone: string; password: string }): Promise<void> {
    await chooseFromAccountMenu(page, '我的账户')
    await clickBesidePage(journey.control('button', '退出登录'))
    await signIn(page, account)
  }
  async function askForLocation(answer: string): Promise<void> {
    await web.go(addressOn(journey, journal))
    // Runs for both accounts, so the site has to put its cookie question to the second one too. A
    // shared cookie would leave nothing to click.
    await web.click('接受 Cookie')
    await web.click('查找附近的馆藏')
    await clickBesidePage(journey.control('button', answer))
  }
  await askForLocation('允许')
  await web.untilText('已获准读取位置')

  const colleague = services.addAccount()
  services.office.memberships.setTier(colleague.id, 'pro')
  await switchTo(colleague)
  await startTask(journey, folder, '你好')
  await untilTurnsEnded(journey, 1)
  await journey.control('button', '网页').click()
  await journey.control('tab', '新标签页').waitFor()
  // Must be read before `askForLocation`, which visits the journal and would add a recent site of
  // the colleague's own.
  expect(await page.evaluate(() => window.desktop.browserRecents())).toEqual({ ok: true, value: [] })
  // The question has to come up again although the first account allowed it. With a shared
  // permission there would be no button to press, and the page would report the location as
  // granted.
  await askForLocation('取消')
  await web.untilText('未获准读取位置')
})
