/*
 * Plays a person at the app's window: registering, recovering a password by keyboard, and changing
 * a profile. Controls are found by role and label, and lookAt marks the screens to be looked at
 * along the way. Much of the typing goes to whichever field has focus, so the waits before it are
 * part of the test: they hold the keys back until the window has moved focus. The avatar is
 * checked by reading colours from the picture on show.
 */
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { type Journey, lookAt, startJourney } from '../support/journeys/journey.ts'
import { chooseFromAccountMenu, signIn, tabTo } from '../support/person.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

const consent = '我已阅读并同意 《用户协议》 和 《隐私政策》'

/** Types each text into one field, with Tab between them. */
async function typeAcross({ keyboard }: Page, ...texts: string[]): Promise<void> {
  // Nothing is focused here, so the first field must already have focus. No Tab follows the last
  // text, which leaves focus there for an Enter to submit.
  for (const [index, text] of texts.entries()) {
    if (index > 0) await keyboard.press('Tab')
    await keyboard.type(text)
  }
}

/**
 * A function, because a restart gives the journey a new page and a locator kept from before would
 * point at the old one.
 */
const railPicture = (journey: Journey) => journey.page.locator('.sidebar-user-entry img')

/** The colour that a picture on the page has at these fractions of its width and height, to the nearest corner of RGB. */
function colourOf(picture: Locator, across: number, down: number): Promise<string> {
  return picture.evaluate(
    async (image: HTMLImageElement, [x = 0, y = 0]) => {
      // Without this the picture might not be ready to draw, nor its natural size known.
      await image.decode()
      const canvas = new OffscreenCanvas(1, 1).getContext('2d')
      // The canvas is one pixel, so the picture is shifted until the wanted point lies on it: for
      // 800 by 400 at 0.9 and 0.1 it moves by −720 and −40.
      canvas?.drawImage(image, -x * image.naturalWidth, -y * image.naturalHeight)
      const channels = [...(canvas?.getImageData(0, 0, 1, 1).data ?? [])].slice(0, 3)
      // #36c has the channels 51, 102 and 204 and becomes #00f. Alpha is cut off before this, so a
      // transparent point reads #000 and cannot pass for white.
      return `#${channels.map(value => (value < 128 ? '0' : 'f')).join('')}`
    },
    [across, down],
  )
}

/** Twice as wide as high: red on the left; on the right blue above, and nothing below. */
async function aPhotoFile(): Promise<string> {
  const path = join(await temporaryFolder(), 'photo.png')
  const shapes = '<rect width="400" height="400" fill="#c33"/><rect x="400" width="400" height="200" fill="#36c"/>'
  await sharp(Buffer.from(`<svg width="800" height="400">${shapes}</svg>`)).toFile(path)
  return path
}

test('a newcomer reads the legal documents, registers and picks a companion', async () => {
  const journey = await startJourney()
  const { page, services } = journey
  const phone = '13912345678'
  await journey.control('heading', '欢迎使用').waitFor()
  await lookAt(journey, 'sign-in')
  await journey.control('button', '没有账号？去注册').click()
  await journey.control('textbox', '手机号').fill(phone)
  await journey.control('button', '获取验证码').click()
  await page.getByRole('alert').getByText('请先勾选并同意《用户协议》和《隐私政策》。').waitFor()

  for (const [link, picture] of [
    ['《用户协议》', 'user-agreement'],
    ['《隐私政策》', 'privacy-policy'],
  ] as const) {
    await journey.control('button', link).click()
    await journey.control('dialog', '注册协议').locator('.vrd-prose p').first().waitFor()
    await lookAt(journey, picture)
    await journey.control('button', '关闭协议').click()
  }

  // The request above was refused for want of this tick, so the code has to be asked for again.
  await journey.control('checkbox', consent).check()
  await journey.control('button', '获取验证码').click()
  await journey.control('button', /^\d+s 后重试$/).waitFor()
  // Typed without choosing a field: this works only if focus has moved to the code field by the
  // time the countdown shows.
  await page.keyboard.type(services.codeFor(phone))
  await journey.control('textbox', '密码').fill('a-new-password')
  await lookAt(journey, 'registration')
  await journey.control('button', '立即注册').click()

  await journey.control('button', '生命').click()
  await journey.control('radio', '斑马鱼').check()
  await lookAt(journey, 'first-avatar')
  await journey.control('button', '用这个头像').click()
  await railPicture(journey).waitFor()

  await journey.restart()
  await railPicture(journey).waitFor()
  // Uses journey.page, since `page` was taken before the restart.
  await chooseFromAccountMenu(journey.page, '我的账户')
  await journey.page.getByText('139****5678').waitFor()
  await journey.control('button', '更换头像').click()
  // Read after the restart, so the choice must have been saved and not just shown.
  expect(await journey.control('radio', '斑马鱼').isChecked()).toBe(true)
})

test('with the keyboard alone: a wrong password, a new one by SMS, and signing in with it', async () => {
  const journey = await startJourney()
  const { page, services } = journey
  const { phone } = services.trial
  const { keyboard } = page

  async function press(control: Locator, key = 'Enter') {
    await tabTo(control)
    await keyboard.press(key)
  }

  // Expects focus in the phone field when the form appears. After the password it goes on to the
  // consent box, then back with Shift+Tab, so that Enter submits from a text field.
  async function signInWith(password: string) {
    await journey.control('textbox', '手机号').waitFor()
    await typeAcross(page, phone, password)
    await press(journey.control('checkbox', consent), 'Space')
    await tabTo(journey.control('textbox', '密码'), 'Shift+Tab')
    await keyboard.press('Enter')
  }

  await signInWith('not-the-password')
  await page
    .getByRole('alert')
    .getByText(/密码不正确|密码错误/)
    .waitFor()
  // After the refusal the password field must have focus again, so a new try needs no Tab.
  await page.locator('[type=password]:focus').waitFor()
  await lookAt(journey, 'wrong-password')

  await press(journey.control('button', '忘记密码？'))
  await journey.control('heading', '找回密码').waitFor()
  await keyboard.type(phone)
  await press(journey.control('button', '获取验证码'))
  await journey.control('button', /^\d+ 秒后重试$/).waitFor()
  await page.locator('[autocomplete=one-time-code]:focus').waitFor()
  // Code, new password and its repetition go into three neighbouring fields; the Enter below
  // submits from the third.
  await typeAcross(page, services.codeFor(phone), 'a-new-password', 'a-new-password')
  await lookAt(journey, 'recovery')
  await keyboard.press('Enter')
  await journey.control('heading', '密码已更新').waitFor()
  await lookAt(journey, 'recovered')
  // Pressed without moving first, so the success screen must have put focus where Enter leads back
  // to signing in.
  await keyboard.press('Enter')

  await signInWith('a-new-password')
  await railPicture(journey).waitFor()
  // Both conditions must hold for one element: the task field is there and has focus.
  await journey.control('textbox', '描述你的科研任务').and(page.locator(':focus')).waitFor()
})

test('a member changes name, picture and password, and signs out', async () => {
  const journey = await startJourney()
  const { page, services } = journey
  await signIn(page, services.trial)
  await chooseFromAccountMenu(page, '我的账户')
  await journey.control('button', '编辑资料').click()
  // Typed with spaces around it. The menu button awaited below has the comma straight after the
  // name, so the trailing space must be gone.
  await journey.control('textbox', '用户昵称').fill(' 林知远 ')
  await lookAt(journey, 'nickname')
  await page.keyboard.press('Enter')
  await journey.control('button', '林知远，打开账户菜单').waitFor()
  await lookAt(journey, 'account')

  await journey.control('button', '更换头像').click()
  await page.locator('[type=radio]:enabled').first().waitFor()
  await lookAt(journey, 'avatar-library')
  await journey.chooseFiles([await aPhotoFile()], () => journey.control('button', '上传图片').click())
  const view = journey.control('img', '裁剪头像预览')
  await view.waitFor()
  await lookAt(journey, 'avatar-crop')
  // Moves 260 pixels left at an unchanged height, which brings the right half of the photo into
  // the crop.
  await view.dragTo(view, { sourcePosition: { x: 270, y: 140 }, targetPosition: { x: 10, y: 140 } })
  await journey.control('button', '保存头像').click()
  const corners = () => Promise.all([0.1, 0.9].map(down => colourOf(railPicture(journey), 0.1, down)))
  // Near the left edge the saved picture is blue above and white below. The photo's own left side
  // would read #f00, so the drag took effect, and the transparent part was filled with white.
  await expect.poll(corners).toEqual(['#00f', '#fff'])

  await journey.control('button', '修改密码').click()
  await journey.control('button', '获取验证码').click()
  // Waits for the confirmation, because the code has to be issued before codeFor is read and the
  // typing relies on focus.
  await page.getByText('验证码请求已提交，请留意手机短信。').waitFor()
  await typeAcross(page, services.codeFor(services.trial.phone), 'a-new-password', 'a-new-password')
  await lookAt(journey, 'change-password')
  await journey.control('button', '保存').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  await journey.control('button', '退出登录').click()
  expect(await journey.control('textbox', '手机号').inputValue()).toBe(services.trial.phone)
  await journey.control('button', '切换为英文').click()
  await lookAt(journey, 'signed-out-english')
  await journey.control('button', 'Switch to Chinese').click()
  await signIn(page, { ...services.trial, password: 'a-new-password' })
  // The same colours after signing out and in again show that the picture belongs to the account.
  await expect.poll(corners).toEqual(['#00f', '#fff'])

  // As if it had been changed on the phone.
  await expect
    .poll(() =>
      services
        .requests(/avatar-changes/)
        .at(-1)
        ?.json(),
    )
    .toMatchObject({ wait_seconds: 20 })
  // Changed at the service alone. The test does nothing in the window afterwards, so the picture
  // can change only if the app hears of it by itself.
  services.office.avatars.choose(services.trial.id, 'lab-v1-18')
  await expect.poll(corners).not.toEqual(['#00f', '#fff'])
})
