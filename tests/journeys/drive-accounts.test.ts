/*
 * Checks that transfers and previews belong to the account that began them. Requests are held at
 * the service while the account changes and are released only afterwards, so their answers arrive
 * when someone else is signed in. The first test then goes back to the owner, whose upload must go
 * on from where it stood; the second expects a half-saved file to be removed. Both judge by what
 * the services and the disk hold as well as by the page.
 */
import { randomBytes } from 'node:crypto'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { fieldsOf } from '../../lib/pure/records.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { aDriveUser, driveOf, openDrive, openRow, press, rowOf } from '../support/journeys/drive-journey.ts'
import { type Journey, lookAt } from '../support/journeys/journey.ts'
import { signIn, signOut } from '../support/person.ts'
import type { TestAccount } from '../support/services.ts'

/**
 * Large enough to go up in several parts: 20 MiB is sent as 8, 8 and 4 MiB.
 */
const reads = randomBytes(20 * MiB)

async function changeAccount(journey: Journey, account: TestAccount): Promise<void> {
  await signOut(journey.page)
  await signIn(journey.page, account)
  await openDrive(journey)
}

test('who signs in during an upload and a preview sees and sends nothing of them, and they wait for their owner', async () => {
  const journey = await aDriveUser(services => driveOf(services).addFile('草稿.txt', '尚未发表'))
  const { page, services } = journey
  const colleague = services.addAccount({ nickname: '周师姐' })
  driveOf(services, colleague).addFile('plates.csv', 'well,od\nA1,0.4\n')
  const folder = join(journey.installation.folder, '测序')
  await mkdir(folder)
  await writeFile(join(folder, 'reads.bin'), reads)

  // Held before the upload starts, or the second part could slip through. The upload is then
  // caught midway, with more parts to come.
  const part = services.hold(/^POST .*\/parts\/2$/)
  await press(journey.control('button', '上传'))
  await journey.chooseFolder(folder, () => press(journey.control('menuitem', '上传文件夹')))
  await part.arrived
  await journey.control('button', '关闭传输面板').click()
  const content = services.hold(/^GET \/objects/)
  await openRow(journey, '草稿.txt')
  await content.arrived

  await changeAccount(journey, colleague)
  // Released only now, so that the late answers meet the colleague's session.
  for (const held of [part, content]) held.release()
  await rowOf(journey, 'plates.csv').waitFor()
  expect(await page.getByText('草稿.txt').count()).toBe(0)
  await journey.control('button', '传输任务').click()
  await page.getByText('暂无传输任务').waitFor()
  await lookAt(journey, 'colleague')
  await journey.control('button', '关闭传输面板').click()
  await openRow(journey, 'plates.csv')
  await page.locator('.vrd-drive-preview [data-previewed-path]').waitFor()
  // Nothing of the first user's folder was sent to the colleague's drive.
  expect(Object.keys(driveOf(services, colleague).digests())).toEqual(['plates.csv'])

  await changeAccount(journey, services.trial)
  expect(await page.getByText('plates.csv').count()).toBe(0)
  await journey.control('button', '传输任务').click()
  // The upload has waited for its owner and goes on only when told to.
  await journey.control('button', '继续').click()
  await journey.control('dialog', '云盘传输任务').getByRole('status').getByText('已完成', { exact: true }).waitFor()
  await journey.control('button', '关闭传输面板').click()
  await openRow(journey, '草稿.txt')
  await page.getByText('尚未发表').waitFor()
  expect(Object.keys(driveOf(services).digests()).sort()).toEqual(['测序/reads.bin', '草稿.txt'].sort())
  const parts = services.effects('object-part.received').map(({ detail }) => Number(fieldsOf(detail).receivedBytes))
  // The size filter leaves out small files. Exactly three entries remain, so no part of reads.bin
  // was received twice: a repeated one would add a fourth.
  expect(parts.filter(bytes => bytes > MiB)).toEqual([8 * MiB, 8 * MiB, 4 * MiB])
})

test('a resource that is being saved when the account changes leaves nothing behind', async () => {
  const journey = await aDriveUser()
  const { page, services } = journey
  const { id } = services.office.assets.add(services.trial.id, { name: '凝胶.tif', bytes: reads })
  const target = join(journey.installation.folder, '下载')
  await mkdir(target)

  const content = services.hold(/^GET .*assets\/\d+\/content/)
  // The name offered comes from the resource, though the file is then saved as gel.tif.
  const proposed = await journey.saveAs(join(target, 'gel.tif'), () => page.evaluate(saveResource, id))
  expect(proposed).toContain('凝胶.tif')
  await content.arrived
  // While the content is held, the folder already has one entry. Without this check, the empty
  // folder at the end would prove nothing.
  expect(await readdir(target)).toHaveLength(1)
  await changeAccount(journey, services.addAccount())
  content.release()
  // Polled, because the removal follows the account change in its own time.
  await expect.poll(() => readdir(target)).toEqual([])
})

/** Runs in the page, no part of which saves resources yet. It doesn't wait for the end. */
async function saveResource(id: number): Promise<void> {
  // Playwright sends this function to the page as text, so it can use its argument and the page's
  // globals but no import or constant of this module. If the snapshot fails, the revision falls
  // back to 0.
  const snapshot = await window.desktop.snapshot()
  const revision = (snapshot.ok && snapshot.value.account.revision) || 0
  // Returning this promise would make evaluate wait for a download whose content the test is
  // holding.
  void window.desktop.resourceTransfer({ kind: 'download', revision, id })
}
