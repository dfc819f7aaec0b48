/*
 * Lets the agent work on real pages in the application's browser, next to a person who types,
 * downloads and uploads in the same window. The sites and the model are played by local services,
 * so a file can be compared with what the site published and an upload with the checksum that the
 * site reports. Scripts for the agent are generators: they yield calls and go on with the results.
 * The last test leaves web pages aside and follows a finished task through the tray and a desktop
 * notification.
 */
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test, vi } from 'vitest'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { sha256Hex } from '../../lib/sha256.ts'
import { rendererUrl } from '../../main/core/window/app-address.ts'
import { browse, browserCall, download, elementIn, hasSucceeded } from '../../services/model/scripts/browser-tools.ts'
import { archive, journal } from '../../services/sites/site.ts'
import { searchStudies, tableFile } from '../../services/sites/studies.ts'
import { playService } from '../../shell/systems/linux/desktop-service.fixture.ts'
import {
  allowUntilTurnsEnded,
  chooseUpload,
  filesBelow,
  letAgent,
  minimise,
} from '../support/journeys/agent-browsing.ts'
import { picturePath, prepareJourney } from '../support/journeys/journey.ts'
import { aScientist, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { addressOn, clickBesidePage, ShownPage, screenPicture } from '../support/journeys/web-pages.ts'
import { findTrayIcon, playPanel } from '../support/machine/panel.ts'
import { signIn } from '../support/person.ts'
import { steps } from '../support/services.ts'

const task = '到数据档案馆下载低氧数据集'
/**
 * The table of the first study that the search for 低氧 finds; every download below must equal it.
 */
const [published = ''] = searchStudies('低氧').map(study => tableFile(study))

test('the agent fetches a data set while the person watches and types; then the person downloads and uploads', async () => {
  const { journey, folder } = await aScientist()
  const { page } = journey
  const web = new ShownPage(journey)
  const composer = page.locator('.vrd-agent-composer textarea:enabled')
  await startTask(journey, folder, task)
  await journey.control('button', '允许本次').waitFor()
  await journey.picture('approval')
  await journey.control('button', '允许本次').click()
  await journey.control('button', '网页').click()
  await web.untilText('全部数据集')
  await page.getByText('browser_type').first().waitFor()
  await screenPicture(journey, 'watching')

  const draft = 'then compare both groups, please'
  await clickBesidePage(journey.control('button', '允许本次'))
  // The 32 characters, 20 ms apart, take about 0.6 s, so they fall into the time in which the
  // agent types on its own page. Neither may take the keyboard from the other: the search must
  // arrive there and the draft here, complete.
  await composer.pressSequentially(draft, { delay: 20 })
  await web.untilText('检索：低氧')
  expect(await composer.inputValue()).toBe(draft)

  await allowUntilTurnsEnded(journey, 1)
  await page.getByText('与页面上公布的一致。上面是数据集页面的整页截图。').waitFor()
  expect(await readFile(join(folder, '下载数据/hypoxia-counts.csv'), 'utf8')).toBe(published)
  const [screenshot = ''] = await filesBelow(join(folder, '.vrd-browser'), /\.png$/)
  const { height } = await sharp(screenshot).metadata()
  // The picture must be as high as the whole document; one of the visible part alone would be too
  // low on a page that scrolls.
  expect(height).toBe(await web.evaluate('document.documentElement.scrollHeight'))
  await sharp(screenshot).toFile(`${picturePath('full-page')}.png`)

  const own = join(journey.installation.folder, 'own.csv')
  await journey.saveAs(own, () => web.click('下载 '))
  // A file that is not there yet reads as empty text, so the polling goes on until the download is
  // complete.
  await expect.poll(() => readFile(own, 'utf8').catch(() => '')).toBe(published)
  await web.click('提交数据')
  await web.untilText('文件不会被保存')
  await chooseUpload(journey, own, () => web.click('数据文件'))
  // The form is sent by script, so the chosen file has to be attached first or the upload would go
  // without it.
  await web.until('document.forms[1].file.files.length === 1')
  await web.evaluate('document.forms[1].submit()')
  // The site shows the checksum of what it received, which proves that the bytes arrived
  // unchanged.
  await web.untilText(sha256Hex(published))
  // The agent sees the page where the person left it, since both use the same one.
  expect(await letAgent(journey, () => browse('snapshot'))).toContain('own.csv')
  await screenPicture(journey, 'reported')
})

test('it does the same while the window is minimised, and says that it has no picture', async () => {
  const { journey, folder } = await aScientist()
  await startTask(journey, folder, task)
  await journey.control('button', '允许本次').waitFor()
  // Minimised once the first approval is asked for, so the browsing that it permits happens
  // without a visible window.
  await minimise(journey)
  await allowUntilTurnsEnded(journey, 1)
  expect(await journey.page.locator('.vrd-turn').innerText()).toContain('一致。截图没有成功')
  expect(await readFile(join(folder, '下载数据/hypoxia-counts.csv'), 'utf8')).toBe(published)
})

test('it logs in through a pop-up, downloads by form and new window, uploads, and reaches nothing but the web', async () => {
  const { journey, folder } = await aScientist()
  await startTask(journey, folder, '你好')
  await untilTurnsEnded(journey, 1)
  function* find(role: string, name: string) {
    // Takes a new snapshot for each search, so the element belongs to the page as the previous
    // step left it.
    return elementIn(yield* browse('snapshot'), role, name)
  }
  const go = (...address: [site: typeof archive, path: string]) =>
    browse('navigate', { url: addressOn(journey, ...address) })

  const loggedIn = await letAgent(journey, function* () {
    yield* go(journal, '/')
    yield* browse('click', yield* find('button', '接受 Cookie'))
    yield* browse('click', yield* find('button', '登录'))
    // The login opens in a pop-up, which is the second tab and so has index 1; the steps that
    // follow act on it.
    yield* browse('tabs', { action: 'select', index: 1 })
    yield [browserCall('type', { ...(yield* find('textbox', '读者名')), text: 'Agent', submit: true })]
    yield* browse('wait_for', { text: '已登录：Agent' })
    return yield* browse('snapshot')
  })
  expect(loggedIn).toContain('已登录：Agent')

  const { downloads, receipt } = await letAgent(journey, function* () {
    yield* go(archive, '/datasets/VDA-1001')
    const byForm = yield* download(yield* find('button', '导出'))
    const byWindow = yield* download(yield* find('link', '在新窗口下载'))
    yield* go(archive, '/submit')
    yield* browse('click', yield* find('button', '数据文件'))
    yield* browse('file_upload', { paths: [join(folder, 'weights.csv')] })
    yield* browse('click', yield* find('button', '提交'))
    return { downloads: [byForm, byWindow], receipt: yield* browse('snapshot') }
  })
  expect(await Promise.all(downloads.map(path => readFile(path, 'utf8')))).toEqual([published, published])
  expect(receipt).toContain(sha256Hex(await readFile(join(folder, 'weights.csv'))))

  const windowAddress = journey.page.url()
  // Local files, also behind `view-source:`, a page of the browser itself, and the application's
  // own window under both of its addresses.
  const forbidden = [
    'file:///etc/passwd',
    'view-source:file:///etc/passwd',
    'chrome://version',
    windowAddress,
    rendererUrl,
  ]
  const results = await letAgent(journey, function* () {
    const seen = []
    // Each address adds two results, the navigation at an even index and the snapshot after it at
    // an odd one. Five addresses give ten, and those at 0, 2, 4, 6 and 8 must have failed.
    for (const url of forbidden)
      seen.push(...(yield [browserCall('navigate', { url })]), ...(yield [browserCall('snapshot')]))
    return seen
  })
  // Each word would betray one kind of page: the password file, the browser's version page and the
  // application's own window.
  expect(results.join()).not.toMatch(/root:x|Command Line|新建任务/)
  expect(results.filter((_, index) => index % 2 === 0).map(hasSucceeded)).toEqual(forbidden.map(() => false))
})

test('a task that ends out of sight is counted in the tray, and its notification leads to it and keeps the draft', async () => {
  const journey = await prepareJourney({ bus: true })
  const { desktop, folder } = journey.installation
  const daemon = { path: '/org/freedesktop/Notifications', interface: 'org.freedesktop.Notifications' }
  const [panel, bus] = await Promise.all([playPanel(desktop.env), playService(desktop.env, daemon.interface)])
  const bodies: unknown[] = []
  // Plays the notification service of the desktop. The body is the fifth argument of `Notify`, and
  // `push` returns the new length, so the first notification gets the id 1, which the signal
  // further down refers to.
  bus.offer(daemon.path, {
    GetCapabilities: () => ['as', ['actions', 'body']],
    Notify: fields => ['u', bodies.push(fields[4])],
    CloseNotification: () => undefined,
  })
  await journey.start()
  const { page } = journey
  await signIn(page, journey.services.trial)
  const gate = deferred()
  // The turn stops after its first text until the gate opens, so the test decides when the task
  // ends.
  journey.services.model.next([steps.say('正在比较。'), steps.silence(gate.promise), steps.say('比较完了。')])
  await mkdir(join(folder, '小鼠体重'))
  await startTask(journey, join(folder, '小鼠体重'), '比较两组')
  await page.getByText('正在比较。').waitFor()

  const composer = page.locator('.vrd-agent-composer textarea:enabled')
  await journey.control('button', '展开「小鼠体重」的会话').click()
  await journey
    .control('button', /新建会话/)
    .first()
    .click()
  // The finished task counts as unseen only if its conversation has left the window before the
  // gate opens.
  await page.getByText('正在比较。').waitFor({ state: 'detached' })
  await composer.fill('还没写完的话')
  gate.resolve()
  await expect.poll(() => bodies).toEqual(['有任务已完成，可以查看结果。'])
  const icon = await findTrayIcon(panel)
  await vi.waitUntil(() => icon.offers('任务 · 1 个提醒'), 20_000)

  // Typed just before the notification takes the person elsewhere, so the newest characters must
  // be kept as well.
  await composer.pressSequentially(' ok')
  bus.signal(daemon, 'ActionInvoked', 'us', [1, 'default'])
  await page.getByText('比较完了。').waitFor()
  await journey.picture('opened-by-notification')
  // Opening the task settles the reminder, and the menu entry returns to its form without a count.
  await vi.waitUntil(() => icon.offers('查看任务'), 20_000)
  // The entry may carry the general title or the beginning of the draft, so either is accepted.
  await page
    .locator('.sidebar')
    .getByText(/^(新会话|还没写完)/)
    .click()
  await expect.poll(() => composer.inputValue()).toBe('还没写完的话 ok')
})
