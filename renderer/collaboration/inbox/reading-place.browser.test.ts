/*
 * Checks in a real page that the rows being read stay where they are when another conversation
 * jumps to the top. A fake desktop serves forty conversations, the list is scrolled to row 10, and
 * a pushed change makes one conversation the newest. The position of row 11 must be the same
 * before and after.
 */
import { expect, test } from 'vitest'
import { aChangePage } from '../../../common/collaboration/records.fixture.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'
import { MemoryDrafts } from '../../../tests/support/window/memory-drafts.ts'
import { aReply } from '../../base/page.fixture.ts'
import { StandingDesktop } from '../../shell/desktop.fixture.ts'

const openWindow = headlessWindows()

/**
 * Each number is one minute older than the one before, so the list starts in the order of the
 * numbers.
 */
const aConversation = (number: number, updatedAt = Date.UTC(2026, 2, 12) - number * 60_000) => ({
  thread_id: `thread${number}`,
  friendship_id: `friendship${number}`,
  peer_principal_id: `peer${number}`,
  peer_display_name: `同事 ${number} 号`,
  updated_at: new Date(updatedAt).toISOString(),
})

test.each([
  ['below the view', 35],
  ['inside the view', 14],
  ['at the view’s top', 10],
])('a conversation %s that jumps to the top of the list leaves the others in place', async (_, jumping) => {
  const conversations = Array.from({ length: 40 }, (_, index) => aConversation(index))
  const principal = { id: 'me', display_name: '林知远' }
  const conversation_page = { watermark: 'w' }
  // Read by the handler below at each request, so a later assignment changes what the next request
  // gets.
  let items: object[] = []
  const fake = new StandingDesktop()
  new MemoryDrafts().serveOn(fake)
  fake.answer('vrd:collaboration-view', () => [])
  fake.answer('vrd:business-request', ({ path }) =>
    aReply(
      path.includes('/bootstrap')
        ? { principal, friends: [], conversations, conversation_page }
        : { items: path.includes('/direct-conversations') ? items : [], watermark: 'w' },
    ),
  )
  const page = await openWindow(fake)
  await page.getByRole('button', { name: '协作', exact: true }).click()
  const list = page.getByRole('navigation', { name: '全部会话' })
  // The spaces around the number matter: names match by part, and `同事 1 号` isn't part of `同事 11
  // 号`.
  const row = (number: number) => list.getByRole('button', { name: `同事 ${number} 号` })
  await row(10).evaluate((element: HTMLElement) => element.parentElement?.scrollTo({ top: element.offsetTop + 20 }))
  const place = await row(11).boundingBox()

  // Set before the push, because the request that follows the push has to find the new time.
  items = [aConversation(jumping, Date.UTC(2026, 2, 13))]
  const change = { revision: 1, domain: 'collaboration', generation: 1, online: true, baseline: false } as const
  fake.push('vrd:business-changes', { ...change, page: aChangePage({ entity_id: `thread${jumping}` }) })
  // Waits until the jump is drawn. Measured earlier, the row would be in place simply because
  // nothing had moved.
  await expect.poll(() => list.getByRole('button').first().innerText()).toContain(`同事 ${jumping} 号`)
  expect(await row(11).boundingBox()).toEqual(place)
})
