/*
 * Tests the store of recently opened conversations together with the module that holds the current
 * one, and the metadata poll that fills in quoted messages. A fake desktop answers requests to
 * load views and records those to save them, so the tests can check what would reach the disk.
 * Messages enter through the conversation's window, as they do in use, and `pass` lets the store's
 * delays run out.
 */
import { expect, onTestFinished, test } from 'vitest'
import { aChangePage, aMessage, aView } from '../../../common/collaboration/records.fixture.ts'
import { aReply, pass } from '../../base/page.fixture.ts'
import { aMessengerPage } from '../messenger-page.fixture.ts'
import { applyCollaborationChangePage, currentConversationViewStore, warmConversationViews } from './current-views.ts'
import { MetadataPoll } from './metadata-poll.ts'

const direct = (id: string) => ({ kind: 'direct', id }) as const

async function aStore(...serve: Parameters<typeof aMessengerPage>) {
  const { fake } = await aMessengerPage(...serve)
  const store = currentConversationViewStore('anna')
  // The views of the save requests so far, in order; requests to load or remove are left out.
  const saves = () => fake.asked('vrd:collaboration-view').flatMap(asked => (asked.kind === 'save' ? asked.view : []))
  return { fake, store, saves }
}

test('stored views show as local until confirmed; a page that came first wins, and a damaged view is skipped', async () => {
  const { fake, store } = await aStore()
  const reading = { top: 40, following: false }
  fake.answer('vrd:collaboration-view', () => [aView('a', undefined, { reading }), aView('b'), aView('')])
  // Conversation b gets a page before the stored views arrive, so its stored view must not replace
  // it. The view with the empty id is the damaged one.
  store.windowOf(direct('b')).apply({ items: [aMessage(7)], next_since_sequence: 7 }, 'latest')
  await store.hydrate()

  expect(store.isLocal(direct('a'))).toBe(true)
  expect(store.getReading(direct('a'))).toEqual(reading)
  expect(store.windowOf(direct('b')).items).toEqual([aMessage(7)])
  expect(store.findWindow(direct(''))).toBeUndefined()
  store.confirm(direct('a'))
  expect(store.isLocal(direct('a'))).toBe(false)
})

test('views that were loaded ahead are not used once something was withdrawn', async () => {
  const { fake, store } = await aStore()
  fake.answer('vrd:collaboration-view', () => [aView('a')])
  await warmConversationViews(1)
  // A withdrawal may concern content in the views that were loaded ahead, so they have to be
  // dropped.
  applyCollaborationChangePage(aChangePage({ change_kind: 'removed' }))
  // From here the desktop has nothing stored. If conversation a were found after this, it could
  // only have come from the dropped views.
  fake.answer('vrd:collaboration-view', () => [])
  await store.hydrate()
  expect(store.findWindow(direct('a'))).toBeUndefined()
})

test('changes are saved together, a recall at once, and a removed conversation never again', async () => {
  const { store, saves } = await aStore()
  // Hydrating also gives the store its revision, without which it sends the desktop nothing.
  await store.hydrate()
  // Two changes within one save delay must end up in a single save.
  for (const sequence of [1, 2]) store.windowOf(direct('a')).acceptSent(aMessage(sequence))
  await pass(250)
  expect(saves()).toHaveLength(1)

  applyCollaborationChangePage(aChangePage({ change_kind: 'recalled', message_id: 'm1' }))
  // There is no wait before this line, so the save has to be immediate. The pattern demands that
  // the recalled text is gone and the other one is still there.
  expect(JSON.stringify(saves()[1])).toMatch(/^(?!.*text 1).*text 2/)

  applyCollaborationChangePage(aChangePage({ change_kind: 'permission' }))
  // The conversation can still be used on screen after its removal; it just isn't saved, so the
  // count below stays at 2.
  expect(store.windowOf(direct('a')).acceptSent(aMessage(3))).toEqual([aMessage(3)])
  await pass(250)
  expect(saves()).toHaveLength(2)
})

test('of more than 16 conversations the oldest goes that is not on screen', async () => {
  const { store } = await aStore()
  store.pin(direct('0'))
  // Ids 0 to 16 make 17 conversations, one over the limit. The oldest, 0, is pinned, so 1 is the
  // one to go.
  for (let id = 0; id <= 16; id++) store.windowOf(direct(String(id)))
  await pass(250)
  expect(['0', '1', '2'].map(id => Boolean(store.findWindow(direct(id))))).toEqual([true, false, true])
})

test('rows get stand-ins while metadata fails; then a quoted picture is found through its context', async () => {
  let isDown = true
  // The summary names a file, so it is the extension that tells that the quoted message is a
  // picture.
  const reply = { message_id: 'm1', available: true, summary: '[文件] Photo.JPG' }
  const { store } = await aStore(({ path }) => {
    if (isDown) return aReply({}, { status: 503 })
    // Metadata has its own path. Other requests are answered with the quoted message and its
    // picture.
    if (path.includes('/metadata?')) return aReply({ items: [{ message_id: 'm2', reply, discussion_count: 3 }] })
    return aReply({ items: [aMessage(1, { file_name: 'Photo.JPG', content_path: '/photo' })] })
  })
  store.windowOf(direct('a')).acceptSent(aMessage(2, { reply_to_message_id: 'm1' }))
  const poll = new MetadataPoll(store, direct('a'))
  // Starting the poll returns the function that stops it, which runs when the test ends.
  onTestFinished(poll.start())
  void poll.watch(['m2'])
  await pass()
  // While the service is down the quote is marked as pending, so a row can tell it from one that
  // is really unavailable.
  expect(store.metadata(direct('a')).m2?.reply).toEqual({ message_id: 'm1', available: false, pending: true })

  isDown = false
  // Long enough for the poll to try again by itself; the test doesn't ask a second time.
  await pass(17_000)
  expect(store.metadata(direct('a')).m2).toMatchObject({
    discussion_count: 3,
    reply: { image: { content_path: '/photo' } },
  })
})

test('a quoted picture that was on its way when the reader left is asked for again on their return', async () => {
  let isSlow = true
  const reply = { message_id: 'm1', available: true, summary: '[图片]' }
  const { store } = await aStore(({ path }) => {
    if (path.includes('/metadata?')) return aReply({ items: [{ message_id: 'm2', reply, discussion_count: 0 }] })
    // Never settles, so the first request for the picture is still open when the reader leaves.
    if (isSlow) return new Promise(() => {})
    return aReply({ items: [aMessage(1, { file_name: 'a.png', content_path: '/photo' })] })
  })
  store.windowOf(direct('a')).acceptSent(aMessage(2, { reply_to_message_id: 'm1' }))
  const poll = new MetadataPoll(store, direct('a'))
  const visit = async () => {
    const leave = poll.start()
    void poll.watch(['m2'])
    await pass()
    return leave
  }
  const leave = await visit()
  leave()
  isSlow = false
  // The second visit has to send its own request. Waiting for the one from the first visit would
  // never end.
  onTestFinished(await visit())
  expect(store.metadata(direct('a')).m2?.reply?.image?.content_path).toBe('/photo')
})
