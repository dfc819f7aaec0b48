/*
 * Checks in a headless window that the files button on a project's page opens one session, the
 * first.
 */
import { expect, test } from 'vitest'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'
import { button } from '../page/workspace-page.fixture.ts'
import { manyProjects } from '../sidebar/many-projects.fixture.ts'

const openWindow = headlessWindows()

test('a project’s files open beside its first session', async () => {
  const { fake } = manyProjects(1, 3)
  const page = await openWindow(fake)
  await button(page, '回收站').click()
  await page.locator('.vrd-project-title').click()
  // The button hands over the first listed session, so the list has to be there before the click.
  await page.getByText('分析 p0-2').last().waitFor()
  await button(page, '打开项目文件').click()
  // Polled, because the request may follow the click with a delay.
  const opened = () => fake.askedKind('vrd:workbench', 'sessionOpen').map(({ id }) => id)
  await expect.poll(opened).toEqual(['p0-0'])
})
