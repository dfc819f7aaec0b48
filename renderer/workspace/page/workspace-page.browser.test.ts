/*
 * Drives the whole workspace page against a faked desktop and checks what the user sees and what
 * the desktop is asked. The tests hold back or fail single answers, act during the gap, then let
 * the answer through; this order is what they are about. The last group plays an agent that asks
 * for a view and compares the replies. Its helper keeps one pending file read, which each test
 * settles or leaves open.
 */
import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import type { WorkspaceShowRequest } from '../../../common/agent/index.ts'
import { aConversation, anItem } from '../../../common/conversation/conversation.fixture.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { ProjectPreviewFile } from '../../../common/files/index.ts'
import { aSessionRow } from '../../../common/workbench/workbench.fixture.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { button, workspacePages } from './workspace-page.fixture.ts'

const aWorkspace = workspacePages()

const conversation = (page: Page) => page.locator('#vrd-task-conversation')

test('news count as seen only while the conversation is visible: beside files from 720 px on, and unfolded', async () => {
  const { fake, manager, page } = await aWorkspace({ state: aConversation({ items: [anItem()] }) })
  const seen = () => fake.askedKind('vrd:workbench', 'sessionSeen').map(({ completionId }) => completionId)
  const reading = () => fake.asked('vrd:activity-reading').at(-1)?.visible
  await expect.poll(reading).toBe(true)
  await button(page, '文件').click()
  await page.getByRole('separator').waitFor()
  expect(await accessibilityProblems(page)).toEqual([])

  // What the window spends outside the split body. If the body measured 1000, that would be 240,
  // and a window of 240 + 719 = 959 leaves the body one pixel short of a split.
  const frameWidth = 1240 - ((await page.locator('.vrd-conversation-split').boundingBox())?.width ?? 0)
  await page.setViewportSize({ width: frameWidth + 719, height: 820 })
  await conversation(page).waitFor({ state: 'hidden' })
  manager.fields.sessions = [aSessionRow({ name: '已完成的分析', attentionId: 'done' })]
  manager.announce()
  // The new heading proves that the news has arrived. Without this wait, the empty list below
  // would prove nothing.
  await page.getByRole('heading', { name: '已完成的分析' }).waitFor()
  expect(seen()).toEqual([])
  expect(reading()).toBe(false)

  // One pixel more brings the conversation back, and the waiting news counts as seen without a new
  // event.
  await page.setViewportSize({ width: frameWidth + 720, height: 820 })
  await expect.poll(seen).toEqual(['done'])

  // Folding hides the conversation at a width that has room for it, so the next news has to wait
  // until it is unfolded.
  await button(page, '折叠对话').click()
  await expect.poll(reading).toBe(false)
  manager.fields.sessions = [aSessionRow({ name: '又完成的分析', attentionId: 'again' })]
  manager.announce()
  await page.getByRole('heading', { name: '又完成的分析' }).waitFor()
  expect(seen()).toEqual(['done'])
  await button(page, '展开对话').click()
  await expect.poll(seen).toEqual(['done', 'again'])
})

test.each(['对话', '应用'])('from %s, a message written right after the click on a new session is its', async tab => {
  const { manager, page } = await aWorkspace()
  await button(page, tab).click()
  // Holds back the new session until opening() is called, so that the words and Enter come before
  // it exists.
  const opening = manager.delay('sessionNew')
  await page
    .getByRole('region', { name: /^项目 / })
    .first()
    .hover()
  await page
    .getByRole('button', { name: /中新建会话$/ })
    .first()
    .click()
  const input = page.getByRole('textbox', { name: '会话输入' })
  // The keyboard types into whatever has the focus, so the focus must have reached the composer
  // first.
  await expect.poll(() => input.evaluate(element => element === document.activeElement)).toBe(true)
  await page.keyboard.type('比较两组')
  await page.keyboard.press('Enter')
  opening()
  await expect.poll(() => manager.sent).toEqual(['比较两组'])
  // The words went out once, and none were left in the draft of s1.
  expect(manager.drafts.s1).toBe('')
})

test('a word that an input method composes while the message before it is sent stays whole', async () => {
  const { manager, page } = await aWorkspace()
  const sending = manager.delay('composer')
  const input = page.getByRole('textbox', { name: '会话输入' })
  await input.fill('比较两组')
  await input.press('Enter')
  await page.getByText('正在发送…').waitFor()

  // Playwright's keyboard can't compose text, so the composition goes through Chromium's DevTools
  // protocol.
  const devTools = await page.context().newCDPSession(page)
  const compose = (text: string) =>
    devTools.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  // The composition begins while the first message is being sent and goes on after that has ended.
  // Emptying or rewriting the field at that moment could cut it in two.
  await compose('zai')
  sending()
  await page.getByText('正在发送…').waitFor({ state: 'detached' })
  await compose('zaihuatu')
  // Commits the composition: the final characters replace "zaihuatu", and both the field and the
  // saved draft must hold only them.
  await devTools.send('Input.insertText', { text: '再画图' })
  await expect.poll(() => input.inputValue()).toBe('再画图')
  await expect.poll(() => manager.drafts.s1).toBe('再画图')
})

test('a lost connection and a session that did not load each offer their own retry', async () => {
  // Both failures exist at once. The connection's notice comes first, and the load failure shows
  // after the connection has been retried.
  const { fake, manager, page } = await aWorkspace({ state: null, sessionLoadError: '会话读取失败' })
  manager.fail('snapshot', new DesktopError('RUNTIME_UNAVAILABLE', '运行时不可用'))
  manager.announce()
  await button(page, '重试连接').click()
  await page.getByRole('alert').getByText('会话读取失败').waitFor()
  // Takes the load error away, so that the next attempt succeeds.
  manager.fields = {}
  await button(page, '重试加载').click()
  await page.getByRole('alert').waitFor({ state: 'detached' })
  // A single request shows that retrying the connection didn't open the session as well.
  expect(fake.askedKind('vrd:workbench', 'sessionOpen')).toEqual([{ kind: 'sessionOpen', id: 's1' }])
})

test('a failure of the turn is told once: in the conversation, or above the page while that is hidden', async () => {
  const error = '模型服务暂不可用'
  // The same text arrives twice, as the turn's error and as the load error, yet only one alert may
  // show it.
  const { page } = await aWorkspace({ state: aConversation({ status: 'failed', error }), sessionLoadError: error })
  await conversation(page).getByText(error).waitFor()
  expect(await page.getByRole('alert').count()).toBe(1)
  // At 640 px there is no room for a split, so opening the files hides the conversation and the
  // alert moves above the page.
  await page.setViewportSize({ width: 640, height: 650 })
  await button(page, '文件').click()
  await page.locator('.vrd-local-session > [role=alert]').getByText(error).waitFor()
})

test('on macOS the header stands in the title bar, clear of the window’s buttons', async () => {
  const { page } = await aWorkspace({}, 'darwin')
  const title = page.locator('.vrd-window-titlebar').getByRole('heading', { name: '会话 s1' })
  const left = async () => (await title.boundingBox())?.x
  // The left edge is 257 with the navigation open and 144 without it, so the title never slides to
  // the window's corner, where macOS puts its buttons.
  await expect.poll(left).toBe(240 + 1 + 16)
  await button(page, '收起导航').click()
  await expect.poll(left).toBe(144)
})

describe('the agent’s request for a view', () => {
  async function anAskingAgent() {
    const { fake, folder, page } = await aWorkspace()
    // All reads share this one promise, so a test decides when, and how, every file asked for so
    // far is answered.
    const read = deferred<Partial<ProjectPreviewFile>>()
    fake.answerKinds('vrd:file-action', {
      read: ({ path }) => read.promise.then(fields => folder.write(path, 'a', fields)),
    })
    let requests = 0
    function ask(fields: Partial<WorkspaceShowRequest>) {
      const request = {
        requestId: `r${++requests}`,
        taskId: 's1',
        view: 'files',
        expiresAt: Date.now() + 15_000,
      } as const
      // The test's fields come last and may replace the defaults, such as the task or the expiry.
      fake.push('vrd:workspace-show', { ...request, ...fields })
    }
    return { page, read, ask, replies: () => fake.asked('vrd:workspace-show-reply') }
  }

  test('is refused at once when it cannot be met, and the tab stays', async () => {
    const { page, ask, replies } = await anAskingAgent()
    // Another task, a time long past, a path outside the project, and the web view, which nobody
    // has opened here. Only the last is told that the user must navigate.
    const refused = [{ taskId: 's2' }, { expiresAt: 1 }, { path: '../secret' }, { view: 'web' }] as const
    for (const fields of refused) ask(fields)
    // The first four must be answered before the popover opens, or it could be the reason for
    // their refusal.
    await expect.poll(() => replies().length).toBe(4)
    await page.locator('.sidebar-user-entry').click()
    await page.locator(':popover-open').waitFor()
    // This request has nothing wrong in itself; the open popover alone gets it refused.
    ask({})
    await expect
      .poll(() => replies().map(({ error }) => error))
      .toEqual(['UI_NOT_VISIBLE', 'UI_NOT_VISIBLE', 'UI_NOT_VISIBLE', 'USER_NAVIGATION_REQUIRED', 'UI_NOT_VISIBLE'])
    expect(await page.locator('.vrd-files-host').isVisible()).toBe(false)
  })

  const failed = (error: string) => ({ file_status: 'failed', error })
  // Each row names what ends the wait, does it, and gives the fields of the reply. The damaged
  // picture is read successfully and fails only when it is drawn. In the last row the read never
  // ends, and the key press counts as the user taking over.
  test.each<[string, (read: Deferred<Partial<ProjectPreviewFile>>, page: Page) => unknown, object]>([
    ['its preview', read => read.resolve({}), { file_status: 'previewed' }],
    ['an alert', read => read.reject(new DesktopError('FORMAT', '请选择普通文件。')), failed('PREVIEW_FAILED')],
    [
      'a damaged picture',
      read => read.resolve({ kind: 'image', dataURL: 'data:image/png;base64,AAAA' }),
      failed('PREVIEW_FAILED'),
    ],
    ['a key', (_, page) => page.keyboard.press('Shift'), failed('USER_NAVIGATION')],
  ])('for a file replaces an earlier one, and waits for %s', async (_, end, reply) => {
    const { page, read, ask, replies } = await anAskingAgent()
    ask({ path: 'b.csv' })
    // An absolute path inside the project works like a relative one. This request ends the one for
    // b.csv, whose reply therefore comes first.
    ask({ path: '/projects/rna-seq/a.csv' })
    // The wait must have begun before the row's action, or the key press would come too early to
    // end it.
    await page.getByText('正在加载文件…').waitFor()
    await end(read, page)
    await expect.poll(replies).toMatchObject([failed('USER_NAVIGATION'), { view_visible: true, ...reply }])
  })

  test('for a picture leaves the keys to the message that is being written', async () => {
    const { page, read, ask, replies } = await anAskingAgent()
    const input = page.getByRole('textbox', { name: '会话输入' })
    await input.click()
    ask({ path: 'volcano.svg' })
    const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'
    read.resolve({ kind: 'image', dataURL: `data:image/svg+xml,${encodeURIComponent(picture)}` })
    await expect.poll(replies).toMatchObject([{ file_status: 'previewed' }])
    // Typed without clicking the field again: had the picture taken the focus, the letters would
    // go there.
    await page.keyboard.type('next')
    expect(await input.inputValue()).toBe('next')
  })

  test('for a file that never shows ends when it expires', async () => {
    const { ask, replies } = await anAskingAgent()
    // The read is never settled, so only the expiry can bring a reply. The poll's 5000 ms must
    // outlast the request's 1500.
    ask({ path: 'a.csv', expiresAt: Date.now() + 1500 })
    await expect.poll(replies, { timeout: 5000 }).toMatchObject([failed('USER_NAVIGATION')])
  })
})
