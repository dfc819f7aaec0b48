/*
 * Drives the account views in a headless browser, from signing in and registering to the profile
 * and its picture. A standing fake desktop takes the place of the main process: a test sets what a
 * channel answers, refuses or holds back, acts on the page as a person would, and then checks the
 * page or what the fake was asked. The channels can be changed in mid-test, which is how a retry
 * comes to succeed.
 */
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { AccountState } from '../../common/account/index.ts'
import { DesktopError } from '../../common/errors/index.ts'
import { chooseFromAccountMenu } from '../../tests/support/person.ts'
import { accessibilityProblems } from '../../tests/support/window/accessibility.ts'
import { headlessWindows } from '../../tests/support/window/headless-window.ts'
import { restoring, StandingDesktop, signedIn, signedOut } from '../shell/desktop.fixture.ts'
import { ourLibrary } from './avatar/avatar-library.fixture.ts'

const openWindow = headlessWindows()
const patience = { timeout: 15_000 }

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * Waiting for the alert is itself the assertion: a text that never appears ends in a timeout.
 */
const alertSaying = (page: Page, text: string) => page.getByRole('alert').filter({ hasText: text }).waitFor()
const aDesktop = (account: AccountState = signedOut()) => new StandingDesktop({ account })

test('documents that cannot be read block registering only, until a retry brings them', async () => {
  const fake = aDesktop().refuse('vrd:registration-agreements', 'NETWORK_TIMEOUT', '连接超时。')
  const page = await openWindow(fake)
  const consent = page.getByRole('checkbox', { name: '我已阅读并同意' })
  await consent.check()
  // The documents have already been refused here, but signing in neither complains nor blocks the
  // consent.
  expect(await page.getByRole('alert').count()).toBe(0)

  await button(page, '没有账号？去注册').click()
  await alertSaying(page, '连接超时。')
  expect(await consent.isDisabled()).toBe(true)
  fake.answer('vrd:registration-agreements', () => ({ user_service: '1', privacy: '1' }))
  await button(page, '重试').click()
  // The box must come back enabled and unchecked. The consent given before doesn't count for
  // documents that have only now been read.
  await page.locator('[role=checkbox][aria-checked=false]:enabled').waitFor()
})

test('a legal document leads nowhere and loads nothing, and Escape gives the focus back', async () => {
  const fake = aDesktop().disconnect('vrd:registration-document')
  const page = await openWindow(fake)
  await button(page, '《隐私政策》').click()
  await alertSaying(page, '协议暂不可用，请重试。')
  // The link must shrink to its text, the Markdown picture must vanish, and the raw tag must show
  // as plain characters. The count of `a` and `img` elements in the dialog then proves that none
  // was created.
  const content = '见[官网](https://example.org)![像素](https://example.org/a.png)<img src=x>'
  fake.answer('vrd:registration-document', () => ({ title: '隐私政策', version: '3', content }))
  await button(page, '重试').click()
  await page.getByText('见官网<img src=x>', { exact: true }).waitFor()
  expect(await page.locator('dialog :is(a, img)').count()).toBe(0)
  await page.keyboard.press('Escape')
  await page.locator('button:focus', { hasText: '《隐私政策》' }).waitFor()
})

test('a half-finished sign-in offers its two ways on and its diagnostics, or else the update that it needs', async () => {
  const message = `账户资料暂时无法读取。 诊断编号：${crypto.randomUUID()}`
  const fake = aDesktop({ ...signedOut(), pendingAuthentication: true, message })
    .answer('vrd:auth-diagnostics', () => [])
    .refuse('vrd:recover-account', 'UPDATE_REQUIRED', '当前版本已停止支持，请先完成更新。')
  const page = await openWindow(fake)
  await button(page, '复制诊断信息').click()
  // The diagnostics are an empty list, so their JSON text is `[]`.
  await expect.poll(() => fake.asked('vrd:copy-text'), patience).toEqual(['[]'])
  expect(await page.getByRole('textbox').count()).toBe(0)
  expect(await accessibilityProblems(page)).toEqual([])

  // Recovering is refused with `UPDATE_REQUIRED`, which replaces the two ways on with the
  // download. The pushed state then has to show in the same view.
  await button(page, '重试完成登录').click()
  await button(page, '下载新版').waitFor()
  fake.push('vrd:update-state', { phase: 'downloading', message: '', progress: 40 })
  expect(await page.getByRole('progressbar', { name: '新版下载进度' }).getAttribute('value')).toBe('40')
  expect(await page.getByRole('button', { name: /取消并重新登录|复制诊断信息/ }).count()).toBe(0)
  expect(await accessibilityProblems(page)).toEqual([])
})

test('the language switches with what was typed and said in place, and is remembered', async () => {
  const page = await openWindow(aDesktop())
  await page.getByLabel('手机号').fill('138')
  // The consent is missing, so this click brings up the message that must then change its language
  // in place.
  await button(page, '登录').click()
  await button(page, '切换为英文').click()
  await alertSaying(page, 'Please accept the User Agreement and Privacy Policy.')
  expect(await page.getByLabel('Phone number').inputValue()).toBe('138')
  // The button below is looked for by its English name, so the choice of language has to outlive
  // the reload.
  await page.reload()
  await button(page, 'No account? Sign up').click()
  await page.locator('h2:lang(en-US)', { hasText: 'Create account' }).waitFor()
})

test('Enter on the consent that was just given signs in, and doesn’t take it back', async () => {
  const fake = aDesktop().refuse('vrd:login', 'INVALID_CREDENTIALS', '密码不正确。')
  const page = await openWindow(fake)
  await page.getByLabel('手机号').fill('13800000000')
  await page.getByLabel('密码').fill('a-password')
  await page.getByRole('checkbox', { name: '我已阅读并同意' }).check()
  // The focus is still on the checkbox. If Enter toggled it, the consent would be gone and
  // `vrd:login` would never give the refusal that is awaited next.
  await page.keyboard.press('Enter')
  await alertSaying(page, '密码不正确。')
})

test('a message moves neither the card’s fields nor its button', async () => {
  const page = await openWindow(aDesktop())
  const places = () => Promise.all([page.getByLabel('手机号').boundingBox(), button(page, '登录').boundingBox()])
  const before = await places()
  await button(page, '登录').click()
  await page.getByRole('alert').waitFor()
  // Position and size are compared together, so a field that merely grows fails as well.
  expect(await places()).toEqual(before)
})

test('a code that is pasted with blanks around it keeps all its digits', async () => {
  const page = await openWindow(aDesktop())
  await page.getByRole('button', { name: '忘记密码' }).click()
  await page.getByLabel('短信验证码').focus()
  // The blanks must go before the length is limited. Cutting the text to six characters first
  // would leave just `1234`. The 7 typed afterwards is a seventh digit and must be ignored.
  await page.keyboard.insertText('  123456 ')
  await page.keyboard.type('7')
  expect(await page.getByLabel('短信验证码').inputValue()).toBe('123456')
})

test('the own picture is read on a machine without a network, but not while a lost one is missed', async () => {
  const fake = aDesktop(restoring).refuse('vrd:avatar-read', 'SESSION_CHANGED', '')
  const page = await openWindow(fake)
  const watching = () => fake.asked('vrd:avatar-subscribe').at(-1)?.active
  await page.getByTestId('app-shell').waitFor()
  // The property changes without an `offline` event, as on a machine that never had a network. The
  // picture must still be subscribed to and read once. The event sent later stands for a
  // connection that was lost, and ends the subscription.
  await page.evaluate(() => Object.defineProperty(navigator, 'onLine', { value: false }))
  fake.changeAccount(signedIn())
  await expect.poll(() => [watching(), fake.asked('vrd:avatar-read').length], patience).toEqual([true, 1])
  await page.evaluate(() => dispatchEvent(new Event('offline')))
  await expect.poll(watching, patience).toBe(false)
})

test('a profile that cannot be read locks what depends on it, until it is read again', async () => {
  const fake = aDesktop(signedIn())
  const page = await openWindow(fake)
  await chooseFromAccountMenu(page, '我的账户')
  await alertSaying(page, '账户资料暂时无法读取。')
  expect(await button(page, '编辑资料').isDisabled()).toBe(true)
  expect(await button(page, '修改密码').isDisabled()).toBe(true)

  // The profile is readable again but has no phone number, so editing is unlocked while changing
  // the password stays locked.
  fake.service['/auth/me'] = { nickname: '周明', phone: null }
  await button(page, '重新加载').click()
  await page.getByText('未绑定').waitFor()
  expect(await button(page, '编辑资料').isDisabled()).toBe(false)
  expect(await button(page, '修改密码').isDisabled()).toBe(true)
})

test('a picture that is damaged or too large is refused in the user’s words, and saving cannot be walked out of', async () => {
  const fake = aDesktop(signedIn()).answer('vrd:avatar-library', () => ourLibrary)
  const page = await openWindow(fake)
  await chooseFromAccountMenu(page, '我的账户')
  await button(page, '更换头像').click()
  const upload = (buffer: Buffer) =>
    page.locator('dialog [type=file]').setInputFiles({ name: 'me.png', mimeType: 'image/png', buffer })

  await upload(Buffer.from('no picture'))
  await alertSaying(page, '这张图片暂时无法读取，请重新选择。')
  // This makes 40,008,000 pixels in a plain white PNG, which stays small as a file. It is
  // therefore the dimensions that get it refused, not the file size.
  const create = { width: 8000, height: 5001, channels: 3, background: 'white' } as const
  await upload(await sharp({ create }).png().toBuffer())
  await alertSaying(page, '图片尺寸过大，请换一张试试。')

  await button(page, '随机挑一个').click()
  // Holding the request keeps the save running while Escape is pressed. The error must then appear
  // in a dialog that is still open, with the choice still made.
  const saves = fake.hold('vrd:business-request')
  await button(page, '保存头像').click()
  await expect.poll(() => fake.asked('vrd:business-request').at(-1)?.path, patience).toBe('/auth/avatar-selection')
  await page.keyboard.press('Escape')
  saves.at(-1)?.reject(new DesktopError('BUSY', '服务繁忙。'))
  await alertSaying(page, '服务繁忙。')
  expect(await page.getByRole('radio', { checked: true }).count()).toBe(1)
})
