import { expect, test } from 'vitest'
import { systemClock } from '../../../lib/pure/clock.ts'
import { anAccount, anna, collectObservations, failureOf, origin, ownTheClock } from '../account.fixture.ts'
import { ServiceConnection } from '../http/service-connection.ts'
import { endlessBody, json, networkFailure, type Responder, silence } from '../scripted-service.fixture.ts'
import { AuthTransport } from './auth-transport.ts'

function ask(route: string, responder: Responder): Promise<string> {
  const { service, authTransport, account } = anAccount()
  service.on('', responder)
  return failureOf(authTransport.json(route, { signal: account.signal }))
}

const html = (status: number) => new Response('<html>', { status, headers: { 'content-type': 'text/html' } })
const failed = 'AUTH_FAILED 账户验证未通过，请检查输入或稍后重试。#'
const unrecognised = 'INVALID_SERVICE 账户接口响应无法识别。#'
const unavailable = 'ACCOUNT_UNAVAILABLE 账户服务暂时不可用，请稍后重试。#'

test.each<[route: string, status: number, body: unknown, failure: string]>([
  [
    'login',
    400,
    { code: 'PASSWORD_INCORRECT', remaining_attempts: 3 },
    'PASSWORD_INCORRECT 密码不正确，请重新输入或找回密码。还可尝试 3 次。',
  ],
  [
    'login',
    400,
    { code: 'PASSWORD_INCORRECT', remaining_attempts: 5 },
    'PASSWORD_INCORRECT 密码不正确，请重新输入或找回密码。',
  ],
  ['login', 401, { code: 'PASSWORD_INCORRECT' }, failed],
  [
    'login',
    423,
    { detail: { code: 'ACCOUNT_LOCKED', retry_after_seconds: 61 } },
    'ACCOUNT_LOCKED 密码尝试次数已达上限，请 2 分钟后重试，或找回密码。',
  ],
  [
    'login',
    401,
    { detail: '手机号或密码错误，还有 2 次尝试机会' },
    'PASSWORD_INCORRECT 手机号或密码错误，还有 2 次尝试机会',
  ],
  ['login', 403, { detail: '账号已停用，请联系支持' }, 'AUTH_FAILED 账号已停用，请联系支持#'],
  ['login', 400, { detail: '请致电 12345 解锁' }, failed],
  ['login', 400, { code: 'constructor' }, failed],
  ['login', 400, { detail: { code: 'REFERRAL_CODE_INVALID' } }, failed],
  [
    'register',
    400,
    { detail: { code: 'REFERRAL_ACCOUNT_INELIGIBLE' } },
    'AUTH_FAILED 此账号不能参加邀请奖励，请清空邀请码继续注册。#',
  ],
  ['login', 426, {}, 'UPDATE_REQUIRED 当前客户端版本过低，请更新到最新版本后再登录。#'],
  ['login', 503, { code: 'PASSWORD_INCORRECT' }, unavailable],
  ['login', 302, {}, 'REDIRECT_REFUSED 账户服务发生了不允许的重定向，请联系支持。#'],
  ['login', 200, { access_token: '' }, unrecognised],
  ['login', 200, { access_token: 'x'.repeat(16_385) }, unrecognised],
  ['send-sms', 200, [], unrecognised],
  ['me', 200, { phone: 138, nickname: '' }, unrecognised],
  ['me', 403, { code: 'ACCOUNT_DISABLED' }, 'SESSION_INVALID 登录已失效，请重新登录。#'],
  ['me', 404, { code: 'ACCOUNT_NOT_REGISTERED' }, unavailable],
])('%s answered %i, case %#', async (route, status, body, failure) => {
  expect(await ask(`/auth/${route}`, () => json(status, body))).toBe(failure)
})

test.each<[string, Responder, string]>([
  ['a page in place of JSON', () => html(400), 'INVALID_SERVICE'],
  ['a gateway’s error page', () => html(502), 'ACCOUNT_UNAVAILABLE'],
  ['a body without end', () => endlessBody().response, 'INVALID_SERVICE'],
  ['a reset', () => networkFailure({ code: 'ECONNRESET' }), 'CONNECTION_RESET'],
  ['a closed socket', () => networkFailure({ code: 'UND_ERR_SOCKET' }), 'CONNECTION_RESET'],
  ['no connection in time', () => networkFailure({ code: 'UND_ERR_CONNECT_TIMEOUT' }), 'NETWORK_TIMEOUT'],
  ['an unknown host', () => networkFailure({ code: 'ENOTFOUND' }), 'NETWORK_UNAVAILABLE'],
])('%s', async (_, responder, code) => {
  expect(await ask('/auth/login', responder)).toMatch(new RegExp(`^${code} .*#$`))
})

test.each([
  ['/auth/me', 12_000],
  ['/auth/login', 15_000],
])('%s is given up after %i ms', async (route, timeoutMs) => {
  const pass = ownTheClock()
  let failure = 'waiting'
  void ask(route, silence).then(text => (failure = text))
  await pass(timeoutMs - 1)
  expect(failure).toBe('waiting')
  await pass(1)
  expect(failure).toBe('NETWORK_TIMEOUT 账户服务响应超时，请稍后重试。#')
})

test('a redirect from the retired plain origin asks for an update', async () => {
  const connection = new ServiceConnection('http://services.example', async () =>
    networkFailure(new Error('unexpected redirect')),
  )
  const service = { environment: 'develop', origin }
  const transport = new AuthTransport({ connection, service, version: '0.1.0', clock: systemClock })
  const asked = transport.json('/auth/login', { signal: new AbortController().signal })
  await expect(asked).rejects.toMatchObject({ code: 'UPDATE_REQUIRED' })
})

test.each([
  [undefined, 60_000],
  ['soon', 60_000],
  ['0', 1000],
  ['90', 90_000],
  ['Tue, 01 Jan 2030 00:00:30 GMT', 30_000],
  ['Mon, 01 Jan 2001 00:00:00 GMT', 1000],
])('told to retry after %j, both code routes rest for %i ms and the others don’t', async (retryAfter, restMs) => {
  const pass = ownTheClock()
  const { service, authTransport, account, signInDesk } = anAccount()
  const post = (route: string) => failureOf(authTransport.json(route, { body: {}, signal: account.signal }))
  service.on('POST /api/auth/send-', () => ({}))
  service.once('POST /api/auth/send-sms', () => json(429, {}, retryAfter ? { 'retry-after': retryAfter } : {}))

  expect(await post('/auth/send-sms')).toMatch(/^RATE_LIMITED/)
  await pass(restMs - 1)
  await signInDesk.login(anna)
  expect(await post('/auth/send-reset-sms')).toMatch(/^RATE_LIMITED/)
  expect(service.sentTo('POST /api/auth/send-')).toHaveLength(1)
  await pass(1)
  expect(await post('/auth/send-reset-sms')).toBe('no failure')
})

test.each([
  ['0.1.0-beta.20', '0.1.0-beta.20'],
  ['0.1.0-beta.100', '0.1.0-beta.100'],
  ['v0.1.0+build.7', '0.1.0'],
  ['not a version', null],
])('version %s signs in', async (version, header) => {
  const { service, signInDesk } = anAccount({ version })
  await signInDesk.login(anna)
  expect(service.sent[0]?.headers.get('X-VRD-Client-Version')).toBe(header)
})

test('a version below the floor can read the legal documents, and sends no password', async () => {
  const { service, signInDesk, registrationMaterials } = anAccount({ version: '0.1.0-beta.19' })
  service.on('GET /api/v1/legal', () => ({ title: '隐私政策', version: '1', content_markdown: '…' }))
  expect(await failureOf(signInDesk.login(anna))).toMatch(/^UPDATE_REQUIRED/)
  expect(service.sent).toEqual([])
  await expect(registrationMaterials.registrationDocument('privacy')).resolves.toMatchObject({ title: '隐私政策' })
})

test('a sign-in leaves its four stages in the diagnostics, and nothing that the user typed', async () => {
  const observations = collectObservations()
  const { signInDesk, authTransport } = anAccount()
  await signInDesk.login(anna)
  expect(authTransport.diagnostics().map(({ stage, route, category }) => `${stage} ${route} ${category}`)).toEqual([
    'auth_submit login OK',
    'auth_response_read login OK',
    'profile_fetch profile OK',
    'credential_store credential OK',
  ])
  expect(observations.map(event => event.event_name)).toEqual([
    'auth.submit',
    'auth.result',
    'auth.profile',
    'auth.credentials',
  ])
  expect(JSON.stringify([authTransport.diagnostics(), observations])).not.toMatch(/13800000001|annas-password/)
})

test('a request that the account’s change cuts off is no error of ours, and can be found by its number', async () => {
  const observations = collectObservations()
  const { service, signInDesk, account } = anAccount()
  service.on('POST /api/auth/login', silence)
  const signingIn = signInDesk.login(anna)
  account.cancelRestore()

  const requestId = service.sent[0]?.headers.get('X-Request-ID')
  await expect(signingIn).rejects.toMatchObject({
    code: 'CANCELLED',
    message: `登录已取消。 诊断编号：${requestId}`,
    details: { diagnostic: { request_id: requestId, module: 'account', reason_code: 'CANCELLED' } },
  })
  expect(observations).toMatchObject([
    { level: 'info', result: 'cancelled', report_id: requestId, attributes: { cancel_reason: 'account_changed' } },
  ])
})
