/*
 * Drives the whole window in a headless browser against a fake desktop and checks what a user sees
 * of the sidebar: drawing of long lists, search, scroll position, reading on, the collapsed rail
 * and load errors. Most tests start from `aSidebar`, act through buttons and keyboard, and then
 * poll, because reads and drawing go on after the action.
 */
import { expect, test } from 'vitest'
import type { SidebarPreferences } from '../../../common/projects/index.ts'
import { emptyTaskOverview, newComposerQueue, type TaskStatusEntry } from '../../../common/workbench/index.ts'
import { aHomeView } from '../../../common/workbench/workbench.fixture.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'
import { button } from '../page/workspace-page.fixture.ts'
import { manyProjects } from './many-projects.fixture.ts'

const openWindow = headlessWindows()

/**
 * Sessions are named by project and position, both from 0, so p0-9 is the tenth session of the
 * first project.
 */
async function aSidebar(projectCount: number, sessionsEach: number, stored: Partial<SidebarPreferences> = {}) {
  const { fake, manager } = manyProjects(projectCount, sessionsEach, stored)
  const page = await openWindow(fake)
  return { fake, manager, page, list: page.locator('.vrd-projects-scroll') }
}

test('of 200 projects with 2,000 sessions only those near the view are drawn, and a search finds any', async () => {
  const { fake, page, list } = await aSidebar(200, 10)
  await button(page, '分析 p0-9 · 就绪').waitFor()
  // The last project's sessions are asked for without any scrolling, so all projects get read
  // although few rows are drawn.
  const lastRead = () =>
    fake.askedKind('vrd:workbench', 'sidebarSessions').some(({ projectId }) => projectId === 'p199')
  await expect.poll(lastRead, { timeout: 30_000 }).toBe(true)
  // Far below the 2,000 sessions; the bound leaves room for rows kept ready around the view.
  expect(await list.locator('.vrd-sidebar-row').count()).toBeLessThan(80)

  await button(page, '搜索项目').click()
  // The capital P checks that the search ignores case.
  await page.keyboard.insertText('P187-8')
  await button(page, '分析 p187-8 · 就绪').waitFor()
  await expect.poll(() => list.getByRole('region', { name: /^项目 / }).count(), { timeout: 15_000 }).toBe(1)
})

test('nobody is told that there are no projects before they have been read', async () => {
  const { fake } = manyProjects(0, 0)
  // Holds the first snapshot back, so the state before the read lasts as long as the test needs.
  const read = deferred()
  const view = { ...aHomeView({ projects: [] }), composer: newComposerQueue() }
  fake.answerKinds('vrd:workbench', { homeSnapshot: () => read.promise.then(() => view) })
  const page = await openWindow(fake)
  await page.getByText('正在读取项目…').waitFor()
  expect(await page.getByText('暂无项目').count()).toBe(0)
  read.resolve()
  await page.getByText('暂无项目').waitFor()
})

test('a search that finds nothing says so', async () => {
  const { page } = await aSidebar(2, 1)
  const note = page.getByText('没有匹配的项目或会话')
  await button(page, '搜索项目').click()
  await page.keyboard.insertText('p1-0')
  // Project 0 has to vanish first: only then has the search taken effect, and the missing note
  // means something.
  await page.getByRole('region', { name: '项目 课题 0' }).waitFor({ state: 'hidden' })
  expect(await note.isVisible()).toBe(false)
  // Adds to the text already there, making p1-0x, which matches nothing.
  await page.keyboard.insertText('x')
  await note.waitFor()
})

test('the stored position is reached once the list has grown to it, and a search leaves it alone', async () => {
  // Position 2000 can't be reached until enough sessions have been read to make the list that
  // tall, hence the poll.
  const { page, list } = await aSidebar(20, 5, { scroll: { projects: 2000, recycle: 0 } })
  const top = () => list.evaluate(element => element.scrollTop)
  await expect.poll(top, { timeout: 15_000 }).toBe(2000)
  await button(page, '搜索项目').click()
  await page.keyboard.insertText('p3-1')
  // Search results start at the top. This 0 must not replace the stored 2000, which is checked
  // after Escape.
  await expect.poll(top, { timeout: 15_000 }).toBe(0)
  await page.keyboard.press('Escape')
  await expect.poll(top, { timeout: 15_000 }).toBe(2000)
  // The button was gone while the search box stood in its place, so focus has to be put back on
  // it.
  expect(await button(page, '搜索项目').evaluate(element => element === document.activeElement)).toBe(true)
})

test('the list is read on until it holds the open session, without any scrolling', async () => {
  const { fake, manager, page } = await aSidebar(1, 200)
  await button(page, '分析 p0-0 · 就绪').waitFor()
  // Opens a session far beyond the first rows, which only reading on can bring into the list.
  manager.selected = 'p0-100'
  fake.push('vrd:desktop-navigate', 'tasks')
  await page.getByRole('button', { name: '关闭运行状态' }).click()
  // A request without a cursor asks for the start of the list and counts as 0.
  const cursors = () => fake.askedKind('vrd:workbench', 'sidebarSessions').map(({ cursor }) => Number(cursor ?? 0))
  // The page that starts at 85 is the one expected to hold session 100.
  await expect.poll(() => Math.max(...cursors()), { timeout: 15_000 }).toBe(85)
})

test('a task behind the counter of the collapsed rail can be pinned and opened', async () => {
  const { fake, page } = await aSidebar(1, 1)
  const lists = { reasons: [], matterIds: [], browserTasks: [] }
  // Six tasks, of which the rail shows four; the button for the other 2 leads to the rest, f among
  // them.
  const tasks = [...'abcdef'].map((taskId): TaskStatusEntry => {
    return {
      ...lists,
      taskId,
      title: `任务 ${taskId}`,
      projectId: 'p0',
      projectName: '课题 0',
      status: 'running',
      unread: false,
    }
  })
  fake.answer('vrd:browser-task-control', () => ({
    ok: true as const,
    value: { ...emptyTaskOverview(), identity: 'me', tasks },
  }))
  await button(page, '收起导航').click()
  await button(page, '查看其余 2 个会话状态').click()
  // Checked while the list of remaining tasks is open, so that it is covered as well.
  expect(await accessibilityProblems(page)).toEqual([])
  await page.getByRole('button', { name: /^任务 f/ }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: '固定到折叠栏' }).click()
  // This button exists only once f is pinned to the rail.
  await button(page, '打开会话：任务 f · 本地 · 正在运行').click()
  // The request must carry the identity that came with the overview, here `me`.
  await expect
    .poll(() => fake.asked('vrd:browser-task-control'))
    .toContainEqual(expect.objectContaining({ kind: 'openTask', identity: 'me', taskId: 'f', view: 'chat' }))
})

test('a session that does not load says so at every click, although that was dismissed before', async () => {
  const { manager, page } = await aSidebar(1, 1)
  manager.drafts['p0-0'] = ''
  // From here on the fake answers with no session state and an error, as after a failed load.
  Object.assign(manager.fields, { state: null, sessionLoadError: '会话读取失败' })
  const alert = page.getByRole('alert').filter({ hasText: '会话读取失败' })
  // The second round repeats the same click and message; it fails if a dismissed error is kept
  // quiet.
  for (const _ of ['first', 'again']) {
    await button(page, '分析 p0-0 · 就绪').click()
    await alert.getByRole('button', { name: '关闭提示' }).click()
    // Without this wait the next round could find the old alert and pass wrongly.
    await alert.waitFor({ state: 'detached' })
  }
})
