/*
 * Drives the account bridge from inside the app's window, against services the test can stop,
 * resume and make fail. bridgeOf turns a bridge answer into a value or a thrown text, so the tests
 * can compare plain data. They cover a session through restarts and outages, changes that arrive
 * by long poll, and the wording of refusals. Steps within a test build on each other: codes,
 * failed tries and stored sessions carry over, so their order matters.
 */
import { expect, test } from 'vitest'
import type { BusinessChangesEvent } from '../../common/account/index.ts'
import type { BridgeResult, DesktopApi } from '../../common/bridge/index.ts'
import { type Journey, startJourney } from '../support/journeys/journey.ts'
import { faults } from '../support/services.ts'

/**
 * Methods that do not return a promise map to never and drop out of the union when it is indexed,
 * so ask accepts just those that can be awaited.
 */
type Method = {
  [Name in keyof DesktopApi]: ReturnType<DesktopApi[Name]> extends Promise<unknown> ? Name : never
}[keyof DesktopApi]
type ValueOf<Name extends Method> = Accepted<Awaited<ReturnType<DesktopApi[Name]>>>
/**
 * Distributes over the union of answers: the accepted one yields its value and a refusal yields
 * never.
 */
type Accepted<Answer> = Answer extends { ok: true; value: infer Value } ? Value : never

const newcomer = { phone: '13700000007', password: 'a-first-password' }

/** The window's side of the bridge. A refusal is thrown as `CODE message`, with `#` for its diagnostic number. */
function bridgeOf(journey: Journey) {
  async function ask<Name extends Method>(
    method: Name,
    ...given: Parameters<DesktopApi[Name]>
  ): Promise<ValueOf<Name>> {
    // The call is sent as source text, so arguments must survive JSON: functions and undefined
    // fields would be lost. Without arguments it reads `desktop.snapshot(...[])`.
    const answer: BridgeResult<ValueOf<Name>> = await journey.page.evaluate(
      `desktop.${method}(...${JSON.stringify(given)})`,
    )
    if (answer.ok) return answer.value
    // The diagnostic number is cut to `#` because it would defeat an exact comparison; whether
    // there was one still shows.
    throw new Error(`${answer.code} ${answer.message.replace(/ 诊断编号：[0-9a-f-]{36}$/, '#')}`)
  }
  const account = async () => (await ask('snapshot')).account
  // Both outcomes become text. A call that wrongly succeeds yields its value as JSON, which the
  // failed comparison then prints.
  const refusal = (asked: Promise<unknown>) => asked.then(JSON.stringify, (error: Error) => error.message)
  return { ask, account, refusal }
}

test('an account from its registration to a forgotten password', async () => {
  const journey = await startJourney()
  const { services } = journey
  const { ask, account, refusal } = bridgeOf(journey)
  const { phone } = newcomer

  await ask('registrationCode', { phone })
  const agreed = { agreements_accepted: true, agreement_versions: await ask('registrationAgreements') }
  // The code can be read because registrationCode was asked for first; registering also signs in,
  // as the profile update right after needs.
  await ask('register', { ...newcomer, ...agreed, code: services.codeFor(phone), avatar_id: 'lab-v1-07' })
  await ask('businessRequest', { method: 'POST', path: '/auth/update-profile', body: { nickname: '安娜' } })
  expect(await account()).toMatchObject({ status: 'signed-in', nickname: '安娜' })

  await journey.restart()
  expect(await account()).toMatchObject({ status: 'signed-in', nickname: '安娜' })
  // No login was sent, so the session after the restart came from what the app had stored.
  expect(services.requests('POST /api/auth/login')).toEqual([])

  // Stopped before the restart, so the app has to start without its service. The stored login must
  // be kept, not taken for a signed-out account.
  await services.stop()
  await journey.restart()
  expect(await account()).toMatchObject({
    status: 'recovery-needed',
    message: '暂时无法连接账户服务，登录信息已保留。',
  })
  await services.resume()
  await ask('recoverConnection')
  expect(await account()).toMatchObject({ status: 'signed-in' })

  // The window has settled and asks nothing more, so it is the long polls that find out.
  const polls = () => services.requests(/drive\/changes/).length
  // Counted before the restart: a higher number afterwards proves that the restarted app is
  // polling before its sessions are ended.
  const pollsBefore = polls()
  await journey.restart()
  await journey.control('button', /安娜/).waitFor()
  await expect.poll(polls).toBeGreaterThan(pollsBefore)
  services.endSessions(services.office.accounts.findByPhone(phone))
  await expect.poll(account).toMatchObject({ status: 'signed-out' })
  await journey.control('button', '登录').waitFor()

  // This phone already asked for a code when registering, so the service's clock is moved on
  // before it asks again.
  services.advanceClock(60_000)
  await ask('passwordRecovery', { action: 'sms', phone })
  await ask('passwordRecovery', { action: 'reset', phone, code: services.codeFor(phone), new_password: 'a-second-one' })
  // newcomer still holds the first password, which must stop working once the reset is done.
  expect(await refusal(ask('login', newcomer))).toMatch(/^PASSWORD_INCORRECT/)
  expect(await ask('login', { phone, password: 'a-second-one' })).toMatchObject({
    status: 'signed-in',
    nickname: '安娜',
  })

  expect(await ask('logout')).not.toHaveProperty('message')
  await journey.restart()
  expect(await account()).toMatchObject({ status: 'signed-out' })
  // Checked last, when both passwords and the phone number have passed through the app.
  expect(journey.installation.output).not.toMatch(/a-first-password|a-second-one|13700000007/)
})

test('models are listed, and changes arrive as they happen, also after an outage', async () => {
  const journey = await startJourney()
  const { services } = journey
  const { ask, account } = bridgeOf(journey)
  const heard: BusinessChangesEvent[] = []
  // Has to exist before the next statement, which names `hear` inside the page. Events of other
  // domains are dropped.
  await journey.page.exposeFunction(
    'hear',
    (event: BusinessChangesEvent) => event.domain === 'drive' && heard.push(event),
  )
  await journey.page.evaluate('void desktop.onBusinessChanges(hear)')
  // An event without a page adds no ids, so a mere change of online state does not disturb the
  // list.
  const changed = () => heard.flatMap(event => event.page?.items ?? []).map(item => item.entity_id)

  await ask('login', { phone: services.trial.phone, password: services.trial.password })
  const { models, defaultModel } = await ask('modelCatalog')
  expect(models.map(model => model.id)).toContain(defaultModel)

  // A poll is held for 20 seconds, which is longer than this test waits: the change itself must end it.
  await expect.poll(() => services.requests(/drive\/changes/).length).toBe(2)
  services.publishChange('drive', { entity_id: 'first' })
  await expect.poll(changed).toEqual(['first'])

  await services.stop()
  // The outage must be noticed before the service resumes, or it could pass without being tested.
  await expect.poll(() => heard.at(-1)?.online).toBe(false)
  await services.resume()
  services.publishChange('drive', { entity_id: 'second' })
  // The exact list also shows that 'first' is not delivered a second time after the outage.
  await expect.poll(changed).toEqual(['first', 'second'])
  expect((await account()).status).toBe('signed-in')
  expect(services.refusals).toEqual([])
})

test('each refusal comes in the user’s words', async () => {
  const journey = await startJourney()
  const { services } = journey
  const { ask, refusal } = bridgeOf(journey)
  const { phone, password } = services.trial
  // Uses the trial account unless a field is given; later spreads win, so `{ password: 'wrong' }`
  // keeps the right phone.
  const login = (given: object = {}) => refusal(ask('login', { phone, password, ...given }))
  const agreed = { agreements_accepted: true, agreement_versions: await ask('registrationAgreements') }
  const register = (given: object) => refusal(ask('register', { ...newcomer, ...agreed, code: '000000', ...given }))

  expect(await login({ phone: '12' })).toBe('INVALID_INPUT 请填写有效的手机号和密码。')
  expect(await login(newcomer)).toBe('ACCOUNT_NOT_REGISTERED 该手机号尚未注册，请先注册。')
  expect(await register({ phone })).toBe('ACCOUNT_ALREADY_REGISTERED 该手机号已注册，请登录或找回密码。')
  // Comes before any code is requested for this phone, which is what makes the code missing rather
  // than wrong.
  expect(await register({})).toBe('OTP_EXPIRED_OR_MISSING 验证码已失效，请重新获取。')

  await ask('registrationCode', { phone: newcomer.phone })
  const code = services.codeFor(newcomer.phone)
  // Picks a code that cannot be the real one: if that happens to be 000000, the guess is 111111.
  const wrong = { code: code === '000000' ? '111111' : '000000' }
  expect(await refusal(ask('registrationCode', { phone: newcomer.phone }))).toBe('BUSY 验证码请求已提交，请稍后再试。')
  // The code is right here and the invitation is not. This refusal leaves the code in force, since
  // the wrong tries below are still told OTP_INVALID.
  expect(await register({ code, referral_code: 'abcd2345' })).toBe(
    'AUTH_FAILED 邀请码无效或已停用，请核对后重试，或清空邀请码继续注册。#',
  )
  for (let tries = 0; tries < 4; tries++) expect(await register(wrong)).toBe('OTP_INVALID 验证码不正确，请重新输入。')
  expect(await register(wrong)).toBe('OTP_ATTEMPTS_EXHAUSTED 验证码尝试次数已达上限，请重新获取。')

  // The logins above used other phones, so this account starts with all its tries: four count down
  // from 4 to 1 and the fifth locks it.
  for (const left of [4, 3, 2, 1]) {
    expect(await login({ password: 'wrong' })).toBe(
      `PASSWORD_INCORRECT 密码不正确，请重新输入或找回密码。还可尝试 ${left} 次。`,
    )
  }
  expect(await login({ password: 'wrong' })).toBe('ACCOUNT_LOCKED 密码尝试次数已达上限，请 15 分钟后重试，或找回密码。')
  services.office.accounts.setDisabled(services.trial.id, true)
  // The password is right and the account was just locked, so this shows that being disabled is
  // reported ahead of the lock.
  expect(await login()).toBe('ACCOUNT_DISABLED 该账号已停用，请联系支持。')

  // The account stays disabled throughout, so a fault that failed to apply would show up as
  // ACCOUNT_DISABLED. Texts ending in `#` carried a diagnostic number; the 422 with a code of its
  // own does not.
  for (const [fault, text] of [
    [faults.answerWith(422, { code: 'AUTH_INPUT_INVALID' }), 'AUTH_INPUT_INVALID 请检查手机号、验证码和密码格式。'],
    [faults.answerWith(503), 'ACCOUNT_UNAVAILABLE 账户服务暂时不可用，请稍后重试。#'],
    [faults.answerWith(426), 'UPDATE_REQUIRED 当前客户端版本过低，请更新到最新版本后再登录。#'],
    [faults.answerWith(307, {}, { location: '/' }), 'REDIRECT_REFUSED 账户服务发生了不允许的重定向，请联系支持。#'],
    [faults.wrongContentType(), 'INVALID_SERVICE 账户接口响应无法识别。#'],
    [faults.dropRequest(), 'CONNECTION_RESET 账户服务连接中断，请稍后重试。#'],
    [faults.answerWith(429), 'RATE_LIMITED 请求过于频繁，请等待服务端重试时间后再试。#'],
  ] as const) {
    services.faults.next('POST /api/auth/login', fault)
    expect(await login()).toBe(text)
  }
  await services.stop()
  expect(await refusal(ask('avatarLibrary'))).toBe('NETWORK_UNAVAILABLE 暂时无法连接账户服务，请稍后重试。#')
})
