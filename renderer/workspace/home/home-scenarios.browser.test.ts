/*
 * Drives the home page in a headless browser against a fake desktop, for behaviour that depends on
 * real layout, focus and keys. Elements are found mostly by role and accessible name, so a changed
 * label breaks a test. Effects that settle after an action are waited for or polled.
 */
import { expect, test } from 'vitest'
import { newComposerQueue } from '../../../common/workbench/index.ts'
import { aHomeView, aProject, aSessionRow } from '../../../common/workbench/workbench.fixture.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'
import { manyProjects } from '../sidebar/many-projects.fixture.ts'

const openWindow = headlessWindows()

test('a scene that the keyboard reaches in a narrow English window is seen whole', async () => {
  const page = await openWindow(manyProjects(0, 0).fake)
  await page.setViewportSize({ width: 640, height: 650 })
  // The choice is stored first and picked up by the reload. Waiting for a button with an English
  // name then shows that it took effect.
  await page.evaluate(() => localStorage.setItem('vrd.interfaceLanguage', 'en-US'))
  await page.reload()
  await page.getByRole('button', { name: 'Recent tasks' }).waitFor()
  const strip = page.getByRole('group', { name: '科研场景' })
  const scenes = await strip.getByRole('button').all()
  // Says whether the focused button sticks out of the strip, with one pixel allowed for rounding.
  // In a strip from 100 to 500, a right edge at 500.6 passes and one at 502 is cut off. A missing
  // element counts as cut off.
  const cutOff = () =>
    strip.evaluate(element => {
      const [outer, inner] = [element, document.activeElement].map(it => it?.getBoundingClientRect())
      return !outer || !inner || inner.left < outer.left - 1 || inner.right > outer.right + 1
    })
  await scenes[0]?.focus()
  // Tab walks from the first scene to the last, and Shift with Tab walks back, so both edges of
  // the strip are tried.
  for (const key of ['Tab', 'Shift+Tab']) {
    for (const _ of scenes.slice(1)) {
      await page.keyboard.press(key)
      await expect.poll(cutOff).toBe(false)
    }
  }
})

test('the recent tasks are still listed when the user comes back from another page', async () => {
  const { fake } = manyProjects(0, 0)
  const home = aHomeView({ projects: [aProject({ id: 'p' })], projectId: 'p' })
  const sessions = [aSessionRow({ id: 's', projectId: 'p', name: '上周的比对' })]
  fake.answerKinds('vrd:workbench', {
    homeSnapshot: () => ({ ...home, composer: newComposerQueue() }),
    homeRecent: () => ({ ...home, sessions }),
  })
  const page = await openWindow(fake)
  await page.getByRole('button', { name: '历史任务' }).click()
  const task = page.getByRole('button', { name: '上周的比对' })
  await task.waitFor()

  fake.push('vrd:desktop-navigate', 'settings')
  await task.waitFor({ state: 'hidden' })
  // From here on the desktop does not answer a read of recent tasks, so a task that appears must
  // come from the list kept before.
  fake.answerKinds('vrd:workbench', { homeRecent: () => new Promise(() => {}) })
  await page.getByRole('button', { name: '进入首页' }).click()
  await task.waitFor({ timeout: 3000 })
})

test('an undo gives back the task that examples have replaced', async () => {
  const page = await openWindow(manyProjects(0, 0).fake)
  const input = page.getByRole('textbox', { name: '描述你的科研任务' })
  await input.fill('比对这两条序列')
  const examples = page.locator('.vrd-examples button')
  // Two examples in a row, because the undo must return to the typed text and not to the first
  // example.
  for (const index of [0, 1]) {
    await examples.nth(index).click()
    await expect.poll(() => input.inputValue()).not.toBe('比对这两条序列')
  }
  // The focus arrives in a later frame than the fill, and the undo key has to reach the text box.
  await expect.poll(() => input.evaluate(element => element === document.activeElement)).toBe(true)
  await page.keyboard.press('ControlOrMeta+z')
  expect(await input.inputValue()).toBe('比对这两条序列')
})
