/*
 * Drives the file tree, editor and previews of a running journey, and checks edits, moves and
 * removals against the real folder. Each test gets a journey and a folder from aScientist and lets
 * a first task end before it touches files. row finds a file in the tree and previewOf its open
 * preview, both by the path relative to the folder. Interface steps wait on locators, while file
 * contents are read through node:fs, so a label that says saved is not enough.
 */
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { suggestedTask } from '../../services/model/scripts/default-script.ts'
import type { Journey } from '../support/journeys/journey.ts'
import { aScientist, openSession, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { pressByKeyboard, tabTo, typeChinese } from '../support/person.ts'
import { makePdf } from '../support/samples/make-pdf.ts'
import { accessibilityProblems } from '../support/window/accessibility.ts'

const row = ({ page }: Journey, path: string) => page.locator(`[data-file-path="${path}"]`)
const previewOf = ({ page }: Journey, path: string) => page.locator(`[data-previewed-path="${path}"]`)

test('delivered files open from the conversation, and a file that appears later opens from the tree', async () => {
  const { journey, folder } = await aScientist()
  await startTask(journey, folder, suggestedTask)
  await untilTurnsEnded(journey, 1)
  const delivered = journey.control('region', '交付文件')

  await delivered.getByRole('button', { name: 'report.md' }).click()
  const report = previewOf(journey, '演示结果/report.md')
  await report.getByRole('cell', { name: '25.75' }).waitFor()
  await report.getByRole('img').waitFor()
  await journey.picture('report')
  await delivered.getByRole('button', { name: 'figure.svg' }).click()
  await previewOf(journey, '演示结果/figure.svg').waitFor()
  await journey.picture('figure')

  // The PDF is written from outside once the turn is over and no refresh is clicked, so its row
  // appears only if the tree notices the change.
  await writeFile(join(folder, 'paper.pdf'), makePdf(['小鼠体重', '方法']))
  await row(journey, 'paper.pdf').click()
  await previewOf(journey, 'paper.pdf').getByText('小鼠体重').waitFor()
  expect(await accessibilityProblems(journey.page)).toEqual([])
  await journey.picture('pdf')
})

test('unsaved edits outlast a kill and the loss of their file, which is renamed and trashed; quitting asks to save', async () => {
  const { journey, folder } = await aScientist()
  const editor = () => journey.control('textbox', '文件编辑器')
  // A failed read becomes the text missing, so an absent file compares as unequal instead of
  // throwing.
  const onDisk = () => readFile(join(folder, 'notes.md'), 'utf8').catch(() => 'missing')
  await startTask(journey, folder, '你好')
  await untilTurnsEnded(journey, 1)
  await journey.control('button', '文件').click()
  await journey.control('button', '新建文件').click()
  await journey.control('textbox', '新建文件名称').fill('notes.md')
  await journey.page.keyboard.press('Enter')
  await row(journey, 'notes.md').and(journey.page.locator(':focus')).waitFor()
  await journey.control('button', '编辑').click()
  await editor().fill('已保存')
  await editor().press('Control+s')
  await expect.poll(onDisk).toBe('已保存')

  await editor().fill('尚未保存')
  // Starting a new task would leave the editor, so the dialog comes up. Cancelling keeps 尚未保存,
  // which from here on exists only as an unsaved edit.
  await journey.control('button', '新建任务').click()
  await journey.control('alertdialog', '保存更改后离开？').waitFor()
  await journey.picture('leave')
  await journey.control('button', '取消').click()
  // The promise is a second of rest, so the test doesn't look whether they are stored.
  await journey.page.waitForTimeout(1000)
  await journey.kill()
  // With the file gone too, 尚未保存 can come back only from what the application stored before the
  // kill; the disk last held 已保存.
  await rm(join(folder, 'notes.md'))

  await journey.start()
  await openSession(journey, '你好')
  await untilTurnsEnded(journey, 1)
  await journey.control('button', '文件').click()
  await journey.control('button', '明确覆盖').waitFor()
  expect(await editor().inputValue()).toBe('尚未保存')
  await journey.picture('recovered')
  await journey.control('button', '明确覆盖').click()
  await journey.control('button', '确定').click()
  await expect.poll(onDisk).toBe('尚未保存')

  await row(journey, 'notes.md').press('ContextMenu')
  await journey.control('menuitem', '重命名').press('Enter')
  // pressSequentially types into the present selection and clears nothing. Ending at plan.md
  // therefore needs the stem of notes.md alone to be selected; with the caret at the end it would
  // give notes.mdplan.
  await journey.control('textbox', '重命名').pressSequentially('plan')
  await journey.page.keyboard.press('Enter')
  await row(journey, 'plan.md').and(journey.page.locator(':focus')).press('ContextMenu')
  await journey.control('menuitem', '移到系统废纸篓').click()
  await (await journey.messageBox()).press('移到废纸篓')
  await row(journey, 'plan.md').waitFor({ state: 'detached' })
  await row(journey, 'weights.csv').and(journey.page.locator(':focus')).waitFor()
  expect(await readdir(folder)).toEqual(['weights.csv'])

  await row(journey, 'weights.csv').click()
  await previewOf(journey, 'weights.csv').waitFor()
  await journey.control('button', '编辑').click()
  await editor().fill('sample\n')
  await journey.quit(async () => {
    await journey.askToQuit()
    await journey.control('button', '全部保存').click()
  })
  // Read once without polling, so the save must be complete by the time quit returns.
  expect(await readFile(join(folder, 'weights.csv'), 'utf8')).toBe('sample\n')
})

test('with the keyboard alone a file is edited against another program’s change, copied, moved and trashed', async () => {
  const { journey, folder } = await aScientist()
  const { page } = journey
  const use = (name: string) => pressByKeyboard(journey.control('button', name))
  // Waits until the menu is detached, since the next key presses must not land in a menu that is
  // still closing.
  async function command(path: string, name: string) {
    await pressByKeyboard(row(journey, path), 'Shift+F10')
    await pressByKeyboard(journey.control('menuitem', name))
    await page.getByRole('menu').waitFor({ state: 'detached' })
  }
  await startTask(journey, folder, '你好')
  await untilTurnsEnded(journey, 1)
  await use('文件')
  await use('新建文件夹')
  await typeChinese(page, 'cundang', '存档')
  await page.keyboard.press('Enter')

  await pressByKeyboard(row(journey, 'weights.csv'))
  await journey.control('button', '编辑').waitFor()
  await row(journey, 'weights.csv').and(page.locator(':focus')).waitFor()
  await use('编辑')
  await tabTo(journey.control('textbox', '文件编辑器'))
  await page.keyboard.press('Control+a')
  await page.keyboard.type('mine')
  // This write comes while mine is typed but unsaved, which makes the conflict. Disk and editor
  // now differ until the explicit overwrite settles it as mine.
  await writeFile(join(folder, 'weights.csv'), 'theirs')
  await page.getByText('磁盘文件已变化或不存在，编辑内容已保留。').waitFor()
  await use('比较磁盘内容')
  expect(await page.getByRole('alertdialog').innerText()).toMatch(/theirs/)
  await journey.picture('compare')
  await page.keyboard.press('Escape')
  await use('明确覆盖')
  await use('确定')
  await expect.poll(() => readFile(join(folder, 'weights.csv'), 'utf8')).toBe('mine')

  await command('weights.csv', '复制')
  await command('存档', '粘贴')
  // The pasted copy is trashed first, so that 存档 has no weights.csv when the cut file is pasted
  // there.
  await command('存档/weights.csv', '移到系统废纸篓')
  await (await journey.messageBox()).press('移到废纸篓')
  await row(journey, '存档/weights.csv').waitFor({ state: 'detached' })
  await command('weights.csv', '剪切')
  await command('存档', '粘贴')
  // The recursive listing holds one weights.csv, under 存档: the cut file was moved, and nothing
  // stayed behind in the root.
  await expect.poll(() => readdir(folder, { recursive: true })).toEqual(['存档', '存档/weights.csv'])
})
