/*
 * Checks the order, failure and timing of the steps that AccountSwitch runs around a login, a
 * logout and a restore. A helper builds a switch over a saved session and logs the watched steps,
 * with the nickname at that moment showing whether the old or the new account was in place. Where
 * a step or an answer has to be late, a deferred promise holds it back.
 */
import { expect, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { anAccount, anna, boris, failureOf, origin, tokenOf } from '../account.fixture.ts'
import { json, networkFailure } from '../scripted-service.fixture.ts'
import { AccountSwitch } from './account-switch.ts'
import type { SwitchStep } from './switch-steps.ts'

/** Anna's session is saved, and the named steps note when they run and whose account it is then. */
function aSwitch(...watched: SwitchStep[]) {
  const made = anAccount({ stored: { origin, token: tokenOf(anna) } })
  // The switch gets this same object, so the tests can read from it whether the gate is still
  // closed.
  const state = { restoringAccount: true }
  const push = vi.fn()
  const accountSwitch = new AccountSwitch({ account: made.account, state, push, confirmStops: false })
  const ran: string[] = []
  for (const step of watched) {
    accountSwitch.steps.enrol(step, () => ran.push(`${step} ${made.account.state().nickname ?? '-'}`))
  }
  const login = (user: object) => accountSwitch.switchAccount(() => made.signInDesk.login(user))
  return { ...made, accountSwitch, state, push, ran, login }
}

/**
 * The reverse of the expected order, plus 'stop-runtime-check' and 'clear-browser-data', which a
 * switch doesn't run: thirteen are enrolled and eleven are noted.
 */
const backwards: SwitchStep[] = [
  'resume-remote-host',
  'resume-plan-scheduler',
  'reset-settings',
  'clear-cloud-cache',
  'pause-cloud-transfers',
  'flush-drafts',
  'stop-runtime-check',
  'close-sessions',
  'pause-plan-scheduler',
  'close-avatars',
  'close-research-browser',
  'clear-browser-data',
  'pause-remote-host',
]

test('the old account’s work stops in order before the new one signs in, whatever order it enrolled in', async () => {
  const { account, login, ran } = aSwitch(...backwards)
  // Restores the account directly, not through the switch, so no step has been noted when the
  // login begins.
  await account.restore()
  await login(boris)
  expect(ran).toEqual([
    'pause-remote-host 用户1',
    'close-research-browser 用户1',
    'close-avatars 用户1',
    'pause-plan-scheduler 用户1',
    'close-sessions 用户1',
    'flush-drafts 用户1',
    'pause-cloud-transfers 用户1',
    'clear-cloud-cache 用户1',
    'reset-settings 用户2',
    'resume-plan-scheduler 用户2',
    'resume-remote-host 用户2',
  ])
})

test('a step that fails stops the switch before the password is sent, and what was paused goes on', async () => {
  const { account, accountSwitch, login, ran, service } = aSwitch('resume-plan-scheduler', 'resume-remote-host')
  await account.restore()
  accountSwitch.steps.enrol('close-sessions', () => Promise.reject(new Error('A turn won’t stop')))
  await expect(login(boris)).rejects.toThrow('A turn won’t stop')
  // Still 用户1: both resume steps run although the switch failed, and the old account stays in
  // place.
  expect(ran).toEqual(['resume-plan-scheduler 用户1', 'resume-remote-host 用户1'])
  expect(service.sentTo('POST')).toEqual([])
})

test('neither a cache that can’t be cleared nor a slow service holds the sign-in up', async () => {
  const { account, accountSwitch, login } = aSwitch()
  await account.restore()
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {})
  accountSwitch.steps.enrol('clear-cloud-cache', () => Promise.reject(new Error('EBUSY')))
  // This promise never settles, so the login would hang if the switch waited for it without limit.
  accountSwitch.steps.enrol('flush-diagnostics', () => deferred().promise)
  expect(await login(boris)).toMatchObject({ status: 'signed-in' })
})

test('browser data is cleared at sign-out only when asked for, and only for a session that still holds', async () => {
  const { account, accountSwitch, ran, login, service } = aSwitch('clear-browser-data', 'stop-runtime-check')
  await account.restore()
  // The text 'true' isn't the boolean and clears nothing, so only 'stop-runtime-check' is noted.
  await accountSwitch.logout({ clearBrowserData: 'true' })
  await login(anna)
  await accountSwitch.logout({ clearBrowserData: true })
  // Taking the entries out empties the list, so the last check sees only what the refused logout
  // ran.
  expect(ran.splice(0)).toEqual(['stop-runtime-check 用户1', 'clear-browser-data 用户1', 'stop-runtime-check 用户1'])

  service.on('GET /api/auth/me', () => json(401))
  expect(await failureOf(accountSwitch.logout({ clearBrowserData: true }))).toMatch(/^LOGIN_REQUIRED/)
  expect(ran).toEqual([])
})

test('a restore opens the gate and tells the window, and clears a cache only when the account is another', async () => {
  const { accountSwitch, state, push, store, account } = aSwitch()
  const cleared: unknown[] = []
  accountSwitch.steps.enrol('clear-cloud-cache', ({ previousKey }) => cleared.push(previousKey))

  // The state starts as restoring, so a retry is refused before the first restore has run.
  expect(await failureOf(accountSwitch.recoverAccount('retry'))).toBe('BUSY 正在恢复登录。')
  await accountSwitch.restoreAccount()
  expect(state.restoringAccount).toBe(false)
  expect(push.mock.calls).toEqual([['vrd:account-restored']])
  const annasKey = account.accountKey()
  // The same account comes back, so its cache stays; only the change to Boris below clears one,
  // and that step is given Anna's key.
  await accountSwitch.recoverAccount('retry')
  store.held = { origin, token: tokenOf(boris) }
  await accountSwitch.recoverAccount('retry')
  expect(cleared).toEqual([annasKey])
  expect(await failureOf(accountSwitch.recoverAccount('skip'))).toBe('INVALID_INPUT 无效的恢复操作。')
})

test('cancels that were left for the service are brought to it when the connection is back', async () => {
  const { accountSwitch, service, ran } = aSwitch('reconcile-sandbox-jobs')
  service.once('GET /api/auth/me', () => networkFailure())
  await accountSwitch.restoreAccount()
  expect(ran).toEqual([])
  await accountSwitch.recoverConnection()
  expect(ran).toEqual(['reconcile-sandbox-jobs 用户1'])
})

test('a paused restore that ends late doesn’t open the gate for the one after it', async () => {
  const { accountSwitch, state, service } = aSwitch()
  const answers = [deferred<object>(), deferred<object>()]
  // The number of requests sent so far picks the answer: the first restore gets answers[0], the
  // retry answers[1].
  service.on('GET /api/auth/me', () => answers[service.sent.length - 1]?.promise)
  const first = accountSwitch.restoreAccount()
  // The pause has to come after the request is out; the next test covers an earlier one.
  await vi.waitFor(() => expect(service.sent).toHaveLength(1))

  expect(await accountSwitch.recoverAccount('pause')).toMatchObject({ status: 'recovery-needed' })
  const second = accountSwitch.recoverAccount('retry')
  // The paused restore gets its answer only now, while the retry still waits, so its end must not
  // open the gate.
  answers[0]?.resolve({})
  await first
  expect(state.restoringAccount).toBe(true)
  answers[1]?.resolve({ phone: anna.phone, nickname: '' })
  expect((await second).status).toBe('signed-in')
  expect(state.restoringAccount).toBe(false)
})

test('a pause holds when it comes before the restore has read anything', async () => {
  const { accountSwitch, account } = aSwitch()
  const closing = deferred()
  // Holds back the first call only, which keeps the restore in its steps until the pause has been
  // made.
  accountSwitch.steps.enrol('close-avatars', vi.fn().mockReturnValueOnce(closing.promise))
  const restoring = accountSwitch.restoreAccount()
  await accountSwitch.recoverAccount('pause')
  closing.resolve()
  await restoring
  expect(account.state().message).toContain('登录恢复已暂停')
})
