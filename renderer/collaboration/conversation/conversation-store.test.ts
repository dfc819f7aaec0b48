/*
 * Runs a ConversationStore against a faked message service and checks which sequence numbers its
 * list holds. `aConversation` answers with pages of 50 and hands back the mutable `service`, so a
 * test can add messages or change the status between polls, let time go by with `pass`, and read
 * `shown()` or the state. The last test puts a ReadMarker on the same store and looks at its POST
 * requests.
 */
import { expect, onTestFinished, test } from 'vitest'
import { aChangePage, aMessage } from '../../../common/collaboration/records.fixture.ts'
import { raiseWindowEvent } from '../../base/index.ts'
import { aReply, pass } from '../../base/page.fixture.ts'
import { applyCollaborationChangePage, currentConversationViewStore } from '../history/current-views.ts'
import { aMessengerPage, inFront } from '../messenger-page.fixture.ts'
import { ConversationStore } from './conversation-store.ts'
import { ReadMarker } from './read-marker.ts'

const range = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, index) => first + index)

async function aConversation(count: number) {
  const service = { count, status: 200 }
  const page = await aMessengerPage(({ path }) => {
    const query = new URLSearchParams(path.split('?')[1])
    // `since_sequence` reads up to 50 onwards, `cursor` the 50 that end there, and without either
    // the newest come. Of 120 messages, since 10 gives 11 to 60 with more to follow; of 1000,
    // cursor 950 gives 901 to 950 and the older cursor 900.
    const since = query.get('since_sequence')
    const last = since ? Math.min(service.count, Number(since) + 50) : Number(query.get('cursor') ?? service.count)
    const first = since ? Number(since) + 1 : Math.max(1, last - 49)
    const items = range(first, last).map(sequence => aMessage(sequence))
    const more = { has_more: last < service.count, older_cursor: first > 1 ? String(first - 1) : null }
    return aReply({ items, next_since_sequence: last, message_unread_total: 4, ...more }, { status: service.status })
  })
  const chat = new ConversationStore({
    conversation: { kind: 'direct', id: 'a' },
    views: currentConversationViewStore('anna'),
    isPaged: true,
    // With this constant, `following` and the window's end decide whether a loaded conversation
    // polls by itself.
    isIdle: () => true,
    onPage() {},
  })
  onTestFinished(chat.start())
  onTestFinished(chat.watch())
  await pass()
  const shown = () => chat.state.messages.map(message => message.sequence_no)
  return { ...page, service, chat, shown }
}

// The first page is 951 to 1000, and 12 older ones reach back to 351. The window has then let go
// of its newest messages and ends at 850, where 1001 wouldn't join on.
test('far back in the history new messages leave no gap, and come with the jump to the end', async () => {
  const { service, chat, shown } = await aConversation(1000)
  chat.following = false
  for (let page = 0; page < 12; page++) await chat.loadOlderMessages()
  service.count++
  chat.refresh()
  await pass(10_000)
  expect(shown()).toEqual(range(351, 850))

  chat.jumpToLatest()
  await pass()
  expect(shown()).toEqual(range(952, 1001))
})

// The poll brings 11 to 60 with more behind it. Since the store is following, it asks for the
// latest page next instead of walking through all between.
test('after thousands of new messages the newest stand at once', async () => {
  const { service, chat, shown } = await aConversation(10)
  service.count = 5000
  chat.refresh()
  await pass(10)
  expect(shown()).toEqual(range(4951, 5000))
})

test('who reads on from an old place gets the new messages page by page, and then follows', async () => {
  const { service, chat, shown } = await aConversation(10)
  chat.following = false
  service.count = 120
  chat.refresh()
  await pass(10)
  const looks = []
  // Each `reachEnd` loads the next 50 while the store is catching up. At 120 nothing is left, so
  // it sets `following` and the loop ends.
  while (!chat.following) {
    looks.push(shown().at(-1))
    chat.reachEnd()
    await pass(10)
  }
  expect(looks).toEqual([60, 110, 120])
})

test('far from the end nothing is polled, but opening the conversation again brings what has come', async () => {
  const { service, chat, shown } = await aConversation(10)
  chat.following = false
  service.count = 12
  await pass(100_000)
  expect(shown()).toEqual(range(1, 10))

  // Watching again refreshes at once, even where the timer doesn't poll.
  onTestFinished(chat.watch())
  await pass()
  expect(shown()).toEqual(range(1, 12))
})

test('the retry beside a failure loads the older page that failed', async () => {
  const { service, chat, shown } = await aConversation(100)
  chat.following = false
  service.status = 503
  await chat.loadOlderMessages()
  service.status = 200
  // With `following` false and a page loaded no poll would run, so the retry goes to the older
  // page, 1 to 50.
  raiseWindowEvent('vrd:collaboration-retry')
  await pass()
  expect(shown()).toEqual(range(1, 100))
  expect(chat.state.failure).toBeUndefined()
})

test('a recall from the feed blanks its row; an outage keeps the rest, and a refusal takes them', async () => {
  const { service, chat, shown } = await aConversation(2)
  applyCollaborationChangePage(aChangePage({ change_kind: 'recalled', message_id: 'm1' }))
  expect(chat.state.messages.map(message => message.body)).toEqual([null, 'text 2'])

  service.status = 503
  await pass(4000)
  expect(shown()).toEqual([1, 2])
  expect(Boolean(chat.state.failure)).toBe(true)
  service.status = 403
  await pass(17_000)
  expect(shown()).toEqual([])
})

// `loading` keeps the emptied list from passing for a conversation without messages.
test('a conversation whose messages are dropped, because some friendship has ended, loads and isn’t empty', async () => {
  const { chat, shown } = await aConversation(2)
  applyCollaborationChangePage(aChangePage({ entity_type: 'friendship', change_kind: 'removed' }))
  expect(chat.state).toMatchObject({ messages: [], loading: true })
  chat.refresh()
  await pass()
  expect(shown()).toEqual([1, 2])
  expect(chat.state.loading).toBe(false)
})

test('a conversation is marked read once, and only in the focused window with its last message in view', async () => {
  const { fake, chat, raised } = await aConversation(2)
  Object.assign(document, { hasFocus: () => true })
  let isSeen = false
  const marker = new ReadMarker({ chat, isSeen: () => isSeen, onRead() {} })
  const marks = () =>
    fake.asked('vrd:business-request').flatMap(({ method, body }) => (method === 'POST' ? [body] : []))

  await marker.markLatestRead()
  isSeen = true
  fake.push('vrd:desktop-presence', { ...inFront, focused: false })
  await marker.markLatestRead()
  expect(marks()).toEqual([])

  fake.push('vrd:desktop-presence', inFront)
  // Of two calls at once the second finds the first still sending; the later one finds m2 already
  // marked.
  await Promise.all([marker.markLatestRead(), marker.markLatestRead()])
  await marker.markLatestRead()
  expect(marks()).toEqual([{ message_id: 'm2' }])
  expect(raised('vir:collaboration-unread-changed')).toEqual([{ total: 4 }])
})
