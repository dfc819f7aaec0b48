/*
 * Takes a run that is not packaged from the reminder about a new release, through a failed and
 * repeated check, to the advice to install by hand. The release is published before the start, so
 * the reminder is already due when the window opens.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { lookAt, prepareJourney } from '../support/journeys/journey.ts'
import { faults } from '../support/services.ts'

test('a reminder leads a signed-out user to a release, which an unpackaged run leaves to be installed by hand', async () => {
  const journey = await prepareJourney()
  const { services, installation } = journey
  const archive = join(installation.folder, 'archive')
  await writeFile(archive, 'packed')
  await services.office.releases.publish({ version: '99.0.0', channel: 'stable', archive })
  const press = async (label: string) => (await journey.messageBox()).press(label)
  await journey.start()

  await press('前往版本更新')
  const readyRow = journey.page.getByText('稳定版 99.0.0 已就绪')
  await readyRow.waitFor()
  await journey.control('button', '稍后').click()
  await readyRow.waitFor({ state: 'detached' })

  // The failure is set up before the click and applies to the next matching request, so the retry
  // below gets through.
  services.faults.next(/\.yml$/, faults.answerWith(503))
  await journey.control('button', '安装稳定版').click()
  await press('安装稳定版并重启')
  const retry = journey.control('button', '更新服务暂不可用，请稍后重试。，点击重试')
  await retry.waitFor()
  await lookAt(journey, 'refused')
  await journey.page.locator('.vrd-rail-toggle').click()
  await lookAt(journey, 'refused-collapsed')

  await retry.click()
  await journey.control('button', '安装稳定版').waitFor()
  // The retry clears the error without bringing the ready row back; that takes the check that
  // follows.
  expect(await readyRow.count()).toBe(0)
  await journey.control('button', '检查更新').click()
  await journey.control('button', '安装稳定版并重启').click()
  await press('安装稳定版并重启')
  expect((await journey.messageBox()).text).toContain('当前位置需要手动安装')
  await press('稍后')
  await journey.page.getByText('已保留下载的更新，稍后可以继续安装。').waitFor()
})
