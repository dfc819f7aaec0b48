/*
 * Checks how events are ordered and how the two notification stores behave as time passes and
 * loads fail. `aService` gives most store tests a first page with a cursor, a last page behind it
 * and notices that always fail, so that one list can be seen working while the other doesn't.
 * Polling runs on the test clock, in steps of ten seconds.
 */
import { expect, onTestFinished, test } from 'vitest'
import { aReply, pass } from '../../base/page.fixture.ts'
import { aMessengerPage } from '../messenger-page.fixture.ts'
import { notificationEvents, requestKey } from './notification-events.ts'
import { NotificationStore } from './notification-store.ts'
import { OutgoingRequestStore } from './outgoing-request-store.ts'

const aRequest = (id: string) => ({
  friend_request_id: id,
  peer_display_name: '周晴',
  created_at: '2',
  status: 'pending',
})

function aNotice(notification_id: string, notification_type: string, created_at: string, resource_id?: string) {
  return { notification_id, notification_type, created_at, resource_id }
}

/** Two pages of friend requests, and notices that can't be loaded. */
function aService() {
  return aMessengerPage(({ path }) => {
    if (path.includes('/notifications')) return aReply({}, { status: 404 })
    if (path.includes('cursor=')) return aReply({ items: [aRequest('old')] })
    return aReply({ items: [aRequest('new')], has_more: true, next_cursor: 'c' })
  })
}

test('events stand newest first, each request once, and without what the conversations show', () => {
  const notices = [
    aNotice('n1', 'friend_request', '5', 'r'),
    aNotice('n2', 'friend_request', '1', 'unlisted'),
    aNotice('n3', 'direct_message', '5'),
    aNotice('n4', 'constructor', '2'),
    aNotice('n5', 'mention', '3'),
  ]
  // 'n1' gives way to the listed request 'r', and 'n3' belongs to its conversation. That leaves
  // 'n5' at time '3', then 'n4' and 'r' both at '2' and ordered by id, then 'n2' at '1'. The type
  // 'constructor' shows that a name every plain object carries still gets the general text.
  expect(notificationEvents(notices, [aRequest('r')]).map(event => event.text)).toEqual([
    '有人在群聊中提及你',
    '收到一条系统通知',
    '周晴 申请添加你为好友',
    '收到一条好友申请',
  ])
})

test('the requests load though the notices fail, and a poll keeps the older ones that were loaded', async () => {
  await aService()
  const store = new NotificationStore([])
  onTestFinished(store.start())
  onTestFinished(store.watch(true))
  await pass(1)
  expect(store.state.errors).toEqual(['系统提醒加载失败'])
  await store.loadMore()
  // The failed notices left no cursor, so only the requests were asked for a further page, and
  // that went well.
  expect(store.state.errors).toEqual([])
  await pass(20_000)
  // Two more polls bring the notice error back, but not the cursor of the first page.
  expect(store.state).toMatchObject({ errors: ['系统提醒加载失败'], requests: { cursor: undefined } })
  expect(store.state.requests.items.map(requestKey)).toEqual(['new', 'old'])
})

test('why an answer failed stays in view until the user tries again', async () => {
  await aMessengerPage(({ method }) => (method === 'POST' ? aReply({}, { status: 409 }) : aReply({ items: [] })))
  const store = new NotificationStore([aRequest('r')])
  onTestFinished(store.start())
  onTestFinished(store.watch(false))
  await store.answer('r', 'accept', async () => {})
  // Long enough for two polls, which replace `errors` and must leave `answerError`.
  await pass(20_000)
  expect(store.state.answerError).toBe('申请处理失败')
  store.restart()
  expect(store.state.answerError).toBe('')
})

test('a further page that an outage has spoiled promises no retry, since only the first is read again', async () => {
  await aMessengerPage(() => aReply({}, { status: 502 }))
  const store = new OutgoingRequestStore({ items: [], has_more: true, next_cursor: 'c' })
  // The clock has to move while the load is under way, or a timer that the load waits on would
  // never fire.
  await Promise.all([store.loadMore(), pass(60_000)])
  expect(store.state.error).toBe('更多申请加载失败')
})

test('sent requests are refreshed by the clock until more are loaded', async () => {
  const { fake } = await aService()
  const store = new OutgoingRequestStore({ items: [] })
  onTestFinished(store.start())
  store.restart()
  await pass(10_000)
  await store.loadMore()
  await pass(60_000)
  // The restart, the refresh after ten seconds and the further page make three. The minute after
  // that adds none.
  expect(fake.asked('vrd:business-request')).toHaveLength(3)
  expect(store.state.requests.map(requestKey)).toEqual(['new', 'old'])
})
