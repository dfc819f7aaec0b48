/*
 * Drives the gallery's list of groups in a headless window, with a fake desktop and a research
 * group service behind it. One test follows a single group through pinning, marking as unread and
 * opening, so each step relies on the state the step before it left.
 */
import { expect, test } from 'vitest'
import type { AppSnapshot } from '../../../../common/app-snapshot.ts'
import { serveResearchGroups } from '../../../../tests/gallery/research-groups-service.ts'
import { accessibilityProblems } from '../../../../tests/support/window/accessibility.ts'
import { FakeDesktop } from '../../../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../../../tests/support/window/headless-window.ts'
import { MemoryDrafts } from '../../../../tests/support/window/memory-drafts.ts'

const openWindow = headlessWindows()

test('the list of groups is pinned and marked by keyboard, and opens a group', async () => {
  const fake = serveResearchGroups(new MemoryDrafts().serveOn(new FakeDesktop())).answer(
    'vrd:snapshot',
    () => ({ account: { status: 'signed-in', revision: 1 } }) as AppSnapshot,
  )
  const page = await openWindow(fake, { folder: 'out/gallery' })
  await page.goto(`${page.url()}?research-groups`)
  const rows = page.getByRole('navigation', { name: '研究群会话' }).getByRole('button')
  const fish = rows.filter({ hasText: '斑马鱼成像群' })
  await rows.filter({ hasText: '未命名研究群' }).getByText('这个研究群还没有消息').waitFor()
  // The visible text is capped, while the accessible name keeps the exact number.
  expect(await page.getByRole('img', { name: '120 条未读消息' }).innerText()).toBe('99+')

  await fish.press('Shift+F10')
  await page.getByRole('menuitem', { name: '置顶' }).press('Enter')
  // Pinning also has to move the group to the top of the list.
  await rows.first().getByRole('img', { name: '已置顶' }).waitFor()
  // This key goes to whatever has the focus. The next steps succeed only if closing the menu gave
  // the focus back to the same row.
  await page.keyboard.press('ContextMenu')
  await page.getByRole('menuitem', { name: '标为未读' }).press('Enter')
  await fish.getByRole('img', { name: '1 条未读消息' }).waitFor()

  await fish.click()
  await page.getByRole('log').getByText('共聚焦周四下午空出来了').waitFor()
  // Opening the group must clear the mark that was set by hand.
  expect(await fish.getByRole('img', { name: '1 条未读消息' }).count()).toBe(0)
  await page.screenshot({ path: 'out/tour/messenger-tools/standalone.png' })
  expect(await accessibilityProblems(page)).toEqual([])
})
