/*
 * Walks through the apps beside the conversation, with the skills of a project as the example.
 * Skills are written as files into the project's folder, one before the task and one while the
 * list is open, and must appear in both cases. The second thread is the order of the tabs, which
 * is changed by opening, dragging and closing, and has to be the same after a restart.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Journey, lookAt } from '../support/journeys/journey.ts'
import { aScientist, openSession, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { openApp } from '../support/person.ts'

/**
 * Reads the tabs in their order on the page and does not wait for them, so it is polled wherever a
 * change is still under way.
 */
const tabTitles = ({ page }: Journey) => page.locator('.vrd-app-tabs').getByRole('tab').allInnerTexts()

async function writeSkill(folder: string, name: string, description: string): Promise<void> {
  await mkdir(join(folder, '.virelo/skills', name), { recursive: true })
  const text = `---\nname: ${name}\ndescription: ${description}\n---\n\n先检查熔解曲线。\n`
  await writeFile(join(folder, '.virelo/skills', name, 'SKILL.md'), text)
}

test('a project’s skills appear, and the tabs keep their order over a restart', async () => {
  const { journey, folder } = await aScientist()
  await writeSkill(folder, 'qpcr', '计算相对表达量')
  await startTask(journey, folder, '这个文件夹里有什么？')
  await untilTurnsEnded(journey, 1)
  await journey.control('button', '应用').click()
  await journey.control('group', '技能').locator('button:enabled').waitFor()
  await lookAt(journey, 'navigation')

  for (const title of ['文献库', '插件', '技能']) await openApp(journey.page, title)
  const skills = journey.control('navigation', '技能列表')
  await skills.getByRole('button', { name: /^qpcr/ }).click()
  await journey.control('region', '技能详情').getByText('先检查熔解曲线。').waitFor()
  // Written while the list is open: the new skill must show up without reopening anything.
  await writeSkill(folder, 'blot', '条带灰度定量')
  await skills.getByText('条带灰度定量').waitFor()
  await lookAt(journey, 'skills')
  await journey.control('button', '已禁用').click()
  await skills.getByText('没有匹配的技能').waitFor()

  // Each app opens directly after 导航, so the tabs stand in the reverse of the order in which they
  // were opened.
  expect(await tabTitles(journey)).toEqual(['导航', '技能', '插件', '文献库'])
  // Dropping four pixels from the left edge of 技能 puts the tab before it and not after it.
  await journey.control('tab', '文献库').dragTo(journey.control('tab', '技能'), { targetPosition: { x: 4, y: 10 } })
  await expect.poll(() => tabTitles(journey)).toEqual(['导航', '文献库', '技能', '插件'])
  await journey.control('tab', '插件').click()
  await journey.control('button', '显示对话').click()
  await journey.page.locator('.vrd-turn').waitFor()
  await lookAt(journey, 'beside-conversation')

  await journey.restart()
  await openSession(journey, '这个文件夹里有什么？')
  await untilTurnsEnded(journey, 1)
  await journey.control('button', '应用').click()
  await expect.poll(() => tabTitles(journey)).toEqual(['导航', '文献库', '技能', '插件'])

  // By keyboard alone: the arrow moves from 导航 to 文献库, and Shift+F10 opens the menu of that tab.
  // Closing what is to its right removes 技能 and 插件.
  await journey.control('tab', '导航').press('ArrowRight')
  await journey.page.keyboard.press('Shift+F10')
  await journey.control('menuitem', '关闭右侧').press('Enter')
  await expect.poll(() => tabTitles(journey)).toEqual(['导航', '文献库'])
})
