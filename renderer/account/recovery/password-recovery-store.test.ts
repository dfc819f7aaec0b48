/*
 * Tests `PasswordRecoveryStore` against a fake desktop: which input it refuses, how often it
 * sends, and what remains in the form afterwards. Each test starts from `aRecovery`, which fills
 * in a valid form and records the requests that reach the desktop. Time is advanced by hand to
 * follow the cooldown.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { PasswordRecoveryStore, type RecoveryFields } from './password-recovery-store.ts'

/**
 * The given fields override a valid form, so a test names only what it spoils. The default phone
 * has spaces around it, which makes the expected requests prove that it is trimmed.
 */
function aRecovery(fields: Partial<RecoveryFields> = {}) {
  const fake = new FakeDesktop().answer('vrd:password-recovery', ({ action }) =>
    action === 'sms' ? { message: '已发送', cooldown: 30 } : { message: '已重置', reset: true as const },
  )
  aPageOn(fake)
  const store = new PasswordRecoveryStore(fake.desktop)
  const close = store.start()
  onTestFinished(close)
  store.edit({ phone: ' 13800000001 ', code: '123456', password: '12345678', confirmation: '12345678', ...fields })
  return { fake, store, close, sent: () => fake.asked('vrd:password-recovery') }
}

// The first two rows each break two fields and so fix the order of the checks: phone before code,
// code before password. `1234567` is one character short, while `1234 5678` is long enough and
// fails for its space alone.
test.each<[Partial<RecoveryFields>, string]>([
  [{ phone: '12800000001', code: '' }, '请输入有效的手机号。'],
  [{ code: '12345', password: '' }, '请输入六位短信验证码。'],
  [{ password: '1234567' }, '密码至少 8 位，不能包含空格。'],
  [{ password: '1234 5678' }, '密码至少 8 位，不能包含空格。'],
  [{ confirmation: '12345679' }, '两次输入的密码不一致。'],
])('%j is refused on the spot with %s', async (fields, error) => {
  const { store, sent } = aRecovery(fields)
  await store.request('reset')
  expect(store.state.error).toEqual(error)
  expect(sent()).toEqual([])
})

test('a code is sent once for each cooldown, and the reset leaves no secret in the form', async () => {
  const { store, sent } = aRecovery()
  // The first call marks the store as running before it awaits anything, so the second, made in
  // the same tick, is dropped.
  await Promise.all([store.request('sms'), store.request('sms')])
  await pass(29_000)
  // After 29 of the 30 seconds one is left, so this request is not sent either.
  await store.request('sms')
  expect(store.state.secondsLeft).toBe(1)
  await store.request('reset')
  // The first reset set `done`, which stops this one; the list below therefore holds a single
  // reset.
  await store.request('reset')

  expect(sent()).toEqual([
    { action: 'sms', phone: '13800000001' },
    { action: 'reset', phone: '13800000001', code: '123456', new_password: '12345678' },
  ])
  expect(store.state).toMatchObject({ done: true, message: '已重置', code: '', password: '', confirmation: '' })
})

test('a reset that is not confirmed, or does not arrive, keeps the form', async () => {
  const { fake, store } = aRecovery()
  // This answer lacks `reset`, so its message is shown but the form is not treated as finished and
  // keeps the password.
  fake.answer('vrd:password-recovery', () => ({ message: '请稍候', cooldown: 0 }))
  await store.request('reset')
  expect(store.state).toMatchObject({ done: false, message: '请稍候', password: '12345678' })
  fake.disconnect('vrd:password-recovery')
  await store.request('reset')
  expect(store.state).toMatchObject({
    message: undefined,
    error: '账户服务暂时无法连接，请稍后重试。',
    running: undefined,
  })
})

test('an answer after the page has closed starts no countdown', async () => {
  const { store, close } = aRecovery()
  const request = store.request('sms')
  // Closing comes before the answer is awaited, so the answer's 30-second cooldown reaches a store
  // that has ended and must leave no timer behind.
  close()
  await request
  expect(vi.getTimerCount()).toBe(0)
})
