/*
 * Drives the whole window in a real browser page against a fake desktop, from the root and its
 * rail to the configuration. A test sets what the fake will answer, opens the window, then pushes
 * desktop events or acts as the user, and reads the result from the page or from the requests that
 * the fake has recorded. The order matters: answers have to be in place before the push or click
 * that makes the window ask for them.
 */
import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import type { AccountState } from '../../common/account/index.ts'
import { plansContract } from '../../common/plans/index.ts'
import { newComposerQueue } from '../../common/workbench/index.ts'
import { aHomeView } from '../../common/workbench/workbench.fixture.ts'
import { accessibilityProblems } from '../../tests/support/window/accessibility.ts'
import { headlessWindows } from '../../tests/support/window/headless-window.ts'
import { MemoryDrafts } from '../../tests/support/window/memory-drafts.ts'
import { aReply } from '../base/page.fixture.ts'
import { aSettingsResult, restoring, StandingDesktop, signedIn, signedOut } from './desktop.fixture.ts'

const openWindow = headlessWindows()

/**
 * Names match in full, so `计划` doesn't also find the button `＋ 新建计划`.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * The whole object serves as the event's options, of which `detail` is the one that counts.
 * Without it the event carries null.
 */
const raise = (page: Page, name: string, detail?: object) =>
  page.evaluate(event => dispatchEvent(new CustomEvent(event.name, event)), { name, detail })

/**
 * Comes back once `main` is there, so that a test can push events to a window that has been drawn.
 */
async function aWindow(account: AccountState = signedIn()) {
  const fake = new StandingDesktop({ account })
  const page = await openWindow(fake)
  await page.locator('main').waitFor()
  return { fake, page }
}

describe('the root', () => {
  // Goes through restoring, signed out, a page opened by the desktop while signed out, and the
  // sign-in again.
  test('shows the shell while the account is restored, then follows it to the sign-in and back', async () => {
    const { fake, page } = await aWindow(restoring)
    await page.locator('[data-testid=app-shell]:has(.sidebar) main').getByText('正在恢复登录…').waitFor()

    // The sign-in stands alone: the rail that was there during the restoring has to go.
    fake.changeAccount(signedOut())
    await page.getByRole('heading', { name: '欢迎使用' }).waitFor()
    expect(await page.locator('.sidebar').count()).toBe(0)

    fake.push('vrd:desktop-navigate', 'updates')
    await page.getByRole('heading', { name: '版本与更新', exact: true }).waitFor()
    await button(page, '登录 Virelo，打开账户菜单').click()
    await page.getByRole('heading', { name: '欢迎使用' }).waitFor()
  })

  // The text starts as `比较`. What is typed in either blocked phase must be lost, and what is typed
  // afterwards must arrive, which leaves `比较三组`.
  test('lets nobody type while an update is installed, which the restart would lose', async () => {
    const { fake, page } = await aWindow()
    const presence = { visible: true, minimized: false, focused: true }
    const task = page.getByRole('textbox', { name: '描述你的科研任务' })
    await task.fill('比较')
    for (const phase of ['updating', 'quitting'] as const) {
      fake.push('vrd:desktop-presence', { ...presence, phase })
      await page.getByRole('alertdialog', { name: '正在更新' }).waitFor()
      await page.keyboard.type('两组')
    }
    fake.push('vrd:desktop-presence', { ...presence, phase: 'running' })
    // Nothing clicks the field again, so the typing below also shows that the focus returns to it
    // with the caret at the end.
    await page.getByRole('alertdialog').waitFor({ state: 'detached' })
    await page.keyboard.type('三组')
    expect(await task.inputValue()).toBe('比较三组')
  })

  // Here the sign-in is reached only by the user's own click, and it has to offer a way back to
  // the workspace.
  test('never sends the edition without accounts to the sign-in, and lets it come back from there', async () => {
    const { page } = await aWindow({ ...signedOut(0), localOnly: true })
    await button(page, '云盘').click()
    await page.getByRole('heading', { name: '登录后使用云盘' }).waitFor()
    await button(page, '前往登录').click()
    await button(page, '返回工作台').click()
    await page.locator('.sidebar').waitFor()
  })

  // Both modes are signed out and still get the pages. They differ in the last column: the edition
  // without accounts has no sign-in entry, local development has one.
  test.each([
    ['the edition without accounts', { localOnly: true }, 0],
    ['local development', { localDevelopment: true }, 1],
  ] as const)('opens the workspace’s pages and the configuration to %s', async (_, mode, signInEntries) => {
    const { page } = await aWindow({ ...signedOut(1), ...mode })
    for (const name of ['新建任务', '计划', '版本更新']) {
      await button(page, name).click()
      // Waits for the rail to mark the page as current, because the text of `main` could otherwise
      // still be the previous page's.
      await page.locator('[aria-current=page]', { hasText: name }).waitFor()
      expect(await page.locator('main').innerText()).not.toContain('登录后使用')
    }
    await button(page, '偏好设置').click()
    await page.getByRole('switch', { name: '通知声音', disabled: false }).waitFor()
    expect(await button(page, '登录 Virelo，打开账户菜单').count()).toBe(signInEntries)
    // The user's entry itself is there in both modes; only its sign-in label is missing without
    // accounts.
    expect(await page.locator('.sidebar-user-entry').count()).toBe(1)
  })

  test('retries a lost connection, sooner when the machine wakes, until it is back', async () => {
    const { fake, page } = await aWindow(restoring)
    const lost: AccountState = {
      ...signedOut(),
      status: 'recovery-needed',
      connectionRetryable: true,
      message: '暂时无法连接',
    }
    // Asking to recover is refused throughout the test, so the account can only come back through
    // the snapshot.
    fake.refuse('vrd:recover-connection', 'NETWORK_UNAVAILABLE', '')
    fake.answerKinds('vrd:workbench', { homeSnapshot: () => ({ ...aHomeView(), composer: newComposerQueue() }) })
    // The page's clock stands still from here on, and retries happen only as far as `runFor` moves
    // it.
    await page.clock.install({ time: 0 })
    await page.clock.pauseAt(60_000)
    fake.changeAccount(lost)
    await button(page, '重试恢复登录').waitFor()
    const task = page.getByRole('textbox', { name: '描述你的科研任务' })
    await page.locator('.vrd-templates button').first().click()
    await button(page, '使用模板').click()
    await page.clock.runFor(100)
    await task.fill('比较两组')
    // Puts the caret before the last character, between `比较两` and `组`. The end of the test types
    // there.
    await task.press('ArrowLeft')

    // Changed without a push, so the window learns of it only by asking again, for which the focus
    // event gives the occasion. The revision stays the same: it is still the same account.
    fake.snapshot = { ...fake.snapshot, account: signedIn(lost.revision) }
    await raise(page, 'focus')
    await page.clock.runFor(500)
    await button(page, '林知远，打开账户菜单').waitFor()
    // A further minute brings no more attempts, and the count over the whole test stays at one.
    await page.clock.runFor(60_000)
    expect(fake.asked('vrd:recover-connection')).toHaveLength(1)
    await page.getByRole('button', { name: '发送任务', disabled: false }).waitFor()
    // Typed without touching the field. `比较两小组` comes out only if the text, the focus and the
    // caret all outlived the return of the account.
    await page.keyboard.type('小')
    expect(await task.inputValue()).toBe('比较两小组')
  })

  test('hands web addresses to the desktop, shows each refusal, and leaves other links alone', async () => {
    const { fake, page } = await aWindow()
    fake.refuse('vrd:open-external-link', 'INVALID_INPUT', '不支持的链接。')
    // Gives for each address whether the browser would have followed the link: false for the web
    // address, which the window takes over, and true for the other.
    const followed = await page.evaluate(() =>
      ['https://example.org/a', 'about:blank#b'].map(href => {
        const link = Object.assign(document.body.appendChild(document.createElement('a')), { href })
        let wouldFollow = false
        // Added after the window's own listeners, so it sees whether they have prevented the
        // click. It then prevents the click itself, or the page would navigate away in the middle
        // of the test.
        addEventListener(
          'click',
          event => {
            wouldFollow = !event.defaultPrevented
            event.preventDefault()
          },
          { once: true },
        )
        // The click starts at a child of the link, so the window has to find the link around the
        // clicked element.
        link.appendChild(document.createElement('b')).click()
        return wouldFollow
      }),
    )
    const refusal = page.getByRole('alert').filter({ hasText: '不支持的链接。' })
    await refusal.waitFor()
    expect(followed).toEqual([false, true])
    expect(fake.asked('vrd:open-external-link')).toEqual(['https://example.org/a'])

    await refusal.getByRole('button', { name: '关闭提示' }).click()
    const link = page.locator('a[href="https://example.org/a"]')
    // This listener sits on the link and runs before the event has bubbled further up. It stands
    // for a view that handles its own link, and it is gone after one click.
    await link.evaluate(shown => shown.addEventListener('click', event => event.preventDefault(), { once: true }))
    await link.dispatchEvent('click')
    expect(await refusal.count(), 'a click that its view has taken').toBe(0)
    // The same link without that listener goes to the desktop again. Two requests in all: the
    // first click and this one.
    await link.dispatchEvent('click')
    await refusal.waitFor()
    expect(fake.asked('vrd:open-external-link')).toHaveLength(2)
  })

  // The limit is 1000 characters and the clipboard holds 999, so the outcome depends on what the
  // field already has and on what is selected.
  test('refuses a pasted or dropped text that its field would cut, and holds nothing else up', async () => {
    const { page } = await aWindow()
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
    await page.evaluate(async () => {
      for (const [ariaLabel, value] of Object.entries({ 备注: '', 来源: 'ab' })) {
        // The fields are added by hand and belong to no component, so the check has to come from
        // the page around them.
        const field = Object.assign(document.createElement('textarea'), { ariaLabel, value, maxLength: 1000 })
        document.querySelector('main')?.prepend(field)
      }
      await navigator.clipboard.writeText('x'.repeat(999))
    })
    const field = page.getByRole('textbox', { name: '备注' })
    const state = () => field.evaluate((it: HTMLTextAreaElement) => [it.value.length, it.validationMessage])
    await field.fill('ab')
    await field.press('Control+v')
    // 2 + 999 = 1001 is one too many. The field keeps its two characters and says why, where the
    // browser would have cut the text.
    expect(await state()).toEqual([2, '最多 1000 个字符，加上这段文字会有 1001 个，因此没有加入。'])
    // With everything selected the paste replaces the two characters. 999 fits, and the message
    // goes away.
    await field.press('Control+a')
    await field.press('Control+v')
    expect(await state()).toEqual([999, ''])

    const source = page.getByRole('textbox', { name: '来源' })
    await source.selectText()
    // Dropping two characters on 999 makes 1001 again. Dragging within a page normally moves the
    // text, so the source is checked as well: a refused drop must not take it away.
    await source.dragTo(field, { sourcePosition: { x: 10, y: 10 } })
    expect(await state()).toEqual([999, expect.stringContaining('1001')])
    expect(await source.inputValue()).toBe('ab')
  })

  test('keeps a page that can’t be drawn from taking the rail with it', async () => {
    const { fake, page } = await aWindow()
    // React can't draw a plain object as text, so the settings page throws while it renders.
    Object.assign(fake.settings, { warning: { not: 'a text' } })
    fake.push('vrd:desktop-navigate', 'settings')
    await page.getByRole('heading', { name: '设置暂时无法显示' }).waitFor()
    // The rail is still usable, and another page opens in place of the broken one.
    await button(page, '计划').click()
    await page.getByRole('heading', { name: '计划', exact: true }).waitFor()
  })

  // The broken progress is drawn by the root itself, so here the whole interface fails and not
  // just one page.
  test('lets the application quit when nothing can be drawn any more', async () => {
    const { fake, page } = await aWindow(restoring)
    const progress = { phase: 'restoring', completed: 3, total: 8 } as const
    fake.push('vrd:local-storage-progress', Object.assign(progress, { completed: { not: 'a number' } }))
    await page.getByRole('heading', { name: '应用界面暂时无法显示' }).waitFor()

    // The request to close still has to be answered, with its own number and true, though no view
    // is left to ask the user.
    fake.push('vrd:confirm-close', 7)

    await expect.poll(() => fake.sent('vrd:close-response')).toEqual([[7, true]])
  })

  test('keeps the last row of a plan’s form free of notices', async () => {
    const { fake, page } = await aWindow()
    new MemoryDrafts().serveOn(fake)
    Object.assign(fake.service, {
      '/capabilities': { contract: plansContract, enabled: true, writable: true },
      '/plans?limit=100': { contract: plansContract, revision: 1, items: [] },
      ...Object.fromEntries(['/targets', '/proposals'].map(end => [end, { items: [] }])),
    })
    await button(page, '计划').click()
    await button(page, '＋ 新建计划').click()
    // Without its animation the notice is at its final place as soon as it is measured.
    await page.addStyleTag({ content: '.vrd-toast { animation: none }' })
    const conversation = { kind: 'group', id: 'g' } as const
    fake.push('vrd:desktop-notice', { revision: 1, conversation, messageId: 'm', title: '新消息' })
    const notice = await page.locator('.vrd-toast').boundingBox()
    const cancel = await button(page, '取消').boundingBox()
    // Compares the lower edge of the notice with the upper edge of the form's last row.
    expect((notice?.y ?? 0) + (notice?.height ?? 0)).toBeLessThan(cancel?.y ?? 0)
  })

  // The window is still restoring the account, but the state of the local data takes precedence
  // over that message.
  test('tells of the local data in place of the account, with a bar only while it moves', async () => {
    const { fake, page } = await aWindow(restoring)
    fake.push('vrd:local-storage-progress', { phase: 'restoring', group: 'drafts', completed: 3, total: 8 })
    await page.getByRole('status').getByText('正在恢复草稿').waitFor()
    expect(await page.getByRole('progressbar', { name: '必要数据恢复进度' }).getAttribute('value')).toBe('3')
    expect(await button(page, '暂不恢复').count()).toBe(0)

    // The counts are the same as before. The bar has to go because of the phase, not for want of
    // numbers.
    fake.push('vrd:local-storage-progress', { phase: 'failed', failure: 'timeout', completed: 3, total: 8 })
    await page.getByRole('alert').getByText('仍在等待系统读取旧数据').waitFor()
    expect(await page.getByRole('progressbar').count()).toBe(0)
  })
})

describe('the rail', () => {
  const subscriber = {
    nickname: '周晴',
    billing_epoch: 'subscription_v2',
    subscription: { active: { display_name: 'Pro', tier_rank: 3 } },
  }
  // The paths of all requests to the service go through one channel, so the quota's are picked out
  // by their text.
  const usageReads = (fake: StandingDesktop) =>
    fake.asked('vrd:business-request').filter(({ path }) => path.includes('usage'))

  test('reads the quota of subscribers only, and again when the membership changes', async () => {
    const fake = new StandingDesktop()
    // An empty subscription makes this a free account.
    fake.service['/auth/me'] = { ...subscriber, subscription: {} }
    fake.service['/v1/usage/limits'] = { windows: { '5h': { limit: 200, used: 50 } } }
    const page = await openWindow(fake)
    await button(page, '周晴，打开账户菜单').click()
    // Once the menu names the membership, the profile has been read. Before that, an empty list of
    // quota reads would prove nothing.
    await page.getByRole('menu').getByText('免费版').waitFor()
    expect(usageReads(fake)).toEqual([])

    fake.service['/auth/me'] = subscriber
    await raise(page, 'vrd:membership-changed')
    // 50 of 200 are used, so 150 remain, which is 75%.
    await page.getByTitle('五小时剩余 75%').waitFor()
    expect(await accessibilityProblems(page)).toEqual([])
  })

  // Three ways to a new number: the first read after signing in, the regular one, and an event
  // that carries no total.
  test('counts unread messages by asking every 30 s, and at once when the messenger has no total', async () => {
    const { fake, page } = await aWindow(restoring)
    const say = (total: number) => Object.assign(fake.service, { '/unread-summary': { message_unread_total: total } })
    // Has to come before the account signs in, so that the timer for the regular reads runs on
    // this clock.
    await page.clock.install()
    say(3)
    fake.changeAccount(signedIn())
    await page.getByLabel('3 条未读消息').waitFor()
    say(4)
    await page.clock.fastForward(30_000)
    // With the rail collapsed, the count is part of the button's name.
    await button(page, '收起导航').click()
    await button(page, '协作 4 条未读消息').waitFor()
    say(0)
    // No `detail` here, so the window must ask the service. With zero unread the label disappears
    // altogether.
    await raise(page, 'vir:collaboration-unread-changed')
    await page.getByLabel('条未读消息').waitFor({ state: 'detached' })
  })

  test('reads the own picture again when it has changed for this account', async () => {
    const noPicture = aReply({ detail: { code: 'AVATAR_NOT_SET' } }, { status: 404 })
    // No picture is an answer too, and it must not keep a later change from being read.
    const fake = new StandingDesktop().answer('vrd:avatar-read', () => noPicture)
    const page = await openWindow(fake)
    const reads = () => fake.asked('vrd:avatar-read').length
    await expect.poll(reads, { timeout: 15_000 }).toBe(1)

    // Carries another revision than the account's and must cause no read.
    fake.push('vrd:avatars-changed', { revision: 0, paths: ['/api/auth/avatar'] })
    // Pushed after the change of the picture. Once this page is there, the window has had the
    // earlier event, and the count below isn't taken too soon.
    fake.push('vrd:desktop-navigate', 'settings')
    await page.getByRole('switch', { name: '通知声音', disabled: false }).waitFor()
    expect(reads()).toBe(1)
    fake.push('vrd:avatars-changed', { revision: 1, paths: ['/api/auth/avatar'] })
    await expect.poll(reads, { timeout: 15_000 }).toBe(2)
  })

  test('keeps its menu open while the connection is checked, as it is whenever the window gets the focus', async () => {
    const { fake, page } = await aWindow()
    await button(page, '林知远，打开账户菜单').click()
    await page.locator('[role=menu][data-open]').waitFor()
    // Counted first, so that the menu is looked at only after the window has really read the
    // snapshot again.
    const reads = fake.asked('vrd:snapshot').length
    fake.push('vrd:account-restored')
    await expect.poll(() => fake.asked('vrd:snapshot').length).toBeGreaterThan(reads)
    expect(await page.locator('[role=menu][data-open]').count()).toBe(1)
  })

  test('keeps nothing of the last account', async () => {
    const fake = new StandingDesktop()
    fake.service['/auth/me'] = subscriber
    const page = await openWindow(fake)
    await button(page, '周晴，打开账户菜单').click()
    // This event brings its total along, and the number is shown as it is.
    await raise(page, 'vir:collaboration-unread-changed', { total: 150 })
    expect(await page.getByLabel('150 条未读消息').innerText()).toBe('150')

    // With the service cut off, no new answer can replace the old name, number or membership. They
    // disappear only if the window drops them itself.
    fake.disconnect('vrd:business-request').changeAccount(signedIn(2))
    await button(page, '林知远，打开账户菜单').waitFor()
    expect(await page.locator('body').innerText()).not.toMatch(/周晴|150|Pro|我的账户/)
  })

  // The toggle has to be a direct child of the named host: the body on Linux, the title bar on the
  // others. Its size is the same on all three, but on macOS it sits farther right and lower.
  test.each([
    ['linux', 'body', { x: 12, y: 4 }],
    ['win32', '.vrd-window-titlebar', { x: 12, y: 4 }],
    ['darwin', '.vrd-window-titlebar', { x: 96, y: 12 }],
  ])('has its toggle on %s in %s', async (platform, host, place) => {
    const page = await openWindow(new StandingDesktop(), { platform })
    expect(await page.locator(`${host} > [aria-label=收起导航]`).boundingBox()).toEqual({
      ...place,
      width: 28,
      height: 28,
    })
  })
})

describe('the configuration', () => {
  // `prepare` runs before the settings are opened, so the first read already gets what it has set
  // up. The enabled switch tells that this read is done.
  async function aConfiguration(prepare?: (fake: StandingDesktop) => unknown) {
    const { fake, page } = await aWindow()
    prepare?.(fake)
    fake.push('vrd:desktop-navigate', 'settings')
    await page.getByRole('switch', { name: '通知声音', disabled: false }).waitFor()
    // The same channel serves reads and saves. A read has no patch and drops out, which leaves
    // what was saved, in order.
    const patches = () => fake.asked('vrd:app-settings').flatMap(update => update?.patch ?? [])
    return { fake, page, patches }
  }

  // 5 is below the range of 10 to 3600, and the field returns to the stored 60. 2.5 isn't an
  // integer and stays as typed.
  test.each([
    ['等待时长秒数', '5', '60', '等待时长须为 10 至 3600 秒的整数。', { hitlTimeoutSeconds: 15 }],
    ['最多同时运行的子智能体数量', '2.5', '2.5', '子智能体数量必须为 1–20 的整数。', { maxConcurrentSubagents: 15 }],
  ])('%s refuses %s, and takes 15', async (name, typed, left, message, patch) => {
    const { page, patches } = await aConfiguration()
    const field = page.getByRole('spinbutton', { name })
    // Leaving the stored value as it is saves nothing.
    await field.press('Enter')
    await field.fill(typed)
    await field.press('Enter')
    expect(await page.getByRole('alert').innerText()).toEqual(message)
    expect(await field.inputValue()).toEqual(left)

    await field.fill('15')
    await field.press('Enter')
    // Exactly one patch: neither the untouched value nor the refused one has been sent.
    await expect.poll(patches).toEqual([patch])
    expect(await page.getByRole('alert').count()).toBe(0)
  })

  test('shows no value after a failed read, and the stored ones after a retry', async () => {
    const { fake, page } = await aWindow()
    fake.settings = aSettingsResult(1, { defaultExecutionPermission: 'full_control' })
    // The connection is cut before the page opens, so the very first read fails.
    fake.disconnect('vrd:app-settings').push('vrd:desktop-navigate', 'settings')
    await page.getByRole('alert').getByText('无法读取设置，请重试。').waitFor()
    // Controls without a read value would show settings that nobody has stored, so there must be
    // none.
    expect(await page.locator('.vrd-settings-fields :is(button, input)').count()).toBe(0)

    // Brings back the answers from `fake.settings`, which has held `full_control` since before the
    // failure.
    fake.keepSettings()
    await button(page, '重试').click()
    await page.getByRole('button', { name: '完全控制', pressed: true }).waitFor()
  })

  test('scrolls under the wheel, and leaves the number below it alone', async () => {
    const { page, patches } = await aConfiguration()
    const field = page.getByRole('spinbutton', { name: '等待时长秒数' })
    const scrolled = () => page.locator('.vrd-page:visible').evaluate(sheet => sheet.scrollTop)
    // Focuses the field and leaves the pointer over it. A browser may change a focused number
    // field under the wheel, which must not happen here.
    await field.click({ position: { x: 8, y: 8 } })
    const before = await scrolled()
    // Scrolls up, which works because the click has already brought the field into view farther
    // down the page.
    await page.mouse.wheel(0, -120)
    await expect.poll(scrolled).toBeLessThan(before)
    expect(await field.inputValue()).toBe('60')
    expect(patches()).toEqual([])
  })

  test('shows the stored number again when a conflict has dropped the typed one', async () => {
    const { fake, page, patches } = await aConfiguration()
    const field = page.getByRole('spinbutton', { name: '等待时长秒数' })
    // Replaces the stored settings behind the window's back. The save that follows starts from an
    // outdated state.
    fake.settings = aSettingsResult(1, { webSearchEnabled: false })
    await field.fill('15')
    await field.press('Enter')
    // The switch is off only in the newer settings, so they have arrived when the field is
    // checked.
    await page.getByRole('switch', { name: '允许智能体联网搜索', checked: false, disabled: false }).waitFor()
    // The typed number was sent once and is not sent again on top of the newer settings.
    expect(patches()).toEqual([{ hitlTimeoutSeconds: 15 }])
    expect(await field.inputValue()).toBe('60')
  })

  test('keeps the focus through a save, and shows its failure wherever the page is scrolled', async () => {
    const { fake, page } = await aConfiguration()
    // Holds the saves open until the test settles them, so that the state in between can be seen.
    const saves = fake.hold('vrd:app-settings')
    await page.getByRole('switch', { name: '显示思考过程' }).press('Space')
    await page.getByRole('switch', { name: '通知声音', disabled: true }).waitFor()
    // The save must have arrived first, or there would be nothing to reject and no failure to
    // show.
    await expect.poll(() => saves.length).toBe(1)
    saves[0]?.reject(new Error('no bridge'))

    const alert = await page.getByRole('alert').boundingBox()
    expect(alert && alert.y + alert.height).toBeLessThanOrEqual(820)
    // The other switch was disabled during the save. The one just used must not lose the focus
    // over it.
    expect(await page.locator(':focus').getAttribute('aria-label')).toBe('显示思考过程')
  })

  test('offers models only from a list that loaded, and stores null for the system’s default', async () => {
    const { fake, page, patches } = await aConfiguration(({ settings }) =>
      Object.assign(settings.settings, { defaultModel: 'vrd-default' }),
    )
    // The stored model has a readable name even though the list of models hasn't loaded.
    await button(page, '新会话默认模型，当前DeepSeek-Flash').click()
    await page.getByText('模型列表暂时无法加载。已保留当前选择，请重试。').waitFor()
    expect(await accessibilityProblems(page)).toEqual([])

    // The list now loads without the stored model, which stays visible but is marked as
    // unavailable.
    fake.answer('vrd:model-catalog', () => ({ models: [{ id: 'quick', label: '快速' }], defaultModel: 'quick' }))
    await page.getByRole('menu', { name: '选择模型' }).getByRole('menuitem', { name: '重试' }).click()
    await page.getByText('DeepSeek-Flash（暂不可用）').waitFor()
    await page.getByRole('menuitemradio', { name: '跟随系统默认' }).click()
    // The system's default is stored as null and not as `quick`, the default that the list names
    // at the moment.
    await expect.poll(patches).toEqual([{ defaultModel: null }])
  })

  test('reads the open-source notices at each opening, and lists those of third parties', async () => {
    const { fake, page } = await aConfiguration(desktop => desktop.disconnect('vrd:third-party-notices'))
    await button(page, '查看声明').click()
    await page.getByRole('dialog').getByText('暂时无法读取开源声明，请稍后重试。').waitFor()
    await button(page, '关闭开源声明').click()

    const ids = ['runtime-license', 'runtime-notice', 'modifications', 'react', 'valibot']
    // Answers only from the second opening on, so the notices appear only if that opening reads
    // them again.
    fake.answer('vrd:third-party-notices', () => ids.map(id => ({ id, title: id, text: 'MIT' })))
    // Works because closing the dialog has given the focus back to the button that opened it.
    await page.keyboard.press('Enter')
    // Of the five notices the first three concern the application's own runtime and are left out.
    await expect.poll(() => page.locator('dialog summary').allInnerTexts()).toEqual(['react', 'valibot'])
  })
})
