/*
 * Goes through sign-in, settings and sign-out with key presses alone. use brings one key to a
 * named control, while text fields are reached with tabTo and then typed into. After a switch, a
 * menu and a dialog the focus is awaited as well, because the next Tab starts from it.
 */
import { expect, test } from 'vitest'
import { startJourney } from '../support/journeys/journey.ts'
import { pressByKeyboard, tabTo } from '../support/person.ts'

test('signing in, changing settings and signing out need no pointer', async () => {
  const journey = await startJourney()
  const { page, services } = journey
  const { keyboard } = page
  const use = (role: Parameters<typeof journey.control>[0], name: string | RegExp, key?: string) =>
    pressByKeyboard(journey.control(role, name), key)

  await tabTo(journey.control('textbox', '手机号'))
  await keyboard.type(services.trial.phone)
  await tabTo(page.getByLabel('密码', { exact: true }))
  await keyboard.type(services.trial.password)
  await use('checkbox', /我已阅读并同意/, 'Space')
  await use('button', '登录')

  await use('button', /打开账户菜单/)
  await use('menuitem', '偏好设置')
  await use('switch', '显示上下文圆环', 'Space')
  await page.getByRole('switch', { name: '显示上下文圆环', checked: true }).and(page.locator(':focus')).waitFor()
  await journey.picture('switch')

  await use('button', /^新会话默认模型/)
  await use('menuitemradio', /演示模型（快速）/)
  await journey.control('button', '新会话默认模型，当前演示模型（快速）').and(page.locator(':focus')).waitFor()
  // End takes the slider to its top value. The settings are polled until they hold 3600, since the
  // stored value may follow the key press with a delay.
  await use('slider', '等待时长（秒）', 'End')
  await expect
    .poll(() => page.evaluate(() => window.desktop.appSettings()))
    .toMatchObject({ value: { settings: { hitlTimeoutSeconds: 3600 } } })

  await use('button', '查看声明')
  await journey.control('dialog', '第三方开源组件').waitFor()
  await keyboard.press('Escape')
  await journey.control('button', '查看声明').and(page.locator(':focus')).waitFor()

  await use('button', '账户')
  await use('button', '退出登录')
  await journey.control('heading', '欢迎使用').waitFor()
})
