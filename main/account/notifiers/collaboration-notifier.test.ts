/*
 * Tests the notifier from the feed's event to the notice, the badge and the stored state, on a
 * faked clock. `aMessenger` signs in, builds a notifier with memory storage and returns helpers:
 * `receive` brings in events, `pass` moves the time on, `shown` and `stored` tell what came of it.
 * Most tests wait 350 ms, which is long enough for waiting messages to be handled. Answers
 * scripted with `once` often change something while a lookup is under way, to test what happens in
 * between.
 */
import { expect, test, vi } from 'vitest'
import { unreadableStorage } from '../../core/storage/storage-errors.ts'
import { aSignedInAccount, hex32, MemoryDrafts, ownTheClock, setTheClockBack } from '../account.fixture.ts'
import { aPage } from '../changes/change-page.fixture.ts'
import { json } from '../scripted-service.fixture.ts'
import { aMessage, aNotifier, direct, group, messageId, messenger } from './notifiers.fixture.ts'

const features = `${messenger}conversation-features`

async function aMessenger() {
  const pass = ownTheClock()
  const made = await aSignedInAccount()
  const drafts = new MemoryDrafts()
  const parts = aNotifier(made, drafts)
  // Reads the last three characters of the message id as a number, so tests can name messages by
  // the number they gave to `aMessage`.
  const shown = () => parts.output.show.mock.calls.map(([notice]) => Number(notice.messageId.slice(-3)))
  const stored = () => drafts.values.get('desktop-notifications-v1')
  return { ...made, ...parts, made, drafts, pass, shown, stored }
}

test('a burst of messages gives one notice for each conversation, and the badge', async () => {
  const { receive, pass, output, stored } = await aMessenger()
  await receive([aMessage(1), aMessage(2, group), aMessage(3)])
  await pass(350)
  expect(output.show.mock.calls).toEqual([
    [{ revision: 1, conversation: group, messageId: messageId(2), title: '群聊有新消息' }, 'system', false],
    [{ revision: 1, conversation: direct, messageId: messageId(3), title: '收到一条私聊消息' }, 'system', false],
  ])
  expect(output.unread.mock.calls).toEqual([[3]])
  // Message 1 is in neither list: message 3 took its place in the same conversation before it was
  // handled.
  expect(stored()).toEqual({ seen: [messageId(2), messageId(3)], pending: [] })
})

test.each([
  ['the user’s own', { message: { sender_principal_id: 'me' } }],
  ['a recalled one', { message: { message_type: 'recalled' } }],
  ['one in a muted conversation', { preferences: { muted: true } }],
  ['one that may be muted', { preferences: {} }],
])('%s is done with, without a notice', async (_, answers) => {
  const { receive, pass, server, shown, stored } = await aMessenger()
  Object.assign(server, answers)
  await receive([aMessage(1)])
  await pass(350)
  expect(shown()).toEqual([])
  // Counted as seen, so the message isn't looked up again. Preferences without a `muted` field
  // have the same effect as muted ones.
  expect(stored()).toEqual({ seen: [messageId(1)], pending: [] })
})

test('nothing is said of old messages, of those read elsewhere, or when nothing is unread', async () => {
  const { receive, pass, shown, server, output } = await aMessenger()
  await receive([aMessage(1)], { baseline: true })
  // The same message arrives and is then reported as read, which withdraws it and clears its
  // conversation's notices.
  await receive([aMessage(2, group), aMessage(2, group, 'read')])
  await pass(350)
  expect(output.clear.mock.calls).toEqual([[group]])

  await receive([aMessage(3)])
  // Message 3 is still waiting when the page that demands a reset comes in, and it is never shown.
  await receive([], { page: aPage({ reset_required: true }) })
  await pass(350)
  server.unread = 0
  await receive([aMessage(4)])
  await pass(350)
  expect(shown()).toEqual([])
  expect(output.unread.mock.lastCall).toEqual([0])
})

test('a message that arrives while the badge is being read as zero isn’t lost', async () => {
  const { receive, pass, shown, service } = await aMessenger()
  service.once(`${messenger}unread-summary`, async () => {
    // The message arrives while the answer with zero is still on its way, so that zero doesn't
    // include it and mustn't discard it.
    await receive([aMessage(1)])
    return { available: true, message_unread_total: 0 }
  })
  await receive([], { baseline: true })
  await pass(700)
  expect(shown()).toEqual([1])
})

test('a message that is read while another one is looked up isn’t looked up itself', async () => {
  const { receive, pass, shown, service } = await aMessenger()
  service.once(`${features}/group`, async () => {
    // The group is looked up first. By the time its answer is there, message 2 has been read, so
    // no request for the direct conversation may follow.
    await receive([aMessage(2, direct, 'read')])
    return { muted: false }
  })
  await receive([aMessage(1, group), aMessage(2)])
  await pass(350)
  expect(shown()).toEqual([1])
  expect(service.sentTo(`${features}/direct`)).toEqual([])
})

test('in front, the notice is the window’s own, and there is none for the conversation on screen', async () => {
  const { receive, pass, presence, notifier, output } = await aMessenger()
  presence.visible = true
  notifier.viewingConversation({ revision: 1, conversation: direct })
  await receive([aMessage(1), aMessage(2, group)])
  await pass(350)
  expect(output.show.mock.calls).toMatchObject([[{ conversation: group }, 'in-app', false]])
  // The session has revision 1, so a report with revision 0 comes from another sign-in and is
  // rejected.
  expect(() => notifier.viewingConversation({ revision: 0, conversation: null })).toThrow(
    'INVALID_CONVERSATION_PRESENCE',
  )
})

test('a conversation sounds at most once in ten seconds', async () => {
  const { receive, pass, output } = await aMessenger()
  // The messages come at 0, 9 and 11 seconds. The second is silent; the third sounds, because 11
  // seconds have gone by since the last sound, and the silent notice in between doesn't count.
  for (const [number, thenMs] of [9000, 2000, 350].entries()) {
    await receive([aMessage(number)])
    await pass(thenMs)
  }
  expect(output.show.mock.calls.map(([, , silent]) => silent)).toEqual([false, true, false])
})

test('a clock that is set back neither mutes a conversation nor freezes the badge', async () => {
  const { receive, pass, output, server } = await aMessenger()
  await receive([aMessage(1)])
  await pass(350)
  // The times remembered from the first notice now lie in the future. A plain difference would be
  // negative and look like "less than ten seconds ago".
  setTheClockBack()
  server.unread = 7
  await receive([])
  await pass(350)
  expect(output.unread).toHaveBeenLastCalledWith(7)

  await receive([aMessage(2)])
  await pass(350)
  expect(output.show.mock.calls.map(([, , silent]) => silent)).toEqual([false, false])
})

test('switching notices off stops the one that is being prepared', async () => {
  const { receive, pass, service, notifier, settings, shown, output } = await aMessenger()
  service.once(features, () => {
    // The switch is turned off in the middle of the lookup, when the message has been picked but
    // not shown.
    notifier.preferencesChanged({ ...settings, messageNotificationsEnabled: false })
    return { muted: false }
  })
  await receive([aMessage(1)])
  await pass(350)
  expect(shown()).toEqual([])
  // One call without a conversation, which clears all notices.
  expect(output.clear.mock.calls).toEqual([[]])
})

test('a failure is tried again after 15 seconds, but not for a conversation that is gone', async () => {
  const { receive, pass, service, shown, drafts } = await aMessenger()
  service.on(`${features}/group`, () => json(403))
  service.once(`${features}/direct`, () => json(503))
  await receive([aMessage(1, group), aMessage(2)])
  await pass(350)
  // The lookup has failed once by now. This makes the next attempt fail as well, at the storage,
  // so two pauses of 15 seconds pass before the notice; 29,999 ms is just short of that.
  vi.spyOn(drafts, 'action').mockRejectedValueOnce(new Error('disk full'))
  await pass(29_999)
  expect(shown()).toEqual([])
  await pass(60_000)
  expect(shown()).toEqual([2])
  // The 403 settles the group's message at the first attempt, while the 503 only delays the direct
  // one.
  expect(service.sentTo(`${features}/group`).length).toBe(1)
})

test('notices come while the number for the badge can’t be read, and the badge follows', async () => {
  const { receive, pass, service, shown, output } = await aMessenger()
  const undo = service.on(`${messenger}unread-summary`, () => json(500))
  await receive([aMessage(1)])
  await pass(350)
  expect(shown()).toEqual([1])
  undo()
  await pass(15_000)
  // The failed readings made no call, so the badge was never set to a made-up number.
  expect(output.unread.mock.calls).toEqual([[3]])
})

test('a message that can never be looked up keeps back no other, and is given up after ten minutes', async () => {
  const { receive, pass, service, shown, stored } = await aMessenger()
  service.on(`${features}/direct`, () => json(500))
  await receive([aMessage(1), aMessage(2, group)])
  // Time for the first attempt, the pause and another attempt. Message 1 has moved behind message
  // 2 after failing, so the group's notice gets through.
  await pass(15_700)
  expect(shown()).toEqual([2])
  await pass(600_000)
  expect(stored()).toEqual({ seen: [messageId(2), messageId(1)], pending: [] })
})

// The second message was received just before closing and lives for 600,000 ms. After 599,000 it
// is still shown; at exactly 600,000 it is stale.
test.each([
  [599_000, [2]],
  [600_000, []],
])('restarted after %i ms, it says what was left to say and nothing twice', async (downMs, expected) => {
  const { receive, pass, notifier, made, drafts } = await aMessenger()
  await receive([aMessage(1)])
  await pass(350)
  await receive([aMessage(2, group)])
  // Closed before the message was handled, so it is still pending in the stored state. Message 1
  // is stored as seen, which is why its repetition below stays silent.
  notifier.close()
  await pass(downMs)

  const restarted = aNotifier(made, drafts)
  await restarted.receive([aMessage(1)])
  await pass(350)
  expect(restarted.output.show.mock.calls.map(([notice]) => notice.messageId)).toEqual(expected.map(messageId))
})

test('a page fails while the stored state can’t be read, so that the feed brings it again', async () => {
  const { receive, pass, drafts, shown } = await aMessenger()
  vi.spyOn(drafts, 'action').mockRejectedValueOnce(new Error('EIO'))
  // The rejection has to reach the caller. The second `receive` succeeds because the notifier has
  // dropped the failed session and begins a new one.
  await expect(receive([aMessage(1)])).rejects.toThrow('EIO')
  await receive([aMessage(1)])
  await pass(350)
  expect(shown()).toEqual([1])
})

test('a damaged state is given up, and doesn’t silence the notices', async () => {
  const { receive, pass, drafts, shown } = await aMessenger()
  // Unlike the read error above, this one doesn't reject `receive`: the message is accepted at the
  // first attempt.
  vi.spyOn(drafts, 'action').mockRejectedValueOnce(unreadableStorage())
  await receive([aMessage(1)])
  await pass(350)
  expect(shown()).toEqual([1])
})

test('signing out clears the notices and the badge', async () => {
  const { notifier, account, output } = await aMessenger()
  // Begins the session; without one, signing out would have nothing to clear.
  notifier.reconcile()
  await account.logout()
  notifier.reconcile()
  expect(output.clear.mock.calls).toEqual([[]])
  expect(output.unread.mock.calls).toEqual([[0]])
})

test('opening a direct notice finds the friend, and gives up on a message or a friend that is gone', async () => {
  const { notifier, service, server } = await aMessenger()
  const notice = { revision: 1, conversation: direct, messageId: messageId(1), title: '收到一条私聊消息' }
  const friendship = { friendship_id: `friendship_${hex32}`, peer_principal_id: 'p', peer_display_name: '波里斯' }
  const list = `${messenger}direct-conversations`
  server.message = { created_at: '2030-01-01T00:00:01Z' }
  service.on(list, () => ({ items: [], has_more: true, next_cursor: 'next' }))
  // The `updated_after` of this route is one second before the message's `created_at`. The page is
  // served only once, so the second search finds the empty list under the same cursor.
  service.once(`${list}?page_size=50&cursor=next&updated_after=2030-01-01T00%3A00%3A00.000Z`, () => ({
    items: [{ thread_id: direct.id, remark: '', ...friendship }],
  }))
  notifier.reconcile()

  expect((await notifier.resolve(notice)).friend).toMatchObject({ principal_id: 'p', display_name: '波里斯' })
  await expect(notifier.resolve(notice)).rejects.toThrow('NOTIFICATION_UNAVAILABLE')
  // Two pages for each search. The second one ends because the page for "next" again names "next"
  // as its cursor.
  expect(service.sentTo(list)).toHaveLength(4)
  await expect(notifier.resolve({ ...notice, conversation: group, revision: 0 })).rejects.toThrow('UNAVAILABLE')
  server.message = { recalled: true }
  // Group notices need no friend, so it is the recalled message that makes this fail.
  await expect(notifier.resolve({ ...notice, conversation: group })).rejects.toThrow('UNAVAILABLE')
})
