/*
 * Changes preferences in the app's form and checks that they are stored, also when a restart, a
 * competing change or leaving the form gets in the way. Each test begins with a signed-in account
 * and an open form. Since a change is saved the moment it is made, the tests wait for the control
 * to settle before relying on it. Two tests skip that wait on purpose and act inside the page, to
 * hit the time while a save is under way.
 */
import { expect, test } from 'vitest'
import { type Journey, startJourney } from '../support/journeys/journey.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'
import { accessibilityProblems } from '../support/window/accessibility.ts'

async function aConfiguration(): Promise<Journey> {
  const journey = await startJourney()
  await signIn(journey.page, journey.services.trial)
  await chooseFromAccountMenu(journey.page, '偏好设置')
  return journey
}

/** Waits until the control shows as stored and the form takes the next change. */
function settled({ page }: Journey, role: 'switch' | 'button', name: string, on = true) {
  // A switch tells its state as checked, and a button that stays down tells it as pressed. Asking
  // for the wrong one would never match.
  const state = role === 'switch' ? { checked: on } : { pressed: on }
  return page.getByRole(role, { name, exact: true, disabled: false, ...state }).waitFor()
}

test('each change is saved at once and outlasts a restart', async () => {
  const journey = await aConfiguration()
  await journey.control('switch', '显示思考过程').click()
  await settled(journey, 'switch', '显示思考过程')
  await journey.picture('configuration')

  // The button's name includes the current model, so it is found by how it begins, and by its full
  // name once the choice is known.
  await journey.control('button', /^新会话默认模型/).click()
  await journey.page.getByRole('menuitemradio', { name: '演示模型（快速）' }).click()
  await journey.control('button', '新会话默认模型，当前演示模型（快速）').waitFor()
  await journey.control('spinbutton', '等待时长秒数').fill('95')
  // The number goes in with Enter, unlike the switch and the buttons, which act on a click.
  await journey.page.keyboard.press('Enter')
  await journey.control('button', '高').click()
  await settled(journey, 'button', '高')
  expect(await accessibilityProblems(journey.page)).toEqual([])
  await journey.picture('agent')

  await journey.restart()
  // The form is opened anew after the restart, so what it shows now must come from storage.
  await chooseFromAccountMenu(journey.page, '偏好设置')
  await settled(journey, 'switch', '显示思考过程')
  await settled(journey, 'button', '高')
  await journey.control('button', '新会话默认模型，当前演示模型（快速）').waitFor()
  expect(await journey.control('spinbutton', '等待时长秒数').inputValue()).toBe('95')
})

test('full access needs a yes', async () => {
  const journey = await aConfiguration()
  // Refusing comes first, while approval on request is still in force, and must leave that
  // pressed. Accepting then moves the choice to full access.
  for (const [answer, pressed] of [
    ['取消', '请求批准'],
    ['允许完全访问', '完全访问'],
  ] as const) {
    await journey.control('button', '完全访问').click()
    await (await journey.messageBox()).press(answer)
    await settled(journey, 'button', pressed)
    // Saying no is an ordinary answer and must not be reported as an error.
    expect(await journey.page.getByRole('alert').count()).toBe(0)
  }
})

test('a change made on settings that were just changed elsewhere is dropped, and can be made again', async () => {
  const journey = await aConfiguration()
  // Makes sure that the form has loaded and that the switch starts off, since the outcome below is
  // off as well.
  await settled(journey, 'switch', '显示思考过程', false)
  await journey.control('switch', '显示思考过程').evaluate(async (toggle: HTMLElement) => {
    const read = await window.desktop.appSettings()
    if (!read.ok) throw new Error(read.message)
    const { accountRevision, settings } = read.value
    // In one go, so that the form can't have heard of the other change when it sends its own.
    void window.desktop.appSettings({
      accountRevision,
      revision: settings.revision,
      patch: { webSearchEnabled: false },
    })
    // Both changes start from the same revision. The one sent first is accepted and moves the
    // settings on, so the form's own change arrives with a revision that is out of date and is
    // dropped.
    toggle.click()
  })

  // The form has taken up the other change, which shows that it read the settings again and didn't
  // just undo its own switch.
  await settled(journey, 'switch', '允许智能体联网搜索', false)
  await settled(journey, 'switch', '显示思考过程', false)
  expect(await journey.page.getByRole('alert').count()).toBe(0)
  await journey.picture('conflict')
  await journey.control('switch', '显示思考过程').click()
  await settled(journey, 'switch', '显示思考过程')
})

test('a save outlasts the form that was left at once, and the next form shows it', async () => {
  const journey = await aConfiguration()
  await settled(journey, 'switch', '显示思考过程', false)
  // In one go, so that the form has gone before the result arrives.
  await journey.control('switch', '显示思考过程').evaluate((toggle: HTMLElement) => {
    toggle.click()
    // If there is no such button nothing is clicked, and the wait for the profile's heading then
    // fails.
    document.querySelector<HTMLElement>('[aria-label=设置导航] button')?.click()
  })
  await journey.control('heading', '个人档案').waitFor()
  // Going back builds a new form, which has to show the change that the old one didn't stay to see
  // stored.
  await journey.control('button', '配置').click()
  await settled(journey, 'switch', '显示思考过程')
})

test('the open-source notices can be read', async () => {
  const journey = await aConfiguration()
  await journey.control('button', '查看声明').click()
  const dialog = journey.control('dialog', '第三方开源组件')
  await dialog.locator('summary', { hasText: 'valibot' }).click()
  // The text counts once its section is open, so the click must really have unfolded it.
  await dialog.locator('[open] pre', { hasText: 'Permission is hereby granted' }).waitFor()
  expect(await accessibilityProblems(journey.page)).toEqual([])
  await journey.picture('notices')
})
