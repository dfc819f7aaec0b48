/*
 * Installs, repairs and removes the optional components: the science environment, the Office
 * preview and Blender. Small packages are published to the test's services beforehand, so the real
 * path from manifest to download to installation is run with little data. Downloads are cut or
 * held at chosen points, which makes states visible that would otherwise pass too quickly. The
 * results are checked where they matter, in a new session, a preview or on disk, and not just on
 * the plugin's page.
 */
import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { sha256Hex } from '../../lib/sha256.ts'
import { aProjectWith, openFile } from '../support/journeys/files-journey.ts'
import { lookAt } from '../support/journeys/journey.ts'
import { openPlugin } from '../support/journeys/plugins-journey.ts'
import {
  aScientist,
  sendMessage,
  startAnotherTask,
  startTask,
  untilTurnsEnded,
} from '../support/journeys/task-journey.ts'
import { dropFiles } from '../support/person.ts'
import { publishBlender, publishOffice, publishScience } from '../support/samples/small-components.ts'
import { faults } from '../support/services.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

/**
 * One pattern serves to cut, hold and count the downloads of the archive, whatever its version.
 */
const scienceArchive = /science-base\.tar$/
const scienceManifest = 'GET /updates/vrd/environments/science-base/linux-x64/stable.json'

test('the science environment is cancelled, resumed, repaired, cleaned up and imported, and a new session has it', {
  timeout: 240_000,
}, async () => {
  const { journey, folder } = await aScientist()
  const { services, page } = journey
  // The script prints the version and, if it gets a third argument, creates an empty file at that
  // path. The version printed is what tells later which environment a session runs.
  const older = await publishScience(services, {
    script: 'echo "version $VRD_SCIENCE_VERSION"; [ -z "$3" ] || : > "$3"',
  })
  await startTask(journey, folder, '用 Python 和 R 分析表格')
  await page.getByText('这个会话没有基础计算环境').first().waitFor()
  const science = await openPlugin(journey, '基础计算环境')
  await lookAt(journey, 'science-absent')

  // Breaks the first download after 50,000 bytes, so that the installation fails and offers to
  // retry.
  services.faults.next(scienceArchive, faults.cutAfter(50_000))
  await science.press('安装')
  await science.button('重试').waitFor()
  // A connection that breaks can take all with it that had arrived but wasn't read yet.
  const partial = join(journey.installation.userData, 'environments/downloads', `${older.sha256}.tar.partial`)
  // Writes exactly the first 50,000 bytes of the archive as the partial file, so there is a known
  // start to resume from.
  await writeFile(partial, (await readFile(join(older.folder, older.file))).subarray(0, 50_000))
  const download = services.hold(scienceArchive)
  await science.press('重试')
  // The request has arrived and its answer is held, so the download stays in progress while it is
  // looked at and cancelled.
  await download.arrived
  await science.untilSays('下载中')
  await lookAt(journey, 'science-downloading')
  await science.press('取消准备')
  await science.untilSays('已取消准备')
  download.release()
  await science.press('安装')
  await science.untilSays('新启动的会话将使用此版本')
  // The range must begin above zero, as in "bytes=50000-". A fresh download or "bytes=0-" would
  // mean that the bytes on disk weren't used.
  expect(services.requests(scienceArchive).at(-1)?.headers.range).toMatch(/^bytes=[1-9]\d*-$/)

  await science.press('修复')
  const current = join(journey.installation.userData, 'environments/current.json')
  await expect.poll(() => readFile(current, 'utf8')).toContain('-repair-')
  // Waits for the repair to have ended before the cache is cleared under it.
  await expect
    .poll(() => page.evaluate(() => window.desktop.science('status')))
    .toMatchObject({ value: { phase: 'ready' } })
  await science.press('清理缓存')
  await science.untilSays('已清理下载缓存')
  await lookAt(journey, 'science-ready')

  const newer = await publishScience(services, { version: '1.1.0', script: 'echo "version $VRD_SCIENCE_VERSION"' })
  const manifest = join(journey.installation.folder, 'stable.json')
  // Saves the manifest just as the service hands it out, which now describes version 1.1.0.
  await writeFile(manifest, await (await services.request(scienceManifest)).text())
  const archivesFetched = services.requests(scienceArchive).length
  const files = [manifest, join(newer.folder, newer.file)]
  // The import opens one file chooser after the other. `splice` takes the next path out of the
  // list each time, so the manifest must come before the archive.
  page.on('filechooser', chooser => chooser.setFiles(files.splice(0, 1)))
  await science.press('导入环境包')
  await science.untilSays('官方组件 · 1.1.0')
  await science.untilSays('新启动的会话将使用此版本')
  // The count was taken before the import. If it hasn't grown, the archive came from the chosen
  // file and not from the network.
  expect(services.requests(scienceArchive)).toHaveLength(archivesFetched)

  await journey.restart()
  await startAnotherTask(journey, '用 Python 和 R 分析表格')
  await untilTurnsEnded(journey, 1)
  // The new session runs the imported version, not the 1.0-era one that was installed first.
  await journey.page.getByText('R：version 1.1.0').first().waitFor()
})

test('a document asks for the Office component and then shows; once that is removed it asks again', async () => {
  const { journey, folder } = await aProjectWith({ '方案.docx': 'a document', 'broken.xlsx': 'damaged' })
  const { page } = journey
  await publishOffice(journey.services)
  await openFile(journey, '方案.docx')
  await page.getByText('此文件需要 Office 预览组件。').waitFor()
  await lookAt(journey, 'office-prompt')
  await journey.control('button', '安装组件').click()
  await journey.control('button', '打开预览').click()
  await page.getByText('转换后的文档').waitFor()
  await lookAt(journey, 'office-preview')
  // With the component present, a damaged file reports a failed conversion. After the removal
  // below the same file asks for the component instead, so the two cases are kept apart.
  await openFile(journey, 'broken.xlsx')
  await page.getByText('Office 预览转换未完成').first().waitFor()
  await dropFiles(journey.control('textbox', '会话输入'), [join(folder, '方案.docx')])
  await journey.control('button', '移除附件 方案.docx').waitFor()
  await sendMessage(journey, '看看这个')
  await untilTurnsEnded(journey, 2)
  await page.locator('.vrd-attachment-open').click()
  // The path starts with "attachment:", so this is the preview of what was sent and not that of
  // the project's file, whose content is the same.
  await page.locator('[data-previewed-path^="attachment:"]').getByText('转换后的文档').waitFor()

  const office = await openPlugin(journey, 'Office 预览组件')
  await lookAt(journey, 'office-installed')
  await office.press('移除')
  // The removal goes ahead after it is confirmed in a message box of the system.
  await (await journey.messageBox()).press('移除')
  await office.button('安装').waitFor()
  await journey.control('button', '文件').click()
  await openFile(journey, 'broken.xlsx')
  await page.getByText('此文件需要 Office 预览组件。').waitFor()
})

test("Blender's installer is downloaded, verified, handed to the system and removed", async () => {
  const programs = await temporaryFolder()
  const opened = join(programs, 'opened')
  // A small script that takes the place of the system's opener and writes its first argument to a
  // file. It needs the mode to be executable, and it keeps a real installer from being started.
  await writeFile(join(programs, 'xdg-open'), `#!/bin/sh\nprintf %s "$1" > '${opened}'\n`, { mode: 0o700 })
  // The folder stands before the usual PATH, so the script is found ahead of an installed
  // `xdg-open`.
  const { journey, folder } = await aScientist({ env: { PATH: `${programs}${delimiter}${process.env.PATH}` } })
  const { sha256 } = await publishBlender(journey.services)
  await startTask(journey, folder, '你好')
  const blender = await openPlugin(journey, 'Blender')
  await blender.press('下载到本机')
  await blender.button('打开安装包').waitFor()
  await blender.press('重新校验')
  await lookAt(journey, 'blender')
  await blender.press('打开安装包')
  await expect.poll(() => readFile(opened, 'utf8')).toMatch(/\.deb$/)
  const installer = await readFile(opened, 'utf8')
  // The file handed to the system has to be byte for byte the one that was published.
  expect(sha256Hex(await readFile(installer))).toBe(sha256)

  await blender.press('移除')
  await (await journey.messageBox()).press('移除')
  await blender.button('下载到本机').waitFor()
  // Removing must delete the installer itself, at the very path the system was given.
  expect(existsSync(installer)).toBe(false)
})
