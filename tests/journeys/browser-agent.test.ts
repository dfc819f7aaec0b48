import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { searchStudies, tableFile } from '../../services/sites/studies.ts'
import { allowUntilTurnsEnded, filesBelow, minimise } from '../support/agent-browsing.ts'
import { aScientist, startTask } from '../support/task-journey.ts'
import { ShownPage, saveAs, screenPicture } from '../support/web-pages.ts'

const task = '到数据档案馆下载低氧数据集'
const [published] = searchStudies('低氧').map(study => tableFile(study))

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
  await journey.control('button', '允许本次').click()
  await composer.pressSequentially(draft, { delay: 20 })
  await web.untilText('检索：低氧')
  expect(await composer.inputValue()).toBe(draft)

  await allowUntilTurnsEnded(journey, 1)
  await page.getByText('与页面上公布的一致。上面是数据集页面的整页截图。').waitFor()
  expect(await readFile(join(folder, '下载数据/hypoxia-counts.csv'), 'utf8')).toBe(published)
  const [screenshot = ''] = await filesBelow(join(folder, '.vrd-browser'), /\.png$/)
  const { height } = await sharp(screenshot).metadata()
  expect(height).toBe(await web.evaluate('document.documentElement.scrollHeight'))
  await sharp(screenshot).toFile('out/tour/browser-agent/full-page.png')
  await screenPicture(journey, 'reported')

  const own = join(folder, 'own.csv')
  await saveAs(journey, own, () => web.click('下载 '))
  await expect.poll(() => readFile(own, 'utf8').catch(() => '')).toBe(published)
  await web.click('提交数据')
  await web.untilText('文件不会被保存')
})

test('it does the same while the window is minimised, and says that it has no picture', async () => {
  const { journey, folder } = await aScientist()
  await startTask(journey, folder, task)
  await journey.control('button', '允许本次').waitFor()
  await minimise(journey)
  await allowUntilTurnsEnded(journey, 1)
  expect(await journey.page.locator('.vrd-turn').innerText()).toContain('一致。截图没有成功')
  expect(await readFile(join(folder, '下载数据/hypoxia-counts.csv'), 'utf8')).toBe(published)
})
