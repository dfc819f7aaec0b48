/*
 * Follows sessions and projects through the sidebar: creating, renaming, searching, copying,
 * archiving, restoring and deleting them. Each test builds its own state with the helpers, which
 * sign a person in, create a project on a real folder and let a scripted model finish a task.
 * Sessions are then found by their visible names, so every rename or archive changes what the next
 * lookup has to ask for. The tests end by checking that no alert was left on the page.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Journey, startJourney } from '../support/journeys/journey.ts'
import { sendMessage } from '../support/journeys/task-journey.ts'
import { signIn } from '../support/person.ts'
import { steps } from '../support/services.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { accessibilityProblems } from '../support/window/accessibility.ts'

async function aPerson(): Promise<Journey> {
  const journey = await startJourney()
  await signIn(journey.page, journey.services.trial)
  return journey
}

const sidebar = ({ page }: Journey) => page.getByRole('complementary', { name: '项目与会话' })
/**
 * A session's button begins with its title and " · ", followed by details such as its state.
 * Anchoring the pattern there keeps 管理会话 差异表达, the menu button of the same session, from matching
 * 差异表达. The name goes into the pattern unescaped, so characters special to regular expressions
 * would change its meaning.
 */
const entry = (journey: Journey, name: string) =>
  sidebar(journey).getByRole('button', { name: new RegExp(`^${name} · `) })

/**
 * The project's name is never typed. The folder is given that name, the dialog shows it as a
 * placeholder, and the project is created from it. Returning only after the dialog is gone keeps
 * it from covering the next click. The file data/notes.txt is there for the test that links files
 * to a project.
 */
async function createProject(journey: Journey, name: string): Promise<void> {
  const folder = join(await temporaryFolder(), name)
  await mkdir(join(folder, 'data'), { recursive: true })
  await writeFile(join(folder, 'data', 'notes.txt'), '对照组六只')
  await sidebar(journey).getByRole('button', { name: '新建项目' }).click()
  await journey.chooseFolder(folder, () => journey.control('button', '选择本地文件夹…').click())
  await journey.page.getByPlaceholder(name).waitFor()
  await journey.picture('new-project')
  await journey.control('button', '创建项目').click()
  await journey.page.getByRole('dialog').waitFor({ state: 'detached' })
}

/**
 * The reply is queued before the message is sent, so that it is ready when the request comes. It
 * is the same text on each call, so the wait proves something only in a conversation that does not
 * show it yet.
 */
async function finishTask(journey: Journey, text: string): Promise<void> {
  journey.services.model.next([steps.say('已比较两组样本。')])
  await sendMessage(journey, text)
  await journey.page.getByText('已比较两组样本。').waitFor()
}

async function choose(journey: Journey, menu: string, item: string): Promise<void> {
  await journey.control('button', menu).click()
  await journey.control('menuitem', item).click()
}

test('a session is pinned to the rail, renamed, found, archived and restored', async () => {
  const journey = await aPerson()
  await createProject(journey, '小鼠肝脏')
  // Combining the locator with :focus makes this wait for the cursor as well: a new project must
  // leave the user ready to type.
  await journey.control('textbox', '会话输入').and(journey.page.locator(':focus')).waitFor()
  await journey.control('button', '展开「小鼠肝脏」的会话').click()
  // The session is pinned while it still has its default name. Its first message then gives it a
  // title and the rename another one, so the pin has to follow the session and not its name.
  await entry(journey, '新会话').click({ button: 'right' })
  await journey.control('menuitem', '固定到折叠栏').click()
  await finishTask(journey, '比较高脂饮食与对照组')
  await journey.control('button', '比较高脂饮食与对照组 · 已完成').waitFor()
  await choose(journey, '管理会话 比较高脂饮食与对照组', '重命名')
  // The name is typed with a space at each end, while the steps below look it up without them.
  await journey.control('textbox', '会话名称').fill(' 差异表达 ')
  await journey.picture('rename')
  await journey.page.keyboard.press('Enter')
  await entry(journey, '差异表达').waitFor()
  // Focus has to come back to the button that opened the menu, which by now carries the new name.
  await journey.control('button', '管理会话 差异表达').and(journey.page.locator(':focus')).waitFor()

  await createProject(journey, '质粒构建')
  await entry(journey, '新会话').waitFor()
  expect(await accessibilityProblems(journey.page)).toEqual([])
  await journey.picture('tree')
  await journey.control('button', '搜索项目与会话').click()
  // Inserted text goes to whatever has the focus, so this depends on the search button having put
  // the cursor into its field.
  await journey.page.keyboard.insertText('差异')
  await journey.control('region', '项目 质粒构建').waitFor({ state: 'hidden' })
  await entry(journey, '差异表达').click({ button: 'right' })
  await journey.picture('search')
  // The offer to unpin shows that the pin made before both name changes still holds.
  await journey.control('menuitem', '取消固定到折叠栏').waitFor()

  await journey.restart()
  await entry(journey, '差异表达').waitFor()
  await journey.picture('home')
  await journey.control('button', '收起导航').click()
  await journey.control('button', '打开会话：差异表达 · 本地 · 已完成').click()
  await journey.page.getByText('已比较两组样本。').waitFor()
  await journey.control('button', '搜索当前会话').click()
  await journey.control('textbox', '搜索当前会话内容').fill('两组')
  // The only match is the reply 已比较两组样本。, because the question ends in 对照组 and does not contain
  // 两组. Without the exact option, a count such as 11 条匹配消息 would pass too.
  await journey.page.getByText('1 条匹配消息', { exact: true }).waitFor()
  await journey.control('button', '下一条搜索结果').click()
  await journey.page.getByText('1/1').waitFor()
  expect(await accessibilityProblems(journey.page)).toEqual([])
  await journey.picture('collapsed')
  await journey.page.keyboard.press('Escape')

  await journey.control('button', '展开导航').click()
  await choose(journey, '管理会话 差异表达', '归档会话')
  await entry(journey, '差异表达').waitFor({ state: 'detached' })
  await journey.control('button', '收起导航').click()
  // Archiving does not remove the pin. The button now goes by the first message and ends in 已固定
  // where it ended in 已完成 before.
  await journey.control('button', '打开会话：比较高脂饮食与对照组 · 本地 · 已固定').click()
  await journey.page.getByPlaceholder('当前在回收站，无法输入内容。').waitFor()
  await journey.control('button', '展开导航').click()
  await journey.control('button', '回收站').click()
  await entry(journey, '差异表达').waitFor()
  await journey.control('button', '管理项目 小鼠肝脏').click()
  await journey.page.getByText('1 个归档会话').waitFor()
  expect(await accessibilityProblems(journey.page)).toEqual([])
  await journey.picture('recycle-bin')
  // The menu was opened only to read the count of archived sessions, and has to close before the
  // next one is used.
  await journey.page.keyboard.press('Escape')
  await choose(journey, '管理会话 差异表达', '恢复会话')
  await entry(journey, '差异表达').waitFor({ state: 'detached' })
  // A restored session leaves the recycle bin, so it can be found again only in the list of
  // projects.
  await journey.control('button', '返回项目').click()
  await entry(journey, '差异表达').waitFor()
  expect(await journey.page.getByRole('alert').count()).toBe(0)
})

test('a copy leads back to its source, which is archived by then, and is deleted from the recycle bin', async () => {
  const journey = await aPerson()
  const { page } = journey
  // The copy is found by being the open session, since the test makes no assumption about the
  // title it starts with.
  const menuOfOpenSession = () =>
    page.locator('.vrd-sidebar-row:has([aria-current])').getByRole('button', { name: /^管理会话/ })
  await createProject(journey, '小鼠肝脏')
  await finishTask(journey, '差异表达')
  await journey.control('button', '差异表达 · 已完成').waitFor()
  await choose(journey, '管理会话 差异表达', '复制会话')
  await journey.control('button', '复制自：差异表达').waitFor()
  await menuOfOpenSession().click()
  await journey.picture('copy')
  await journey.control('menuitem', '重命名').click()
  await journey.control('textbox', '会话名称').fill('另一种方法')
  await journey.control('button', '保存').click()
  await entry(journey, '另一种方法').waitFor()
  // The source is archived before the link is followed, so the link has to open a session that
  // accepts no more input.
  await choose(journey, '管理会话 差异表达', '归档会话')
  await entry(journey, '差异表达').waitFor({ state: 'detached' })
  await journey.control('button', '复制自：差异表达').click()
  await journey.control('heading', '差异表达').waitFor()
  await page.getByPlaceholder('当前在回收站，无法输入内容。').waitFor()

  await choose(journey, '管理会话 另一种方法', '归档会话')
  await entry(journey, '另一种方法').waitFor({ state: 'detached' })
  await journey.control('button', '回收站').click()
  await choose(journey, '管理会话 另一种方法', '彻底删除')
  await journey.picture('delete')
  // The menu item only asks. The button of the same name confirms, and its different role keeps
  // the two apart.
  await journey.control('button', '彻底删除').click()
  await entry(journey, '另一种方法').waitFor({ state: 'detached' })
  expect(await page.getByRole('alert').count()).toBe(0)
})

test('projects are described, reordered, archived and restored', async () => {
  const journey = await aPerson()
  const { page } = journey
  await createProject(journey, '小鼠肝脏')
  await finishTask(journey, '比较高脂饮食与对照组')
  await createProject(journey, '质粒构建')
  await choose(journey, '更多 · 小鼠肝脏', '编辑信息')
  await journey.control('textbox', '项目描述').fill('高脂饮食，十二周')
  await journey.picture('edit-project')
  await journey.control('button', '保存').click()

  await journey.control('button', '新建任务').click()
  // The exact option is needed because the sidebar's 搜索项目与会话 also contains these words.
  await page.getByRole('button', { name: '搜索项目', exact: true }).waitFor()
  await journey.control('button', '回收站').click()
  const titles = () => page.locator('.vrd-project-title').allInnerTexts()
  await page.getByRole('cell').getByText('高脂饮食，十二周').waitFor()
  // Reading the titles does not wait for anything and would give an empty list on an unfinished
  // page. The wait for the description above makes sure the table is filled.
  const before = await titles()
  // With exactly two projects, moving the last one up swaps them, so the expected order is the
  // reversed list. A third project would break that.
  await journey.control('button', '上移').last().click()
  await expect.poll(titles).toEqual(before.toReversed())
  await journey.control('checkbox', '选择 质粒构建').click()
  expect(await accessibilityProblems(page)).toEqual([])
  await journey.picture('projects')
  await journey.control('button', '归档所选').click()
  await page.getByText('操作已完成。').waitFor()
  expect(await titles()).toEqual(['小鼠肝脏'])

  // The locator can go without a name here because archiving left a single title.
  await page.locator('.vrd-project-title').click()
  await page.getByText('项目信息与设置').click()
  await journey.control('textbox', '项目名称').fill('肝脏转录组')
  await journey.control('button', '保存项目信息').click()
  await journey.control('heading', '肝脏转录组').waitFor()
  await page.getByText('项目信息与设置').click()
  await journey.control('button', '关联文件').click()
  await journey.control('button', 'data').click()
  await journey.control('checkbox', '关联 notes.txt').click()
  await journey.control('button', 'notes.txt').click()
  // The text is what createProject wrote to the file, so the preview must have read it from the
  // disk.
  await journey.control('region', '项目文件').getByText('对照组六只').waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await journey.picture('overview')
  await journey.control('button', '保存文件关联').click()
  await journey.control('button', '关联文件 (1)').waitFor()
  // The project that comes back is the one archived above, not the renamed one that is open.
  await journey.control('button', '恢复项目').click()
  await journey.control('region', '项目 质粒构建').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
})
