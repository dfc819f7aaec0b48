import { expect, onTestFinished, test } from 'vitest'
import { DesktopError } from '../../../../common/errors/index.ts'
import { pass } from '../../../base/page.fixture.ts'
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
