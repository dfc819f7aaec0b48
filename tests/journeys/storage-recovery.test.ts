/*
 * Starts the application on local data it cannot decrypt and follows the choices in its message
 * box. One test swaps the storage key for random bytes and later puts it back; the other plants a
 * credential that was never encrypted. In both, the sealed files must come through unchanged,
 * whichever button is pressed.
 */
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderContents } from '../support/folder-contents.ts'
import { prepareJourney, startJourney } from '../support/journeys/journey.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'

test('with a damaged key: exit changes nothing, the status can be copied, and a retry finds all again', async () => {
  const journey = await startJourney()
  const inUserData = (path: string) => join(journey.installation.userData, path)
  const keyFile = inUserData('local-secrets/storage.key')
  const statusFile = inUserData('local-storage-migration-status.json')
  // Matches only while the switch is on and can be used, so waiting for it also waits out a
  // disabled state.
  const savedSwitch = () => journey.page.getByRole('switch', { name: '显示思考过程', checked: true, disabled: false })
  const sealedData = async () => [
    await readFile(keyFile),
    await readFile(inUserData('account.encrypted')),
    await folderContents(inUserData('app-settings')),
  ]
  await signIn(journey.page, journey.services.trial)
  await chooseFromAccountMenu(journey.page, '偏好设置')
  await journey.control('switch', '显示思考过程').click()
  await savedSwitch().waitFor()
  await journey.quit()
  const key = await readFile(keyFile)
  await writeFile(keyFile, randomBytes(32))
  // Taken after the key was damaged, so the later comparison also fails if the application writes
  // a new key in its place.
  const before = await sealedData()

  await journey.launch()
  const box = await journey.messageBox()
  expect(box.text).toContain('本地数据暂时无法恢复，原数据和备份已保留。请退出并联系支持，或修复后重试。')
  expect(box.buttons).toEqual(['重试', '退出', '复制诊断信息'])
  await journey.page.getByRole('alert').filter({ hasText: '本地数据恢复未完成' }).waitFor()
  await journey.picture('question', box.page)
  await journey.picture('blocked-window')
  // The key is still wrong, so the retry leads to a second box, and that one is used to exit.
  await box.press('重试')
  await (await journey.messageBox()).press('退出')
  expect(await journey.exited()).toBe(0)
  expect(await sealedData()).toEqual(before)
  expect(existsSync(statusFile)).toBe(true)

  await journey.launch()
  await (await journey.messageBox()).press('复制诊断信息')
  const again = await journey.messageBox()
  // The status has to be read before the retry, because a successful recovery removes the file.
  const status = await readFile(statusFile, 'utf8')
  await writeFile(keyFile, key)
  await again.press('重试')
  await journey.untilReady()

  await chooseFromAccountMenu(journey.page, '偏好设置')
  await savedSwitch().waitFor()
  expect(await journey.page.evaluate(() => navigator.clipboard.readText())).toBe(status)
  expect(existsSync(statusFile)).toBe(false)
})

test('data that the system cannot read offers to reopen the application, which then starts by itself', async () => {
  const journey = await prepareJourney()
  const { installation } = journey
  const credential = join(installation.userData, 'account.encrypted')
  await mkdir(installation.userData, { recursive: true })
  await writeFile(credential, 'sealed by an earlier version')
  await journey.launch()

  await (await journey.messageBox()).press('重新打开并恢复')
  expect(await journey.exited()).toBe(0)

  // Nothing is launched here: the first process has ended, and the test looks for the window of
  // the one that followed by itself.
  await journey.findWindow()
  await (await journey.messageBox()).press('退出')
  await expect.poll(() => installation.processes()).toEqual([])
  // One blocked report for each start, the first and the reopened one.
  expect(installation.output.match(/local-storage-migration-blocked/g)).toHaveLength(2)
  expect(await readFile(credential, 'utf8')).toBe('sealed by an earlier version')
})
