/*
 * Exercises the account routes through requests to running services, with a clock that the tests
 * can move. Each test starts its own services, so locks, codes and sessions don't leak from one to
 * the next. Within a test the order matters, since each request builds on what the earlier ones
 * stored. `outcomeOf` sums an answer up as its status, followed by the error code of a refusal,
 * while `answerOf` gives access to the body and headers.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { startServices, type TestServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'
import { effectiveVersions } from '../legal/documents.ts'
import { minuteMs } from '../store/durations.ts'

/**
 * Unknown to freshly started services, so it is free to be registered.
 */
const phone = '13712345678'
const password = 'first-password'

/**
 * Picks the two fields because callers pass whole accounts, and the route refuses a body with any
 * other key.
 */
const login = (services: TestServices, body: { phone: string; password: string }) =>
  services.request('POST /api/auth/login', { body: { phone: body.phone, password: body.password } })

const me = (services: TestServices, token: string) => services.request('GET /api/auth/me', { token })

/**
 * A valid registration unless `changes` overrides a part. The code is the one sent to the constant
 * `phone`, even when `changes` names another number.
 */
function register(services: TestServices, changes: object = {}) {
  const terms = { agreements_accepted: true, agreement_versions: effectiveVersions }
  const body = { phone, password, code: services.codeFor(phone), ...terms, ...changes }
  return services.request('POST /api/auth/register', { body })
}

async function servicesWithCodeSent() {
  const services = await startServices()
  await services.request('POST /api/auth/send-sms', { body: { phone } })
  return services
}

/**
 * Differs from the right code whatever that is, so a guess can't succeed by chance.
 */
const anotherCode = (code: string) => (code === '000000' ? '000001' : '000000')

describe('registration', () => {
  test('gives a session and an account that outlast a restart, and keeps no secret in the clear', async () => {
    const services = await servicesWithCodeSent()
    const { access_token: token } = (await answerOf(register(services, { avatar_id: 'lab-v1-36' }))).body
    // After the restart, the session and the account can only come from what was stored.
    await services.stop()
    await services.resume()

    // The nickname and the tier were not sent. They are the defaults of `enrol`: the last four
    // digits of the number, and the lowest tier.
    expect((await answerOf(me(services, token))).body).toMatchObject({
      phone,
      nickname: '研究者5678',
      avatar_id: 'lab-v1-36',
      subscription: { active: { tier_rank: 1 } },
    })
    expect(await outcomeOf(login(services, { phone: `+86${phone}`, password }))).toBe('200')
    // The code is used up by now, yet the answer is about the number, because that check comes
    // first.
    expect(await outcomeOf(register(services))).toBe('409 ACCOUNT_ALREADY_REGISTERED')
    const entries = await readdir(services.dataFolder, { recursive: true, withFileTypes: true })
    const files = entries.filter(entry => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
    const stored = Buffer.concat(await Promise.all(files.map(path => readFile(path))))
    // Finding the phone number shows that the search works on the raw files. The password and the
    // token must be missing from them.
    expect([phone, password, token].filter(text => stored.includes(text))).toEqual([phone])
  })

  test.each([
    [{ password: 'has a space' }, '422 AUTH_INPUT_INVALID'],
    [{ agreements_accepted: false }, '422 AUTH_INPUT_INVALID'],
    [{ avatar_id: 'lab-v1-37' }, '422 AUTH_INPUT_INVALID'],
    [{ agreement_versions: { user_service: 'old', privacy: 'old' } }, '409 AGREEMENT_OUTDATED'],
    [{ referral_code: 'ABCD2345' }, '400 REFERRAL_CODE_INVALID'],
    [{ phone: '13700000000' }, '400 OTP_EXPIRED_OR_MISSING'],
  ])('with %j is refused as %s, and the code stays good', async (changes, outcome) => {
    // The second registration is the point: a refusal must not use the code up. Most cases fail
    // before the code is looked at, while the last one asks for the code of a number that never
    // got one.
    const services = await servicesWithCodeSent()
    expect(await outcomeOf(register(services, changes))).toBe(outcome)
    expect(await outcomeOf(register(services))).toBe('200')
  })
})

describe('a code', () => {
  test('is worthless after five wrong guesses', async () => {
    const services = await servicesWithCodeSent()
    const guess = () => outcomeOf(register(services, { code: anotherCode(services.codeFor(phone)) }))
    for (let attempt = 1; attempt < 5; attempt++) expect(await guess()).toBe('400 OTP_INVALID')
    expect(await guess()).toBe('400 OTP_ATTEMPTS_EXHAUSTED')
    // This is the right code, refused because the guesses are spent.
    expect(await outcomeOf(register(services))).toBe('400 OTP_ATTEMPTS_EXHAUSTED')
  })

  test('is sent once a minute and runs out after five', async () => {
    const services = await servicesWithCodeSent()
    const askAgain = () => answerOf(services.request('POST /api/auth/send-sms', { body: { phone } }))
    const early = await askAgain()
    expect(early.status).toBe(429)
    expect(Number(early.headers.get('retry-after'))).toBeGreaterThan(0)
    // Exactly the lifetime of a code, so the boundary itself counts as expired. It is also longer
    // than the wait between two messages, so asking again now works.
    services.advanceClock(5 * minuteMs)
    expect(await outcomeOf(register(services))).toBe('400 OTP_EXPIRED_OR_MISSING')
    expect((await askAgain()).body).toEqual({ status: 'submitted' })
    expect(await outcomeOf(register(services))).toBe('200')
  })
})

describe('signing in', () => {
  test('counts wrong passwords down, then locks for fifteen minutes', async () => {
    const services = await startServices()
    const guess = () => answerOf(login(services, { ...services.trial, password: 'wrong' }))
    for (const remaining_attempts of [4, 3, 2, 1]) {
      expect((await guess()).body.detail).toMatchObject({ code: 'PASSWORD_INCORRECT', remaining_attempts })
    }
    // The fifth wrong password gets the lock itself as its answer, with 15 × 60 = 900 seconds to
    // wait.
    expect(await guess()).toMatchObject({ status: 423, body: { detail: { retry_after_seconds: 900 } } })
    // The right password does not help while the lock lasts.
    expect(await outcomeOf(login(services, services.trial))).toBe('423 ACCOUNT_LOCKED')
    services.advanceClock(15 * minuteMs)
    expect(await outcomeOf(login(services, services.trial))).toBe('200')
    // Four left again: the successful sign-in has cleared the count.
    expect((await guess()).body.detail.remaining_attempts).toBe(4)
  })

  test('is refused for an unknown number, a disabled account and an old client', async () => {
    const services = await startServices()
    const disabled = services.addAccount()
    // Taken before the account is disabled, to show that a session already open stops working too.
    const token = services.tokenFor(disabled)
    services.office.accounts.setDisabled(disabled.id, true)
    const withVersion = (version: string) =>
      services.request('POST /api/auth/login', {
        body: { phone: services.trial.phone, password: services.trial.password },
        headers: { 'x-vrd-client-version': version },
      })

    expect(await outcomeOf(login(services, { phone, password }))).toBe('404 ACCOUNT_NOT_REGISTERED')
    expect(await outcomeOf(login(services, disabled))).toBe('403 ACCOUNT_DISABLED')
    expect(await outcomeOf(me(services, token))).toBe('401 SESSION_INVALID')
    // The two versions lie on either side of the limit, which is itself still accepted.
    expect(await outcomeOf(withVersion('0.1.0-beta.19'))).toBe('426 UPDATE_REQUIRED')
    expect(await outcomeOf(withVersion('0.1.0-beta.20'))).toBe('200')
  })
})

test('signing out ends that session alone', async () => {
  const services = await startServices()
  const token = services.tokenFor()
  const other = services.tokenFor()
  await services.request('POST /api/auth/logout', { token })
  expect(await outcomeOf(me(services, token))).toBe('401 SESSION_INVALID')
  // The other session has to survive, so ending one must not reach further than its own token.
  expect(await outcomeOf(me(services, other))).toBe('200')
})

test('a clock that is set back prolongs neither a lock, nor a code, nor the wait for the next one', async () => {
  const services = await servicesWithCodeSent()
  for (let attempt = 0; attempt < 5; attempt++) await login(services, { ...services.trial, password: 'wrong' })
  // An hour back puts the end of the lock 75 minutes ahead, more than a lock can last, so it
  // counts as over. In the same way the code, with 65 minutes left, is expired, and the wait for
  // the next one is over.
  services.advanceClock(-60 * minuteMs)
  expect(await outcomeOf(login(services, services.trial))).toBe('200')
  expect(await outcomeOf(register(services))).toBe('400 OTP_EXPIRED_OR_MISSING')
  expect(await outcomeOf(services.request('POST /api/auth/send-sms', { body: { phone } }))).toBe('200')
})

test('a new password lifts the lock and signs out everyone but the one who set it', async () => {
  const services = await startServices()
  const account = services.addAccount({ phone })
  const token = services.tokenFor(account)
  const elsewhere = services.tokenFor(account)
  // Five wrong passwords lock the account, so the reset has a lock to lift.
  for (let attempt = 0; attempt < 5; attempt++) await login(services, { phone, password: 'wrong' })
  // The token tells the services which session is asking, and that session is the one to be kept.
  await services.request('POST /api/auth/send-reset-sms', { token, body: { phone } })
  const body = { phone, code: services.codeFor(phone), new_password: 'second-password' }
  const reset = () => outcomeOf(services.request('POST /api/auth/reset-password', { token, body }))

  expect(await reset()).toBe('200')
  // The first reset has used the code up.
  expect(await reset()).toBe('400 OTP_EXPIRED_OR_MISSING')
  expect(await outcomeOf(me(services, token))).toBe('200')
  expect(await outcomeOf(me(services, elsewhere))).toBe('401 SESSION_INVALID')
  // With the lock still in place this would be `423 ACCOUNT_LOCKED`; the old password is merely
  // wrong.
  expect(await outcomeOf(login(services, account))).toBe('400 PASSWORD_INCORRECT')
  expect(await outcomeOf(login(services, { phone, password: 'second-password' }))).toBe('200')
})

// Twenty of these emoji are 40 UTF-16 units but count as 20 characters, and the spaces around them
// are trimmed. One character too many, or nothing but spaces, is refused and leaves the former
// nickname.
test.each([
  [` ${'🧬'.repeat(20)} `, '🧬'.repeat(20)],
  ['字'.repeat(21), '林晓'],
  ['  ', '林晓'],
])('the nickname %j leaves the profile with %j', async (nickname, kept) => {
  const services = await startServices()
  const token = services.tokenFor()
  // The answer is ignored on purpose, since the profile read next shows what was really stored.
  await services.request('POST /api/auth/update-profile', { token, body: { nickname } })
  expect((await answerOf(me(services, token))).body.nickname).toBe(kept)
})
