/*
 * Drives the notices against a running core that records pushed messages, system notifications and
 * message boxes, with a source whose answers a test can replace. Notices are shown, then cleared
 * or opened, and the tests compare what the page was sent with which notifications are still open.
 * Opening a notice that resolves waits for the page's answer to a close request, so such a test
 * has to give that answer while the opening is still pending.
 */
import { expect, test, vi } from 'vitest'
import type { DesktopNotice } from '../../../common/account/index.ts'
import { aRunningCore } from '../desktop-core.fixture.ts'
import { DesktopNotices } from './desktop-notices.ts'

const unavailable = '这条消息已不可用，或当前账号已变更。请在协作中查看。'

/**
 * Revision 1 is what the source in `someNotices` reports as signed in, so these notices belong to
 * the current account until a test changes that.
 */
const aNotice = (id: string | number): DesktopNotice => ({
  revision: 1,
  conversation: { kind: 'group', id: String(id) },
  messageId: 'message',
  title: '群聊有新消息',
})

async function someNotices() {
  const core = await aRunningCore()
  const source = {
    resolve: vi.fn(async (notice: DesktopNotice) => ({ ...notice, title: 'resolved' })),
    signedInRevision: vi.fn(() => 1),
  }
  const { messages } = core.shell
  async function answerPage(mayLeave: boolean) {
    await vi.waitUntil(() => messages.pushed('vrd:confirm-close').length > 0, { interval: 1 })
    core.answerCloseRequest(mayLeave)
  }
  return { shell: core.shell, messages, source, answerPage, notices: new DesktopNotices(core, source) }
}

test('a conversation has one system notification, and the oldest of too many goes', async () => {
  const { shell, notices } = await someNotices()

  // Shows 102 notices for 101 conversations. The second 0 closes the first notification and moves
  // that conversation behind 1. When 100 arrives, 101 are kept, so 1, by then the oldest, is
  // withdrawn: indexes 0 and 1 are closed.
  for (const id of [0, 1, 0, ...Array.from({ length: 99 }, (_, index) => index + 2)]) {
    notices.showDesktopNotice(aNotice(id), 'system', true)
  }

  const shown = shell.shownNotifications
  expect(shown[0]?.options).toEqual({ title: 'Virelo', body: '群聊有新消息', silent: true })
  expect(shown.flatMap((notification, index) => (notification.isOpen ? [] : index))).toEqual([0, 1])
  notices.clearDesktopNotices()
  expect(shown.some(notification => notification.isOpen)).toBe(false)
})

test('reading one conversation leaves the notice of another in the window', async () => {
  const { messages, notices } = await someNotices()
  notices.showDesktopNotice(aNotice('a'), 'in-app', false)

  // The window holds the notice of `a`, so this call returns before the push of null that would
  // take it away.
  notices.clearDesktopNotices(aNotice('b').conversation)
  expect(messages.pushed('vrd:desktop-notice')).toEqual([[aNotice('a')]])

  notices.clearDesktopNotices(aNotice('a').conversation)
  expect(messages.pushed('vrd:desktop-notice')).toEqual([[aNotice('a')], [null]])
})

test.each([true, false])('opening a notice asks the page first, which answers %s', async mayLeave => {
  const { shell, messages, notices, answerPage } = await someNotices()
  notices.showDesktopNotice(aNotice('other'), 'system', false)
  notices.showDesktopNotice(aNotice('a'), 'in-app', false)

  // Both have to run together, because the opening doesn't go on until the page has answered.
  await Promise.all([notices.openConversationFromNotice(aNotice('a')), answerPage(mayLeave)])

  expect(messages.pushed('vrd:desktop-conversation')).toEqual(
    mayLeave ? [[{ ...aNotice('a'), title: 'resolved' }]] : [],
  )
  expect(messages.pushed('vrd:desktop-notice')).toEqual([[aNotice('a')], ...(mayLeave ? [[null]] : [])])
  // The notification of `other` stays open either way: opening a notice clears its own
  // conversation only.
  expect(shell.shownNotifications.map(notification => notification.isOpen)).toEqual([true])
})

test('a click that outlasts its account is answered with a message, not with the conversation', async () => {
  const { shell, messages, source, notices, answerPage } = await someNotices()
  notices.showDesktopNotice(aNotice('a'), 'system', false)

  shell.shownNotifications[0]?.events.emit('click')
  // The revision is read after the page has answered, so the notice's 1 meets a 2 here although
  // the click came before the change.
  source.signedInRevision.mockReturnValue(2)
  await answerPage(true)

  await expect.poll(() => shell.dialogs.messageBoxes.shown).toEqual([{ type: 'info', message: unavailable }])
  expect(messages.pushed('vrd:desktop-conversation')).toEqual([])
})

test('the tray leads to the newest notice, even a dismissed one, and else to the list', async () => {
  const { shell, messages, source, notices } = await someNotices()
  source.resolve.mockRejectedValue(new Error('recalled'))
  await notices.openNewest()
  for (const id of ['older', 'newest']) notices.showDesktopNotice(aNotice(id), 'system', false)
  // Closing the notification leaves its entry kept, so this conversation is still the newest.
  shell.shownNotifications[1]?.close()

  await notices.openNewest()

  // The first call found nothing kept and went to the list without asking the source. The second
  // asked once, and the refusal sent it to the list too.
  expect(source.resolve.mock.calls).toEqual([[aNotice('newest')]])
  expect(messages.pushed('vrd:desktop-navigate')).toEqual([['collaboration'], ['collaboration']])
})
