/*
 * Checks which failed reads SettingsStore puts into its error. The service's replies are held
 * back, so each test settles them by hand, and it steers the polling by letting time pass and by
 * changing the window's presence.
 */
import { expect, onTestFinished, test } from 'vitest'
import { DesktopError } from '../../../../common/errors/index.ts'
import { aReply, pass } from '../../../base/page.fixture.ts'
import { aMessengerPage, inFront } from '../../messenger-page.fixture.ts'
import { SettingsStore } from './settings-store.ts'

test('a poll that is called off with the window shows no failure, and one that fails does', async () => {
  const { fake } = await aMessengerPage()
  const replies = fake.hold('vrd:business-request')
  const conversation = { kind: 'direct', id: 'a' } as const
  const store = new SettingsStore({ conversation, onPreferences: () => {}, onChanged: () => {} })
  onTestFinished(store.start())
  onTestFinished(store.watch())
  await pass(50)
  // Minimizing calls off the running poll before its reply is rejected. The signal is aborted by
  // then, so read skips failToRead and the error stays empty.
  fake.push('vrd:desktop-presence', { ...inFront, minimized: true })
  replies[0]?.reject(new DesktopError('NETWORK_UNAVAILABLE', '网络不可用'))
  await pass()
  expect(store.state.error).toBe('')
  fake.push('vrd:desktop-presence', inFront)
  await pass(50)
  replies[1]?.reject(new DesktopError('NETWORK_UNAVAILABLE', '网络不可用'))
  await pass()
  expect(store.state.error).toBe('网络不可用')
})

test('a failed read is told once, and no longer when the preferences are known', async () => {
  const { fake } = await aMessengerPage()
  const replies = fake.hold('vrd:business-request')
  const store = new SettingsStore({ conversation: { kind: 'direct', id: 'a' }, onPreferences() {}, onChanged() {} })
  onTestFinished(store.start())
  onTestFinished(store.watch({ untilKnown: true }))
  const known = { conversation_id: 'a', remark: '苏老师', pinned: false, muted: false }
  const revisions = { revision: 1, muted_revision: 1, remark_revision: 1 }
  const errors: string[] = []
  // The first failure is shown and then cleared by hand. The second has the same text as
  // readFailure, so the error stays empty. The empty object fails with another text, which is
  // shown, and the full record clears it.
  for (const answer of ['网络不可用', '网络不可用', {}, { ...known, ...revisions }]) {
    await pass(100_000)
    const reply = replies.at(-1)
    if (typeof answer === 'string') reply?.reject(new DesktopError('NETWORK_UNAVAILABLE', answer))
    else reply?.resolve(aReply(answer))
    await pass()
    errors.push(store.state.error)
    if (errors.length === 1) store.showError('')
  }
  expect(errors).toEqual(['网络不可用', '', '操作失败，请重试', ''])
  // The fourth answer ended the polling, so this long wait adds no fifth request.
  await pass(300_000)
  expect(store.state.remark).toBe('苏老师')
  expect(replies).toHaveLength(errors.length)
})
