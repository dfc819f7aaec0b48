/*
 * Works through the drive page: previews, moves, the recycle bin, the tree, rights, and handing a
 * file to the agent. Each test fills the drive through the services before the page opens, acts
 * through the page, and then compares the visible rows, the focus or the stored paths. Later steps
 * build on the state that earlier ones leave, such as an open folder, a selected row or a scroll
 * position, so their order matters. Changes arrive in the page with some delay, which is why most
 * checks poll or wait for an element.
 */
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  aDriveUser,
  chooseFromRowMenu,
  driveOf,
  openDrive,
  openRow,
  press,
  rowOf,
} from '../support/journeys/drive-journey.ts'
import { type Journey, lookAt, narrowWindow, startJourney } from '../support/journeys/journey.ts'
import { untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { resizeWindow } from '../support/journeys/web-pages.ts'
import { pressByKeyboard, signIn } from '../support/person.ts'
import { publishedFile } from '../support/samples/published-files.ts'
import { faults } from '../support/services.ts'

/**
 * Four kinds of content for the preview: a table, a picture, a PDF and a sequence file. The order
 * counts, since the last one opened is the one that gets the focus back later.
 */
const files = {
  'plates.csv': publishedFile('Tests/phenotype/SmallPlates.csv'),
  '质粒图谱.png': publishedFile('Doc/images/plasmid_circular_nice.png'),
  'tRNA_chrom.pdf': publishedFile('Doc/images/tRNA_chrom.pdf'),
  'ls_orchid.fasta': publishedFile('Doc/examples/ls_orchid.fasta'),
}

/**
 * Names in the order shown, so comparisons with it also check the sorting.
 */
const rowNames = ({ page }: Journey) => page.locator('tbody .vrd-drive-name').allInnerTexts()
const untilPreviewed = ({ page }: Journey) => page.locator('.vrd-drive-preview [data-previewed-path]').waitFor()
/**
 * The text of the focused element stands for its identity. The content of an input is not part of
 * it.
 */
const focusedName = ({ page }: Journey) => page.evaluate(() => document.activeElement?.textContent)

test('files are previewed, downloaded, moved, recycled and restored', async () => {
  const journey = await aDriveUser(services => {
    const drive = driveOf(services)
    // A second plates.csv in 归档, there to make the later move into that folder collide.
    drive.addFile('plates.csv', 'an older table', drive.addFolder('归档'))
    for (const [name, content] of Object.entries(files)) drive.addFile(name, content)
  })
  const { page, services } = journey

  for (const name of Object.keys(files)) {
    // Opening a file puts its preview in front, so the listing has to be brought back before the
    // next row can be opened.
    await journey.control('navigation', '云盘标签').getByRole('button', { name: '文件目录' }).click()
    await openRow(journey, name)
    await untilPreviewed(journey)
    // Each name has a single dot, so this gives preview-csv, preview-png and so on.
    await lookAt(journey, `preview-${name.split('.')[1]}`)
  }
  const copy = join(journey.installation.folder, 'copy.fasta')
  await journey.saveAs(copy, () => journey.control('button', '下载 ls_orchid.fasta').click())
  // Until the download is written, reading fails; the failure becomes undefined and the poll goes
  // on.
  await expect.poll(() => readFile(copy).catch(() => undefined)).toEqual(files['ls_orchid.fasta'])
  await page.locator('[title=关闭当前标签]:enabled').waitFor()
  // One Escape for each of the four open previews. With the last one closed, the focus returns to
  // the row that was opened last.
  for (const _ of Object.keys(files)) await page.keyboard.press('Escape')
  await expect.poll(() => focusedName(journey)).toBe('ls_orchid.fasta')

  await press(journey.control('button', '新建文件夹'))
  // The spaces around the name must be dropped: the stored paths at the end begin with 图表/.
  await journey.control('textbox', '文件夹名称').fill(' 图表 ')
  await page.keyboard.press('Enter')
  await rowOf(journey, '图表').waitFor()

  await journey.control('checkbox', '选择 plates.csv').click()
  await journey.control('checkbox', '选择 质粒图谱.png').click()
  await lookAt(journey, 'listing')
  await press(journey.control('button', '移动所选（2）'))
  const mover = journey.control('dialog', '移动 2 个项目')
  await mover.getByRole('button', { name: '归档' }).click()
  await journey.control('button', '移动到此处').click()
  // Refused because of the other plates.csv. The dialog stays open, so another folder can be
  // picked without selecting the files again.
  await mover.getByText('目标目录存在同名项目，请选择其他目录。').waitFor()
  // Back to the top by the path in the dialog, as 图表 is not inside 归档.
  await journey.control('navigation', '移动目标路径').getByRole('button', { name: '我的文件' }).click()
  await mover.getByRole('button', { name: '图表' }).waitFor()
  await lookAt(journey, 'move')
  await mover.getByRole('button', { name: '图表' }).click()
  await journey.control('button', '移动到此处').click()
  // Both moved files are gone from the listing, and the folders stand before the files.
  await expect.poll(() => rowNames(journey)).toEqual(['图表', '归档', 'ls_orchid.fasta', 'tRNA_chrom.pdf'])

  await chooseFromRowMenu(journey, 'tRNA_chrom.pdf', '重命名')
  // The typed text replaces only the stem: tRNA_chrom.pdf becomes 染色体.pdf.
  await page.keyboard.insertText('染色体')
  await journey.control('button', '保存').click()
  await chooseFromRowMenu(journey, '染色体.pdf', '移入回收站')
  await journey.control('button', '更多操作 归档').click()
  await press(journey.control('menuitem', '移入回收站'))
  await page.locator('#cloud-directory-tree').getByRole('button', { name: '回收站' }).click()
  await expect.poll(() => rowNames(journey)).toEqual(['归档', '染色体.pdf'])
  await lookAt(journey, 'recycle-bin')

  await journey.control('button', '更多操作 染色体.pdf').click()
  await press(journey.control('menuitem', '恢复'))
  await journey.control('button', '更多操作 归档').click()
  // Not awaited yet, since the press may not settle before the message box is answered. It is
  // awaited together with the answer.
  const asked = press(journey.control('menuitem', '永久删除'))
  const question = await journey.messageBox()
  expect(question.text).toContain('永久删除「归档」？此操作无法撤销。')
  await Promise.all([question.press('确定'), asked])
  await journey.control('heading', '回收站为空').waitFor()
  const paths = Object.keys(driveOf(services).digests()).sort()
  // The old table went with 归档, while the restored PDF is back at the top. sort() goes by
  // character code, so the Latin name comes first.
  expect(paths).toEqual(['ls_orchid.fasta', '图表/plates.csv', '图表/质粒图谱.png', '染色体.pdf'])
})

test('the keyboard walks the tree and the menu, and the view outlasts another page and a reload', async () => {
  let wells = ''
  const journey = await aDriveUser(services => {
    const drive = driveOf(services)
    drive.addFile('旧表.csv', 'a,b')
    // The inner call runs first and gives the parent, so 孔板 lies in 筛选. Its id is kept for adding
    // a file later on.
    wells = drive.addFolder('孔板', drive.addFolder('筛选'))
    // From 100 to 169, which makes 70 files, more than the listing loads at once.
    for (let well = 100; well < 170; well++) drive.addFile(`well-${well}.txt`, `OD ${well}`, wells)
  })
  const { page } = journey
  // Presses a key and returns the text of what then has the focus. It doesn't poll, so the focus
  // must have moved by the time the press is done.
  const focusAfter = async (key: string) => page.keyboard.press(key).then(() => focusedName(journey))
  const scrollTop = () => page.locator('.vrd-drive-rows').evaluate(rows => rows.scrollTop)

  await pressByKeyboard(journey.control('button', '更多操作 旧表.csv'))
  await pressByKeyboard(journey.control('menuitem', '重命名'))
  await page.keyboard.press('Escape')
  // Leaving the renaming gives the focus back to the menu button, which is why Enter can open the
  // menu again.
  await journey.control('button', '更多操作 旧表.csv').and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Enter')
  await pressByKeyboard(journey.control('menuitem', '移入回收站'))
  // The row that had the focus is gone, so the focus must pass to the one that is left and not
  // fall back to the page.
  await page.locator('tr', { hasText: '筛选' }).locator(':focus').waitFor()

  // The first ArrowRight unfolds 筛选 and the second steps into it. ArrowLeft goes back to the
  // parent, and End goes to the last item in view.
  await journey.control('treeitem', '筛选').press('ArrowRight')
  await journey.control('treeitem', '孔板').waitFor()
  expect(await focusAfter('ArrowRight')).toBe('孔板')
  expect(await focusAfter('ArrowLeft')).toBe('筛选')
  expect(await focusAfter('End')).toBe('孔板')
  expect(await focusAfter('Shift+F10')).toBe('进入文件夹')
  // ArrowUp from the item that is focused first goes round to 权限管理.
  expect(await focusAfter('ArrowUp')).toBe('权限管理')
  await lookAt(journey, 'context-menu')
  expect(await focusAfter('Escape')).toBe('孔板')
  await page.keyboard.press('Enter')

  await journey.control('button', '加载更多').click()
  await page.getByText('70 个项目', { exact: true }).waitFor()
  // Drawn or not, the head and each row take the same room.
  expect(await page.locator('.vrd-drive-rows table').evaluate(table => table.clientHeight)).toBe(71 * 36)
  // The row of well-160.txt lies far down, so the listing is scrolled to its end before the row is
  // opened.
  await page.locator('.vrd-drive-rows').evaluate(rows => rows.scrollTo({ top: rows.scrollHeight }))
  await openRow(journey, 'well-160.txt')
  await untilPreviewed(journey)
  await journey.control('button', '文件目录').click()
  await expect.poll(scrollTop).toBeGreaterThan(1000)
  // The position that has to come back below: after the preview, after another page and after a
  // reload.
  const top = await scrollTop()

  // A listing that changes, as during an upload, leaves the reader where they are.
  await page.locator('.vrd-drive-rows').hover()
  // The wheel acts on what is under the pointer, hence the hover before it.
  await page.mouse.wheel(0, -top)
  await expect.poll(scrollTop).toBe(0)
  // 099 sorts before 100, so the new row comes in at the very top, where it could push the others
  // down.
  driveOf(journey.services).addFile('well-099.txt', 'OD 99', wells)
  await rowOf(journey, 'well-099.txt').waitFor()
  expect(await scrollTop()).toBe(0)
  await page.mouse.wheel(0, top)
  await expect.poll(scrollTop).toBe(top)

  await journey.control('button', '新建任务').click()
  await openDrive(journey)
  await expect.poll(scrollTop).toBe(top)

  await page.reload()
  await openDrive(journey)
  await expect.poll(scrollTop).toBe(top)
  // The preview's tab must outlast the reload as well as the scroll position.
  await journey.control('button', '关闭 well-160.txt').waitFor()

  await journey.control('searchbox', '搜索当前目录').fill('well-2')
  await journey.control('button', '清除筛选').click()
  // The folder now has 71 files, but clearing the filter starts the listing again with its first
  // 50, and the count says that these are only the loaded ones.
  await page.getByText('50 个项目（已加载）').waitFor()

  await resizeWindow(journey, { width: 1340, height: 820 })
  await journey.control('separator', '调整文件目录宽度').press('Home')
  // With the wide window and the separator moved to its end, the row has room for a rename button
  // of its own.
  await journey.control('button', '重命名 well-100.txt').waitFor()
  await lookAt(journey, 'wide-listing')
  await resizeWindow(journey, narrowWindow)
  // In the narrow window the tree is folded away and must be unfolded before a file can be picked
  // from it.
  await journey.control('button', '文件目录 展开').click()
  await lookAt(journey, 'unfolded-tree')
  await journey.control('treeitem', 'well-101.txt').click()
  await untilPreviewed(journey)
})

test('an empty folder, a slow reading and a failed one each say so', async () => {
  // Eleven characters ten times over, a name of 110 that no column can show whole.
  const name = '一个空文件夹，名字很长'.repeat(10)
  const journey = await aDriveUser(services => driveOf(services).addFolder(name))
  const { page, services } = journey
  const readAgain = () => press(journey.control('button', '刷新文件列表'))

  await openRow(journey, name)
  await journey.control('heading', '此目录还没有文件').waitFor()
  await lookAt(journey, 'empty')

  const usage = services.hold(/^GET .*drive\/usage/)
  const root = journey.control('navigation', '云盘目录').getByText('全部文件')
  // A difference of 0 means that the label of the root fits its box, even beside the long name.
  expect(await root.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
  await root.click()
  // The usage request is part of the reading: while it is held, the page shows that it is loading
  // and not an empty folder.
  await page.getByText('正在加载文件…').waitFor()
  await lookAt(journey, 'loading')
  usage.release()
  await rowOf(journey, name).waitFor()

  const recover = services.faults.always(/^GET .*drive\/usage/, faults.answerWith(503))
  await readAgain()
  await page.getByRole('alert').waitFor()
  // A failed reading leaves the rows that were there, with the alert beside them.
  await rowOf(journey, name).waitFor()
  await lookAt(journey, 'failed')
  // The fault holds for every matching request until it is taken back, so this must come before
  // the retry.
  recover()
  await press(journey.control('button', '重试'))
  await page.getByRole('alert').waitFor({ state: 'detached' })
})

test('a right is given to a colleague, and their own folder shows and goes as they decide', async () => {
  const journey = await aDriveUser(services => driveOf(services).addFolder('我的结果'))
  const { page, services } = journey
  const colleague = services.addAccount({ nickname: '周师姐' })
  const { grants } = services.office.drive

  await chooseFromRowMenu(journey, '我的结果', '权限管理')
  await journey.control('textbox', '搜索用户').fill('周师')
  await journey.control('option', `周师姐（用户 ${colleague.id}）`).click()
  await journey.control('combobox', '权限').selectOption('编辑')
  await journey.control('button', '添加／更新').click()
  await page.getByText('当前授权').waitFor()
  await lookAt(journey, 'permissions')
  await journey.control('button', '撤销').click()
  await page.getByText('已撤销').waitFor()
  // Nothing is left of this right: it was given and revoked, and both changes are counted below.
  await journey.control('button', '关闭').click()

  await press(journey.control('button', '新建文件夹'))
  await journey.control('textbox', '文件夹名称').fill('一起看')
  await journey.control('checkbox', '同时共享给指定用户').click()
  await journey.control('textbox', '搜索共享用户').fill('周师')
  await journey.control('option', /周师姐/).click()
  await lookAt(journey, 'new-shared-folder')
  await journey.control('button', '保存').click()
  await rowOf(journey, '一起看').waitFor()
  const given = services.effects('drive-right.changed').map(({ detail }) => detail)
  // Three changes in order: write for 编辑, null for the revocation, and read, which the new shared
  // folder gives without a choice being made.
  expect(given).toMatchObject(['write', null, 'read'].map(permission => ({ userId: colleague.id, permission })))

  await journey.control('tab', '共享文件').click()
  await journey.control('heading', '此目录还没有文件').waitFor()
  // Added while the shared listing is already open, so the row must appear without a refresh by
  // hand.
  const fileId = driveOf(services, colleague).addFile('plates.csv', files['plates.csv'])
  grants.change(colleague.id, fileId, { userId: services.trial.id, permission: 'read' })
  await rowOf(journey, 'plates.csv').waitFor()
  // Nothing can be uploaded into the list of what others share.
  expect(await journey.control('button', '上传').isDisabled()).toBe(true)
  await lookAt(journey, 'shared')
  await openRow(journey, 'plates.csv')
  await untilPreviewed(journey)

  grants.change(colleague.id, fileId, { userId: services.trial.id, permission: null })
  await page.getByRole('alert').getByText('当前文件已不可访问。').waitFor()
  // The alert alone isn't enough: once the right is withdrawn, the content already shown must go
  // too.
  expect(await page.locator('.vrd-drive-preview-content').count()).toBe(0)
  await lookAt(journey, 'right-withdrawn')
})

test('a drive file is handed to the agent, whose command reads it', async () => {
  const journey = await startJourney({ samples: ['drive'] })
  const { page } = journey
  await signIn(page, journey.services.trial)
  await openDrive(journey)
  await openRow(journey, '实验数据')
  await chooseFromRowMenu(journey, '生长曲线.csv', '引用到智能体')
  const task = journey.control('textbox', '描述你的科研任务')
  // The reference is the full path from 我的文件, quoted, and ends with a line break so that what is
  // typed next starts on a new line.
  await expect.poll(() => task.inputValue()).toBe('云盘路径："我的文件/实验数据/生长曲线.csv"\n')

  // Goes to whatever has the focus, so the hand-over must have left it in the task box.
  await page.keyboard.insertText('分析云盘里的表格')
  const project = join(journey.installation.folder, '生长曲线')
  await mkdir(project)
  await journey.chooseFolder(project, () => journey.control('button', '发送任务').click())
  await untilTurnsEnded(journey, 1)
  // The number of rows can only come from the content of the file, which shows that the command
  // did read it.
  await page.getByText('生长曲线.csv 共有 11 行数据。').waitFor()
  await lookAt(journey, 'agent')

  await openDrive(journey)
  await journey.control('treeitem', '序列').click({ button: 'right' })
  await press(journey.control('menuitem', '引用到智能体'))
  // Asks for the focused text box, whichever it is. A folder is referred to like a file, and the
  // reference already sent is no longer there.
  await expect.poll(() => page.locator('textarea:focus').inputValue()).toBe('云盘路径："我的文件/序列"\n')
})
