/*
 * Drives the project's file workbench in a browser page, against a fake desktop and a folder that
 * the tests write to directly. Apart from the first, the tests begin with aFilesTab, which fills
 * the folder and opens the files tab. They find rows by path, previews by path and tabs by name,
 * and check what reached the folder or the fake desktop as well as what is drawn. Polls and waits
 * stand wherever the page answers later than the input.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { aConversation, anItem } from '../../../common/conversation/conversation.fixture.ts'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { button, workspacePages } from './workspace-page.fixture.ts'

const aWorkspace = workspacePages()

const row = (page: Page, path: string) => page.locator(`[data-file-path="${path}"]`)
const previewOf = (page: Page, path: string) => page.locator(`[data-previewed-path="${path}"]`)
const entry = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true })
const tabNames = (page: Page) => page.locator('.vrd-file-tab-name').allTextContents()

/**
 * The files are written when the page is open already, so the tree has to be refreshed before a
 * test can count on their rows.
 */
async function aFilesTab(files: Record<string, string>) {
  const workspace = await aWorkspace()
  for (const [path, text] of Object.entries(files)) workspace.folder.write(path, text)
  await button(workspace.page, '文件').click()
  await button(workspace.page, '刷新').click()
  return workspace
}

test('a link in an answer opens the file and shows it in the tree, and its own links lead on', async () => {
  const answer = anItem({ type: 'agentMessage', text: '已写好[核对报告](results/report.md)。' })
  const { folder, page } = await aWorkspace({ state: aConversation({ items: [answer] }) })
  // The link is relative to the report's own folder: clones.csv has to lead to results/clones.csv,
  // not to a file at the project's root.
  folder.write('results/report.md', '# 克隆核对\n\n明细见[结果表](clones.csv)。')
  // The last field is quoted because it holds a comma. It must arrive as one cell, which the test
  // looks for by its whole text.
  folder.write('results/clones.csv', 'clone,bp,结论\nC1,842,与设计一致\nC3,815,"缺失 G, 弃用"\n', { kind: 'csv' })

  await page.getByText('核对报告').click()
  await previewOf(page, 'results/report.md').getByRole('heading', { name: '克隆核对' }).waitFor()
  expect(await row(page, 'results/report.md').getAttribute('aria-current')).toBe('true')
  await page.getByText('结果表').click()
  await previewOf(page, 'results/clones.csv').getByRole('cell', { name: '缺失 G, 弃用' }).waitFor()
  expect(await tabNames(page)).toEqual(['report.md', 'clones.csv'])
  expect(await accessibilityProblems(page)).toEqual([])
})

test('a long directory comes page by page, and a page that failed only after another movement', async () => {
  const { fake, folder, page } = await aFilesTab(
    Object.fromEntries(Array.from({ length: 450 }, (_, n) => [`f${n}`, ''])),
  )
  const rows = () => page.locator('[data-file-path]').count()
  // Bringing f199 into view is enough to take the list to 400 rows. The last step then adds only
  // the remaining 50.
  await row(page, 'f199').scrollIntoViewIfNeeded()
  await expect.poll(rows).toBe(400)

  fake.refuse('vrd:file-action', 'READ_BUSY', '文件读取仍在进行，请稍后重试。')
  // The hover scrolls f399 into view, which asks for more rows and is refused. It also leaves the
  // pointer over the tree, where the wheel has to turn later on.
  await row(page, 'f399').hover()
  await page.getByText('加载未完成，继续向下滚动重试').waitFor()
  folder.serve()
  // The folder answers again, yet the count stays at 400: the list doesn't try again by itself,
  // but waits for the next wheel movement.
  expect(await rows()).toBe(400)
  await page.mouse.wheel(0, 10)
  await expect.poll(rows).toBe(450)
})

test('a file comes back at the place where it was left', async () => {
  const { page } = await aFilesTab({ 'long.txt': '行\n'.repeat(500), 'short.txt': '短' })
  const scroller = page.locator('.vrd-rendered-file')
  await row(page, 'long.txt').dblclick()
  // The wheel acts on what is under the pointer, so the pointer has to be over the preview first.
  await previewOf(page, 'long.txt').hover()
  await page.mouse.wheel(0, 900)
  // Waits until the place is stored. Leaving for the other file any sooner could lose the 900 that
  // is expected at the end.
  await expect.poll(() => page.evaluate('Object.values(sessionStorage).join()')).toContain('"top":900')
  await row(page, 'short.txt').click()
  await previewOf(page, 'short.txt').waitFor()
  await row(page, 'long.txt').click()
  await expect.poll(() => scroller.evaluate(element => element.scrollTop)).toBe(900)
})

test('a double click keeps the first file open, although the tree moves away under the pointer', async () => {
  const { page } = await aFilesTab({ 'a.txt': 'A', 'b.txt': 'B', 'c.txt': 'C' })
  const { x = 0, y = 0, width = 0 } = (await row(page, 'a.txt').boundingBox()) ?? {}
  // Clicks near the right end of the row. Once the preview opens, the tree lies more than 100
  // pixels further left, and the pointer is no longer where it was on the row.
  await page.mouse.click(x + width - 20, y + 10)
  await previewOf(page, 'a.txt').waitFor()
  expect((await row(page, 'a.txt').boundingBox())?.x).toBeLessThan(x - 100)
  // The pointer isn't moved in between, and a click count of 2 makes the browser report the second
  // half of a double click. A dblclick on the row would look up its new place and miss the case.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })

  await row(page, 'b.txt').click()
  await row(page, 'c.txt').click()
  // A single click opens a file only for the time being: c.txt takes the tab of b.txt, while a.txt
  // keeps its own after the double click.
  await expect.poll(() => tabNames(page)).toEqual(['a.txt', 'c.txt'])
})

test('a file is made, edited, saved, renamed, moved and trashed', async () => {
  // The empty map.txt is there only so that the tree has a design folder to paste into.
  const { folder, page } = await aFilesTab({ 'design/map.txt': '' })
  await button(page, '新建文件').click()
  // Typing goes to whatever has the focus, so this also proves that the new name's field takes it
  // without a click. The same holds for the editor and the renaming below.
  await page.keyboard.type('notes.md')
  await page.keyboard.press('Enter')
  await button(page, '编辑').click()
  await page.keyboard.type('C1 可用')
  await page.keyboard.press('Control+s')
  await expect.poll(() => folder.textOf('notes.md')).toBe('C1 可用')

  await row(page, 'notes.md').press('ContextMenu')
  await entry(page, '重命名').waitFor()
  await entry(page, '重命名').press('Enter')
  await page.getByRole('textbox', { name: '重命名' }).waitFor()
  // Only the stem is typed, and check.md is expected: the ending isn't part of what the typing
  // replaces.
  await page.keyboard.type('check')
  await page.keyboard.press('Enter')
  await expect.poll(() => tabNames(page)).toEqual(['check.md'])

  await row(page, 'check.md').click({ button: 'right' })
  await entry(page, '剪切').click()
  await row(page, 'design').click({ button: 'right' })
  await entry(page, '粘贴').click()
  await row(page, 'design').click()
  // The click waits for the moved row to appear, so the folder can be read right after it without
  // a poll. The menu it opens serves for the trash.
  await row(page, 'design/check.md').click({ button: 'right' })
  expect(folder.textOf('design/check.md')).toBe('C1 可用')
  await entry(page, '移到系统废纸篓').click()
  await row(page, 'design/check.md').waitFor({ state: 'detached' })
})

test('a refused name is told although no document is open, and Escape ends the editor', async () => {
  const { page } = await aFilesTab({ 'a.txt': '', 'b.txt': '' })
  // A right click opens no preview, so the alert has to find its place without a document.
  await row(page, 'a.txt').click({ button: 'right' })
  await entry(page, '重命名').click()
  await page.getByRole('textbox', { name: '重命名' }).fill('b.txt')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('目标已经存在，未覆盖。').waitFor()
  await page.keyboard.press('Escape')
  await row(page, 'a.txt').waitFor()
})

test('another program changes a file under unsaved edits: compare, then overwrite', async () => {
  const { folder, page } = await aFilesTab({ 'notes.txt': '原稿' })
  await row(page, 'notes.txt').click()
  await button(page, '编辑').click()
  await page.getByRole('textbox', { name: '文件编辑器' }).fill('我的修改')
  // Changes the disk while the editor holds other text. From here on the two differ, and saving
  // takes an explicit overwrite and its confirmation.
  folder.write('notes.txt', '别人的修改')
  await button(page, '比较磁盘内容').click()
  await page.getByRole('alertdialog').getByText('别人的修改').waitFor()
  await button(page, '取消').click()
  await button(page, '明确覆盖').click()
  await button(page, '确定').click()
  await expect.poll(() => folder.textOf('notes.txt')).toBe('我的修改')
})

test('the menu of a tab pins it and refers the agent to it, and a click elsewhere closes the menu', async () => {
  const { fake, page } = await aFilesTab({ 'a.txt': '甲', 'b.txt': '乙' })
  const openMenu = () => page.locator('.vrd-file-tabs').getByTitle('a.txt', { exact: true }).click({ button: 'right' })
  await row(page, 'a.txt').click()
  await openMenu()
  await entry(page, '固定到标签栏').click()
  await openMenu()
  // The entry for unpinning shows that the pin has taken hold, and leaves the menu open for the
  // click elsewhere.
  await entry(page, '取消固定').waitFor()
  await row(page, 'b.txt').click()
  await page.getByRole('menu').waitFor({ state: 'detached' })
  // Without the pin, the single click on b.txt would have taken over the tab of a.txt.
  await expect.poll(() => tabNames(page)).toEqual(['a.txt', 'b.txt'])
  await openMenu()
  await entry(page, '引用到智能体').click()
  await expect.poll(() => fake.askedKind('vrd:workbench', 'agentReference')).toMatchObject([{ path: 'a.txt' }])
})

test('a large file is read only after the user has agreed to that very file', async () => {
  const { fake, folder, page } = await aFilesTab({ 'reads.txt': '' })
  // 25 * 2 ** 20 is 26,214,400 bytes, which the question shows as 25.0 MiB.
  const placeholder = { size: 25 * 2 ** 20, editable: false, requiresLargeFileConfirmation: true }
  const { diskStamp } = folder.write('reads.txt', '', placeholder)
  await row(page, 'reads.txt').click()
  await page.getByRole('region', { name: '打开大文件确认' }).getByText('reads.txt · 25.0 MiB').waitFor()
  // The content can be read now, under the same stamp as before. The consent is tied to that
  // stamp, so a new one would stand for another file than the user agreed to.
  folder.write('reads.txt', 'ACGT', { size: placeholder.size, editable: false, diskStamp })
  await button(page, '确定打开').click()
  await page.locator('.vrd-large-text').getByText('ACGT').waitFor()
  expect(fake.askedKind('vrd:file-action', 'read').at(-1)?.confirmedLargeFileStamp).toBe(diskStamp)
})

test('a file from Windows keeps its line ends when it is edited', async () => {
  const { fake, page } = await aFilesTab({ 'plate.txt': 'A1\r\nA2\r\n' })
  await row(page, 'plate.txt').click()
  await button(page, '编辑').click()
  await page.getByRole('textbox', { name: '文件编辑器' }).press('Control+Home')
  // A text field holds plain line feeds, so the typed line and the old ones both need their
  // carriage return back on saving: A0 before A1 and A2 gives three lines that end in \r\n.
  await page.keyboard.type('A0\n')
  await page.keyboard.press('Control+s')
  const read = () => fake.desktop.fileAction({ kind: 'read', projectId: 'p1', path: 'plate.txt' })
  await expect.poll(read).toMatchObject({ value: { text: 'A0\r\nA1\r\nA2\r\n' } })
})
