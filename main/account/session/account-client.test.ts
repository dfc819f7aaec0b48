/*
 * Runs the account client through its public calls and judges it from outside: by the state it
 * reports, the credential in `store.held` and the requests in `service.sent`. Most tests build a
 * fresh account, bend one route of the scripted service or one method of the store, then act and
 * look. Responders set with `once` apply to a single request, so a later step in the same test
 * meets a healthy service again. Tests about deadlines take over the clock before they create the
 * account, and move it with `pass`.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import {
  anAccount,
  anna,
  aSignedInAccount,
  boris,
  failureOf,
  origin,
  ownTheClock,
  tokenOf,
} from '../account.fixture.ts'
import { json, networkFailure, type Responder, silence } from '../scripted-service.fixture.ts'

const profile = 'GET /api/auth/me'
/**
 * Has the shape that the client itself writes, so it serves both as the saved credential at the
 * start and as the expected content after a sign-in.
 */
const stored = { origin, token: tokenOf(anna) }
/**
 * The throw happens inside the scripted async `fetch`, so the client sees a rejected promise, as
 * in a real outage.
 */
const offline: Responder = () => networkFailure()

describe('restoring', () => {
  test('a saved session is signed in once the service has confirmed it', async () => {
    const { account } = anAccount({ stored })
    await account.restore()
    // Revision 1 because the client begins at generation 0 and `restore` opens one new session.
    // The nickname ends in the last digit of the token.
    expect(account.state()).toEqual({
      status: 'signed-in',
      environment: 'develop',
      localDevelopment: false,
      revision: 1,
      nickname: '用户1',
    })
    expect(account.accountKey()).toMatch(/^[a-f0-9]{64}$/)
  })

  // The record is checked before its token reaches the session, which is why no request goes out
  // even for a well-formed token of another origin.
  test.each([
    ['another origin', { ...stored, origin: 'https://other.example' }],
    ['an empty token', { origin, token: '' }],
    ['too long a token', { origin, token: 'x'.repeat(16_385) }],
    ['no record', 'text'],
  ])('a credential with %s is removed without being sent', async (_, unusable) => {
    const { account, store, service } = anAccount({ stored: unusable })
    await account.restore()
    expect(account.state().status).toBe('signed-out')
    expect(store.held).toBeUndefined()
    expect(service.sent).toEqual([])
  })

  // Only a transient failure is retryable, and only a disowned token costs the saved credential.
  // An update demand or a malformed profile therefore keeps the file but offers no retry.
  test.each<[string, Responder, message: string, retryable: boolean, kept: boolean]>([
    ['is unreachable', offline, '暂时无法连接账户服务，登录信息已保留。', true, true],
    ['fails', () => json(500), '暂时无法连接账户服务，登录信息已保留。', true, true],
    ['wants an update', () => json(426), '当前客户端版本过低', false, true],
    ['names no phone number', () => ({ phone: '?', nickname: '' }), '登录恢复暂不可用。会话仍保留', false, true],
    ['disowns the token', () => json(401), '登录已失效，请重新登录。', false, false],
  ])('when the service %s', async (_, responder, message, retryable, kept) => {
    const { account, store, service } = anAccount({ stored })
    service.on(profile, responder)
    await account.restore()
    expect(account.state()).toMatchObject({ status: 'recovery-needed', message: expect.stringContaining(message) })
    // The state leaves this field out when it is false.
    expect(account.state().connectionRetryable ?? false).toBe(retryable)
    expect(store.held !== undefined).toBe(kept)
    // `accountKey` throws synchronously, so it has to be called inside a function for `failureOf`
    // to catch it.
    expect(await failureOf(() => account.accountKey())).toBe('LOGIN_REQUIRED 请先登录 Virelo。')
  })

  test('a credential that can’t be unsealed is kept', async () => {
    const { account, store } = anAccount({ stored })
    store.read = () => Promise.reject(new Error('bad tag'))
    await account.restore()
    expect(account.state().status).toBe('recovery-needed')
    expect(store.held).toEqual(stored)
  })

  test('the connection comes back under the same revision', async () => {
    const { account, service } = anAccount({ stored })
    service.once(profile, offline)
    await account.restore()
    // Both calls share one run: the failed request of `restore` plus one here makes two, where
    // separate runs would make three. Recovery stays in the same session, so the revision doesn't
    // move.
    await Promise.all([account.recoverConnection(), account.recoverConnection()])
    expect(account.state()).toMatchObject({ status: 'signed-in', revision: 1 })
    expect(account.state()).not.toHaveProperty('connectionRetryable')
    expect(service.sentTo(profile)).toHaveLength(2)
  })

  test('a pause keeps the credential, and a late answer doesn’t undo it', async () => {
    const { account, service, store } = anAccount({ stored })
    service.once(profile, () => {
      // Pausing in the middle of the request opens a new session. The 401 then belongs to one that
      // has ended, so it may neither clear the store nor replace the message about the pause.
      account.cancelRestore()
      return json(401)
    })
    await account.restore()
    expect(account.state().message).toContain('登录恢复已暂停')
    expect(store.held).toEqual(stored)
    await account.restore()
    expect(account.state().status).toBe('signed-in')
  })
})

describe('checking the session', () => {
  test('a check is good for 30 seconds where a cached one will do, and callers share one request', async () => {
    const pass = ownTheClock()
    const { account, service } = await aSignedInAccount()
    // The limit is exclusive: at 29,999 ms the cached check still counts, and at 30,000 ms it
    // doesn't. The last call, without `allowCached`, asks again although the session has just been
    // confirmed.
    await pass(29_999)
    await account.requireSession({ allowCached: true })
    expect(service.sent).toHaveLength(0)
    await pass(1)
    await Promise.all([1, 2, 3].map(() => account.requireSession({ allowCached: true })))
    expect(service.sent).toHaveLength(1)
    await account.requireSession()
    expect(service.sent).toHaveLength(2)
  })

  test('an answer about another account ends the session, and doesn’t lead into that account’s folders', async () => {
    const { account, service } = await aSignedInAccount()
    // The key of this profile differs from the one the session holds, and the comparison comes
    // before the profile is adopted.
    service.on(profile, () => ({ phone: boris.phone, nickname: 'Boris' }))
    expect(await failureOf(account.requireSession())).toMatch(/^SESSION_INVALID/)
    expect(account.state().status).toBe('signed-out')
    expect(account.findAccountKey()).toBeUndefined()
  })

  test('an outage leaves the user signed in, and a refusal signs them out', async () => {
    const { account, service, store } = await aSignedInAccount()
    service.once(profile, offline)
    expect(await failureOf(account.requireSession())).toMatch(/^NETWORK_UNAVAILABLE/)
    expect(account.state()).toMatchObject({ status: 'signed-in', connectionRetryable: true })

    service.once(profile, () => json(403))
    expect(await failureOf(account.requireSession())).toMatch(/^SESSION_INVALID/)
    expect(account.state().status).toBe('signed-out')
    expect(store.held).toBeUndefined()
    // The refusal has taken the token, so this call fails before any request, with a longer text
    // than `accountKey` gives.
    expect(await failureOf(account.requireSession())).toBe('LOGIN_REQUIRED 请先登录 Virelo，再使用研究和共享功能。')
  })

  test('a key that isn’t derived from the phone number never names a folder', async () => {
    const { account, signInDesk, store } = anAccount()
    // This failure isn't `SESSION_INVALID`, so the sign-in stays pending; cancelling discards it
    // even when the expectation fails.
    onTestFinished(() => account.cancelRestore())
    store.accountNamespace = async () => '../elsewhere'
    expect(await failureOf(signInDesk.login(anna))).toBe('INVALID_SERVICE 本地账号目录不符合约定。')
  })
})

describe('a sign-in that breaks off after the password', () => {
  // The login succeeds and the profile request after it fails, which leaves a token that is held
  // in memory but neither verified nor saved.
  async function aBrokenSignIn(responder = offline) {
    const made = anAccount()
    made.service.once(profile, responder)
    await failureOf(made.signInDesk.login(anna))
    return made
  }

  // `recoverConnection` resumes within the same session, while `restore` opens a new one and
  // prefers the pending token to the store.
  test.each(['recoverConnection', 'restore'] as const)('is finished by %s without the password', async finish => {
    const { account, service, store } = await aBrokenSignIn()
    expect(account.state()).toMatchObject({
      status: 'recovery-needed',
      pendingAuthentication: true,
      connectionRetryable: true,
      message: '登录验证已完成，账户资料暂时无法读取。连接恢复后会继续，无需重新输入密码。',
    })
    // The token is saved only after the profile has been read.
    expect(store.held).toBeUndefined()
    await account[finish]()
    expect(account.state().status).toBe('signed-in')
    expect(store.held).toEqual(stored)
    expect(service.sentTo('POST /api/auth/login')).toHaveLength(1)
  })

  test('is dropped when the service disowns the new token', async () => {
    const { account } = await aBrokenSignIn(() => json(401))
    expect(account.state()).not.toHaveProperty('pendingAuthentication')
  })

  test('stays pending when the token can’t be saved', async () => {
    const { account, signInDesk, store } = anAccount()
    // Only the first write fails, so the later `restore` can save the same pending token.
    vi.spyOn(store, 'write').mockRejectedValueOnce(new Error('disk full'))
    expect(await failureOf(signInDesk.login(anna))).toBe('CREDENTIAL_STORE 登录凭证暂时无法保存，请检查系统安全存储。#')
    expect(account.state()).toMatchObject({ status: 'recovery-needed', pendingAuthentication: true })
    await account.restore()
    expect(account.state().status).toBe('signed-in')
  })

  test('runs out after five minutes, and doesn’t fall back to the account from before', async () => {
    const pass = ownTheClock()
    const { account, store } = await aBrokenSignIn()
    // A valid credential of somebody else: `restore` must report the expiry before it even reads
    // the store, or Boris would be signed in.
    store.held = { origin, token: tokenOf(boris) }
    await pass(300_000)
    await account.restore()
    expect(account.state()).toMatchObject({ status: 'recovery-needed', message: '临时登录验证已过期，请重新登录。' })
    expect(account.state()).not.toHaveProperty('pendingAuthentication')
  })

  test('takes its token back out of the file when it is cancelled during the write', async () => {
    const { account, signInDesk, store } = anAccount()
    const write = store.write
    store.write = credential => {
      // Cancels after the check that precedes the write, so only the check after it can notice and
      // clear the store.
      account.cancelRestore()
      return write(credential)
    }
    expect(await failureOf(signInDesk.login(anna))).toBe('CANCELLED 登录已取消。#')
    expect(store.held).toBeUndefined()
  })
})

describe('signing out', () => {
  test('is complete on this computer before the service is told, with the old token', async () => {
    const { account, service, store } = await aSignedInAccount()
    const told = deferred<unknown[]>()
    // Takes its record when the request arrives, so it shows what already held at that moment, not
    // what holds once `logout` returns.
    service.on('POST /api/auth/logout', ({ token }) => {
      told.resolve([token, account.state().status, store.held])
      return {}
    })
    expect(await account.logout()).not.toHaveProperty('message')
    expect(await told.promise).toEqual([tokenOf(anna), 'signed-out', undefined])
  })

  test.each([offline, silence, () => json(500)])(
    'says once that the service didn’t confirm it, case %#',
    async responder => {
      const pass = ownTheClock()
      const { account, service } = await aSignedInAccount()
      service.on('POST /api/auth/logout', responder)
      // The clock has to move while `logout` waits, since a silent service is given up only after
      // 8000 ms. The message is in the returned state alone, so asking again doesn't repeat it.
      const [state] = await Promise.all([account.logout(), pass(8000)])
      expect(state).toMatchObject({ status: 'signed-out', message: '本机已退出；服务端注销未确认。' })
      expect(account.state()).not.toHaveProperty('message')
    },
  )
})

test('the enterprise edition has a local identity and never speaks to the services', async () => {
  // A usable credential is supplied on purpose: this edition must ignore it, and revision 0 shows
  // that `restore` opened no session.
  const { account, service, noticeRequests } = anAccount({ enterprise: true, stored })
  await account.restore()
  await account.requireLocalSession()
  expect(account.state()).toEqual({ status: 'signed-out', localOnly: true, environment: 'develop', revision: 0 })
  expect(account.accountKey()).toBe('enterprise-local')
  expect(await failureOf(account.requireSession())).toMatch(/^FEATURE_UNAVAILABLE/)
  const client = { appId: '', installationId: '', platform: '', architecture: '', channel: '', version: '' }
  expect(await failureOf(noticeRequests.clientReleasePolicy(client))).toBe('NOTICE_UNAVAILABLE 版本策略暂时无法获取。')
  expect(service.sent).toEqual([])
})
