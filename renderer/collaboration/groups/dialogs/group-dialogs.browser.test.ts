/*
 * Drives the group dialogs in a browser window against a desktop whose service replies are set
 * here. `aMessenger` prepares the replies, opens the window and goes to the collaboration view,
 * then returns the page, the fake desktop and the group creations still waiting. Both tests turn
 * on timing: an answer that arrives after its dialog has gone, and news from the service while a
 * comment is being typed.
 */
import { expect, test } from 'vitest'
import type { BusinessReply } from '../../../../common/account/index.ts'
import { aChangePage, aMessage } from '../../../../common/collaboration/records.fixture.ts'
import { type Deferred, deferred } from '../../../../lib/pure/waiting/deferred.ts'
import { headlessWindows } from '../../../../tests/support/window/headless-window.ts'
import { MemoryDrafts } from '../../../../tests/support/window/memory-drafts.ts'
import { aReply } from '../../../base/page.fixture.ts'
import { StandingDesktop } from '../../../shell/desktop.fixture.ts'

const openWindow = headlessWindows()

const liver = { group_id: 'liver', name: '肝脏代谢组', updated_at: '2026-03-12T08:00:00.000Z' }
const bootstrap = {
  principal: { id: 'me', display_name: '林知远' },
  friends: [],
  conversations: [],
  groups_enabled: true,
  message_pagination: true,
}

/** One group with one message. A group that is created waits for its answer. */
async function aMessenger() {
  // Each creation is held back until a test resolves it, which lets the test close the dialog
  // first.
  const creations: Deferred<BusinessReply>[] = []
  const fake = new StandingDesktop()
  new MemoryDrafts().serveOn(fake)
  fake.answer('vrd:collaboration-view', () => [])
  fake.answer('vrd:business-request', ({ method, path }) => {
    // Replies are chosen by the last part of the path without its query, so a path ending in
    // `/liver/messages?...` gives `messages`.
    const last = path.split('?')[0]?.split('/').at(-1)
    // Must come before the plain `research-groups` case, which has the same last part but answers
    // with the list.
    if (method === 'POST' && last === 'research-groups') {
      const creation = deferred<BusinessReply>()
      creations.push(creation)
      return creation.promise
    }
    if (last === 'bootstrap') return aReply(bootstrap)
    if (last === 'research-groups') return aReply({ items: [liver] })
    if (last === 'messages') return aReply({ items: [aMessage(1)], next_since_sequence: 1 })
    return aReply(last === 'liver' ? { ...liver, owner_principal_id: 'anna', members: [] } : { items: [] })
  })
  const page = await openWindow(fake)
  await page.getByRole('button', { name: '协作', exact: true }).click()
  return { fake, page, creations }
}

test('a group that is created after its dialog was closed leaves the next dialog alone', async () => {
  const { page, creations } = await aMessenger()
  const open = async (item: string) => {
    await page.getByRole('button', { name: '新建会话' }).click()
    await page.getByRole('menuitem', { name: item }).click()
  }
  await open('创建研究群')
  await page.keyboard.type('斑马鱼成像群')
  await page.keyboard.press('Enter')
  // The request has to be under way before Escape is pressed, or closing could come before the
  // submit.
  await expect.poll(() => creations.length).toBe(1)
  await page.keyboard.press('Escape')
  await open('添加好友')
  await page.keyboard.type('138')
  creations[0]?.resolve(aReply({ group_id: 'fish' }))
  // Nothing visible marks that the late answer was handled, so the test gives it time to do harm
  // before looking at the field.
  await page.waitForTimeout(300)
  expect(await page.getByRole('dialog', { name: '添加好友' }).getByRole('textbox').inputValue()).toBe('138')
})

test('a comment that is being written outlasts a reload of the messages, but not the recall of its own', async () => {
  const { fake, page } = await aMessenger()
  // Counts the requests for the group's messages. The test compares this number to know that the
  // reload has really been asked for.
  const reads = () => fake.asked('vrd:business-request').filter(({ path }) => path.includes('/liver/messages?')).length
  const change = { revision: 1, domain: 'collaboration', generation: 1, online: true, baseline: false } as const
  await page.getByRole('button', { name: '肝脏代谢组' }).click()
  await page.getByRole('log').getByText('text 1').click({ button: 'right' })
  await page.getByRole('menuitem', { name: '讨论' }).click()
  const comment = page.getByRole('textbox', { name: '写下评论或回复' })
  await comment.fill('今晚重跑')
  const before = reads()
  // The reset makes the page read the messages anew, during which the commented message must not
  // appear to be gone.
  fake.push('vrd:business-changes', { ...change, page: { ...aChangePage(), reset_required: true } })
  await expect.poll(reads).toBeGreaterThan(before)
  expect(await comment.inputValue()).toBe('今晚重跑')

  // Names `m1`, the message under discussion, so its comment field has to disappear together with
  // the dialog.
  const recall = { entity_type: 'group', entity_id: 'liver', change_kind: 'recalled', message_id: 'm1' } as const
  fake.push('vrd:business-changes', { ...change, page: aChangePage(recall) })
  await comment.waitFor({ state: 'detached' })
})
