/*
 * Follows files from the disk to the drive and from the app to other programs. Each upload is
 * started through the page, watched by the status in the transfer panel, and finally judged by
 * comparing MD5 digests of the stored files with those of the sources. The paths in that
 * comparison also prove where a file landed. The services are used to bring about what a person
 * can't easily time: a drive that is nearly full, a part that doesn't arrive, names that are
 * already taken.
 */
import { createHash, randomBytes } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { MiB } from '../../lib/pure/sizes.ts'
import { aDriveUser, driveOf, openDrive, openRow, press, rowOf } from '../support/journeys/drive-journey.ts'
import { aProjectWith } from '../support/journeys/files-journey.ts'
import { type Journey, lookAt } from '../support/journeys/journey.ts'
import { anotherProgram, dragUntil, screenPointOf } from '../support/machine/other-program.ts'
import { publishedFile } from '../support/samples/published-files.ts'

type Files = Record<string, string | Buffer>

const plasmid = publishedFile('Tests/GenBank/NC_005816.gb')
const structure = publishedFile('Tests/PDB/1A8O.pdb')
const plates = publishedFile('Tests/phenotype/SmallPlates.csv')

/**
 * Maps each path to the base64 MD5 of its content, the form in which the drive reports its files,
 * so one toEqual covers names, places and contents, and also shows a file too many.
 */
const digestsOf = (files: Files) =>
  Object.fromEntries(
    Object.entries(files).map(([path, content]) => [path, createHash('md5').update(content).digest('base64')]),
  )

const panelOf = (journey: Journey) => journey.control('dialog', '云盘传输任务')
/**
 * Exact, so that a longer text which merely contains the phase doesn't end the wait. More than one
 * matching task would make the locator fail, so these tests keep to one at a time.
 */
const untilTaskIs = (journey: Journey, phase: string) =>
  panelOf(journey).locator('.vrd-transfer-task').getByRole('status').getByText(phase, { exact: true }).waitFor()

/** Returns the folder that they lie in. */
async function writeFiles(folder: string, files: Files): Promise<string> {
  for (const [path, content] of Object.entries(files)) {
    // A key such as 注释/来源.txt has folders in it that may not exist yet; with recursive, one that
    // does exist is no error.
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), content)
  }
  return folder
}

/**
 * The folder must already lie in the installation folder. This returns once the choice is made,
 * not when the upload ends.
 */
async function uploadFolder(journey: Journey, name: string): Promise<void> {
  await press(journey.control('button', '上传'))
  await journey.chooseFolder(join(journey.installation.folder, name), () =>
    press(journey.control('menuitem', '上传文件夹')),
  )
}

test('files go up by the button and by a drop from another program, until the space runs out', async () => {
  const journey = await aDriveUser(services => driveOf(services).addFolder('结构'))
  const { page, services } = journey
  const files = { 'plasmid.gb': plasmid, '1A8O.pdb': structure, '注释/来源.txt': 'PDB', 'plates.csv': plates }
  const folder = await writeFiles(journey.installation.folder, files)
  const uploadFile = async (name: string) => {
    await press(journey.control('button', '上传'))
    await journey.chooseFiles([join(folder, name)], () => press(journey.control('menuitem', '上传文件')))
  }

  await uploadFile('plasmid.gb')
  await untilTaskIs(journey, '已完成')
  // Closed also for the sake of the drag below, which takes the opening of the panel as the sign
  // that the drop was accepted.
  await journey.control('button', '关闭传输面板').click()
  await rowOf(journey, 'plasmid.gb').waitFor()

  // From here on uploads land in 结构, the folder that is open, and so does plates.csv further down.
  await openRow(journey, '结构')
  // One file and one folder are dragged together; the folder must arrive with its content.
  const other = await anotherProgram(journey, [join(folder, '1A8O.pdb'), join(folder, '注释')])
  const target = await screenPointOf(page.locator('.vrd-drive-rows'))
  await dragUntil(journey, other.point, target, () => panelOf(journey).isVisible())
  await untilTaskIs(journey, '已完成')
  await journey.control('button', '关闭传输面板').click()

  // With 100 bytes left, plates.csv doesn't fit. The task isn't lost: once there is 1 MiB of room,
  // it is continued and not begun anew.
  services.office.drive.quota.leaveFree(services.trial.id, 100)
  await uploadFile('plates.csv')
  await page.getByText(/^还差 .* 空间。/).waitFor()
  await lookAt(journey, 'out-of-space')
  services.office.drive.quota.leaveFree(services.trial.id, MiB)
  await journey.control('button', '继续').click()
  await untilTaskIs(journey, '已完成')

  expect(driveOf(services).digests()).toEqual(
    digestsOf({
      'plasmid.gb': plasmid,
      '结构/1A8O.pdb': structure,
      '结构/注释/来源.txt': 'PDB',
      '结构/plates.csv': plates,
    }),
  )
})

test('a folder is paused, and arrives whole when it is continued after a restart', async () => {
  const journey = await aDriveUser()
  const { services } = journey
  // Three cases in one folder: a file of several parts, a file in a folder further down, and an
  // empty file, which has no bytes to send but must still appear.
  const files = { '原始数据/reads.bin': randomBytes(20 * MiB), '原始数据/注释/质粒.gb': plasmid, '原始数据/空.txt': '' }
  await writeFiles(journey.installation.folder, files)

  // The third part is the last of 20 MiB, so the pause comes when the big file is nearly done.
  const lastPart = services.hold(/^POST .*\/parts\/3$/)
  await uploadFolder(journey, '原始数据')
  await lastPart.arrived
  await lookAt(journey, 'transferring')
  await journey.control('button', '暂停').click()
  await untilTaskIs(journey, '已暂停')
  // Released only after the pause is shown, so the part can't complete the file first.
  lastPart.release()

  await journey.restart()
  await openDrive(journey)
  await journey.control('button', '传输任务').click()
  // The pause has to outlast the restart; the task must not go on by itself.
  await untilTaskIs(journey, '已暂停')
  await lookAt(journey, 'paused')
  await journey.control('button', '继续').click()
  await untilTaskIs(journey, '已完成')
  expect(driveOf(services).digests()).toEqual(digestsOf(files))
})

test('names that are taken are solved by merging, by a new version, by keeping both and by skipping', async () => {
  const journey = await aDriveUser(services => {
    const drive = driveOf(services)
    const folderId = drive.addFolder('结果')
    // All three hold the text old, so the digests tell later which ones were replaced.
    for (const name of ['a.gb', 'b.pdb', 'c.csv']) drive.addFile(name, 'old', folderId)
  })
  await writeFiles(journey.installation.folder, { '结果/a.gb': plasmid, '结果/b.pdb': structure, '结果/c.csv': plates })
  const entry = (path: string) => panelOf(journey).getByRole('listitem').filter({ hasText: path })

  await uploadFolder(journey, '结果')
  await journey.control('button', /项待处理$/).click()
  // The folder's own name is settled first. Only after the merge and 继续 do the three files inside
  // come up as conflicts.
  await journey.control('button', '合并文件夹').click()
  await journey.control('button', '继续').click()
  await entry('c.csv').getByRole('button', { name: '跳过' }).waitFor()
  await lookAt(journey, 'conflicts')
  await entry('a.gb').getByRole('button', { name: '创建新版本' }).click()
  await entry('b.pdb').getByRole('button', { name: '保留两份' }).click()
  await entry('c.csv').getByRole('button', { name: '跳过' }).click()
  await journey.control('button', '继续').click()
  await untilTaskIs(journey, '已完成')

  const stored = driveOf(journey.services).digests()
  // The kept copy gets eight characters of its own in brackets, as in 结果/b (1a2b3c4d).pdb, so it
  // is found by pattern. If there is none, the key no copy makes the comparison below fail with a
  // readable difference.
  const copy = Object.keys(stored).find(path => /^结果\/b \(\w{8}\)\.pdb$/.test(path)) ?? 'no copy'
  // The new version replaces a.gb under its name, both b.pdb files exist side by side, and the
  // skipped c.csv is still the old one.
  expect(stored).toEqual(
    digestsOf({ '结果/a.gb': plasmid, '结果/b.pdb': 'old', [copy]: structure, '结果/c.csv': 'old' }),
  )
})

test('a project’s folder is saved to the drive, and its file dragged to another program and into the composer', async () => {
  // What would break the address by which another program gets the file.
  const notes = '体重 #1 100%.txt'
  const { journey, folder } = await aProjectWith({ [notes]: '称重在上午进行' })
  const { page, services } = journey
  // The path is quoted in the selector, so spaces, # and % in it need no escaping.
  const row = (path: string) => page.locator(`[data-file-path="${path}"]`)
  const files = { '序列/质粒.gb': plasmid, '序列/结构/1A8O.pdb': structure }
  await writeFiles(folder, files)

  await row('序列').click({ button: 'right' })
  await journey.control('menuitem', '保存到云盘').click()
  await page.getByText('当前文件夹没有子文件夹。').waitFor()
  await lookAt(journey, 'save-to-drive')
  await journey.control('button', '保存到此文件夹').click()
  await untilTaskIs(journey, '已完成')
  await journey.control('button', '关闭传输面板').click()
  expect(driveOf(services).digests()).toEqual(digestsOf(files))

  const other = await anotherProgram(journey)
  // Measured once and used for both drags, so the row must stay where it is in between.
  const file = await screenPointOf(row(notes))
  await dragUntil(journey, file, other.point, other.droppedPath)
  // The other program must be able to read the file by the path it was given, not just receive a
  // path.
  expect(await readFile(String(await other.droppedPath()), 'utf8')).toBe('称重在上午进行')

  const composer = page.locator('.vrd-agent-composer textarea')
  await dragUntil(journey, file, await screenPointOf(composer), () => composer.inputValue())
  // Dropped into the composer, the file becomes a quoted reference on a line of its own, with its
  // path within the project.
  expect(await composer.inputValue()).toBe(`\n本地文件引用："${notes}"\n`)
  await lookAt(journey, 'dragged-back')
})
