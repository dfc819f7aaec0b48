/*
 * Exercises business requests from the call to what the service receives, against a scripted
 * service and, where time matters, a clock the test moves itself. The groups cover what is sent or
 * refused, how answers are read, limits on requests in flight, observations, and the rules for a
 * window's own requests. Failures are compared as one text of code and message. A silent service
 * keeps requests open, so that time-outs and cancellations can be told apart by how they end.
 */
import { describe, expect, test } from 'vitest'
import type { BusinessRequest } from '../../../common/account/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import {
  anAccount,
  anna,
  aSignedInAccount,
  collectObservations,
  failureOf,
  hex32,
  ownTheClock,
  setTheClockBack,
  tokenOf,
} from '../account.fixture.ts'
import { endlessBody, json, networkFailure, silence } from '../scripted-service.fixture.ts'
import { WindowRequests } from './window-requests.ts'

const usage = { method: 'GET', path: '/v1/drive/usage' } as const
const newFolder = { method: 'POST', path: '/v1/drive/folders' } as const

describe('sending', () => {
  test('a request carries the token, its key and its trace, and the reply comes back as it was', async () => {
    const { businessRequests, service } = await aSignedInAccount()
    // A 409 is an answer like any other: the call resolves with it and leaves the judgement to the
    // caller.
    service.on('POST', () => json(409, { detail: '已存在' }, { etag: '"1"', 'x-service-request-id': 'req_12345678' }))
    const request = { path: '/v1/collaboration/friends?a=1', key: 'key-1', body: { a: 1 }, requestId: 'request-1' }
    const reply = await businessRequests.businessRequest({ method: 'POST', ...request })

    // The bytes are turned into text first, so that a difference can be read in the test's output.
    expect({ ...reply, bytes: Buffer.from(reply.bytes).toString() }).toEqual({
      status: 409,
      contentType: 'application/json',
      bytes: '{"detail":"已存在"}',
      etag: '"1"',
      requestId: 'request-1',
      serviceRequestId: 'req_12345678',
    })
    expect(service.sent).toMatchObject([{ path: `/api${request.path}`, token: tokenOf(anna), json: { a: 1 } }])
    // The last pattern is the W3C trace context: version, trace id, parent id and flags, where 01
    // means sampled.
    expect(Object.fromEntries(service.sent[0]?.headers ?? [])).toMatchObject({
      'idempotency-key': 'key-1',
      'x-request-id': 'request-1',
      'x-vl-collaboration-accept': 'composed-message-v2',
      traceparent: expect.stringMatching(/^00-[a-f0-9]{32}-[a-f0-9]{16}-01$/),
    })
  })

  test('a form keeps its order, names and types', async () => {
    const { businessRequests, service } = await aSignedInAccount()
    const form = [
      { name: 'file', bytes: new Uint8Array([1, 2]), filename: '数据.csv' },
      { name: 'note', value: '你好' },
    ]
    // The body is there to show that a form wins over it: only the two parts of the form may
    // arrive.
    await businessRequests.businessRequest({ method: 'POST', path: '/v1/drive/uploads', form, body: { ignored: true } })
    // `Response` parses the multipart body that was sent. A file without a type of its own comes
    // out as `application/octet-stream`.
    expect([...(await new Response(service.sent[0]?.body).formData())]).toMatchObject([
      ['file', { name: '数据.csv', size: 2, type: 'application/octet-stream' }],
      ['note', '你好'],
    ])
  })

  // Each row spoils one thing in a request that is otherwise fine. `short-7` has seven characters,
  // one too few; 99 ms is one below the least time-out; and a signed-in account here has revision
  // 1, so 0 is out of date.
  test.each<[Partial<BusinessRequest>, string]>([
    [{ requestId: 'short-7' }, 'INVALID_INPUT 无效请求标识。'],
    [{ requestId: 'with_underscore' }, 'INVALID_INPUT 无效请求标识。'],
    [{ timeoutMs: 99 }, 'INVALID_INPUT 无效读取超时。'],
    [{ timeoutMs: 1000, method: 'POST' }, 'INVALID_INPUT 无效读取超时。'],
    [{ context: { retryCount: -1, visible: true, online: true } }, 'INVALID_INPUT 无效诊断上下文。'],
    [{ revision: 0 }, 'SESSION_CHANGED 账户已变更，请重新操作。'],
    [{ path: '/auth/logout' }, 'INVALID_INPUT 不支持的业务接口。'],
  ])('%j is refused without a trace', async (fault, failure) => {
    const { businessRequests, service } = await aSignedInAccount()
    expect(await failureOf(businessRequests.businessRequest({ ...usage, ...fault }))).toBe(failure)
    // Refused means both not sent and not remembered, so a malformed request can't push real ones
    // out of the diagnostics.
    expect(service.sent).toEqual([])
    expect(businessRequests.manager.diagnostics()).toEqual([])
  })

  test('nothing is sent while nobody is signed in', async () => {
    expect(await failureOf(anAccount().businessRequests.businessRequest(usage))).toBe(
      'LOGIN_REQUIRED 请先登录 Virelo。',
    )
  })
})

describe('answers', () => {
  // Seconds become milliseconds, with a cap of five minutes: 3600 s would be 3,600,000 ms and is
  // cut to 300,000. A date in the past means no wait, and text that is neither gives no value at
  // all.
  test.each([
    ['120', 120_000],
    ['3600', 300_000],
    ['Mon, 01 Jan 2001 00:00:00 GMT', 0],
    ['soon', undefined],
  ])('retry-after %s', async (header, retryAfterMs) => {
    const { businessRequests, service } = await aSignedInAccount()
    service.on('GET', () => json(429, {}, { 'retry-after': header }))
    expect((await businessRequests.businessRequest(usage)).retryAfterMs).toBe(retryAfterMs)
  })

  test('JSON is cut off at 8 MiB, where a file of that size isn’t', async () => {
    const { businessRequests, service } = await aSignedInAccount()
    const endless = endlessBody()
    service.once('GET', () => endless.response)
    expect(await failureOf(businessRequests.businessRequest(usage))).toBe(
      'BUSINESS_LIMIT 文件或响应超过桌面端读取限制。',
    )
    // Failing isn't enough: the stream has to be let go too, and the reading must stop soon after
    // the limit and not go on to the end.
    expect(endless.state.isReleased).toBe(true)
    expect(endless.state.sentBytes).toBeLessThan(9 * MiB)

    // One byte more than the limit for JSON, yet it arrives whole, because this response doesn't
    // claim to be JSON.
    service.once('GET', () => new Response(new Uint8Array(8 * MiB + 1)))
    expect((await businessRequests.businessRequest(usage)).bytes).toHaveLength(8 * MiB + 1)
  })

  test('a broken connection leaves a write unconfirmed', async () => {
    const { businessRequests, service } = await aSignedInAccount()
    service.on('', () => networkFailure())
    // A read can simply be repeated. After a write nobody knows whether the service carried it
    // out, so the texts below say that instead.
    expect(await failureOf(businessRequests.businessRequest(usage))).toBe('NETWORK_UNAVAILABLE 连接暂时中断，请重试。')
    const thread = '/v1/collaboration/direct-conversations/direct_thread_1'
    const textAfter = (path: string) => failureOf(businessRequests.businessRequest({ method: 'POST', path }))
    expect(await textAfter(newFolder.path)).toContain('操作结果尚未确认')
    // Sending a message has its own advice, to retry that same message. The read cursor of the
    // same conversation gets the general text, so the conversation's path alone doesn't decide.
    expect(await textAfter(`${thread}/messages`)).toContain('再重试同一条消息')
    expect(await textAfter(`${thread}/read-cursor`)).toContain('操作结果尚未确认')
  })

  test('401 signs the user out and ends every other request', async () => {
    const { businessRequests, service, account, store } = await aSignedInAccount()
    service.on('POST', silence)
    service.on('GET', () => json(401))
    // Left waiting on purpose: it has to be in flight when the 401 arrives.
    const other = failureOf(businessRequests.businessRequest(newFolder))

    // The request that met the 401 reports the lost login, while the other one reports the change
    // of account that followed from it.
    expect(await failureOf(businessRequests.businessRequest(usage))).toBe('SESSION_INVALID 登录已失效，请重新登录。')
    expect(await other).toBe('SESSION_CHANGED 账户已变更。')
    expect(account.state().status).toBe('signed-out')
    // Signing out raises the generation from 1 to 2, so whatever still holds the old revision is
    // out of date.
    expect(account.generation).toBe(2)
    expect(store.held).toBeUndefined()
  })

  test('a new nickname is taken from the service’s answer', async () => {
    const { businessRequests, service, account } = await aSignedInAccount()
    const rename = (answer: Response) => {
      service.once('POST', () => answer)
      return businessRequests.businessRequest({
        method: 'POST',
        path: '/auth/update-profile',
        body: { nickname: '安' },
      })
    }
    // Neither a refused change nor a blank name may replace the nickname, even though both answers
    // carry one.
    await rename(json(422, { nickname: '拒绝' }))
    await rename(json(200, { nickname: ' ' }))
    expect(account.state().nickname).toBe('用户1')
    await rename(json(200, { nickname: '安娜' }))
    expect(account.state().nickname).toBe('安娜')

    // A race: the profile is asked for before the rename but answered after it. The late answer
    // still holds the former name and must not overwrite the newer one.
    const olderProfile = deferred<object>()
    service.once('GET /api/auth/me', () => olderProfile.promise)
    // Not awaited here, since it can't end before `olderProfile` is resolved below.
    const checked = account.requireSession()
    await rename(json(200, { nickname: '安妮' }))
    olderProfile.resolve({ id: 1, phone: anna.phone, nickname: '安娜' })
    await checked
    expect(account.state().nickname).toBe('安妮')
  })

  test('a missing avatar isn’t asked for again within a minute, unless one was changed', async () => {
    const pass = ownTheClock()
    const { businessRequests, service } = await aSignedInAccount()
    service.on('', () => json(404, { detail: { code: 'AVATAR_NOT_SET' } }))
    const path = '/v1/collaboration/principals/7/avatar'
    const readsAfter = async (ms: number) => {
      await pass(ms)
      // The caller gets a 404 either way; only the number of requests that reached the service
      // shows whether the answer was remembered.
      expect((await businessRequests.businessRequest({ method: 'GET', path })).status).toBe(404)
      return service.sentTo('GET').length
    }
    expect(await readsAfter(0)).toBe(1)
    // At 59,999 ms the remembered answer still serves. One more millisecond completes the minute,
    // and the service is asked a second time.
    expect(await readsAfter(59_999)).toBe(1)
    expect(await readsAfter(1)).toBe(2)
    // A change to the avatar makes the remembered answer worthless, so the next read goes out
    // without any wait.
    await businessRequests.businessRequest({ method: 'DELETE', path })
    expect(await readsAfter(0)).toBe(3)
    // With the clock set back, the remembered time lies in the future. It must not count as fresh
    // until the clock catches up, so one more read goes out, and its answer is remembered again.
    setTheClockBack()
    expect(await readsAfter(0)).toBe(4)
    expect(await readsAfter(0)).toBe(4)
  })
})

describe('requests in flight', () => {
  async function aSilentService() {
    const made = await aSignedInAccount()
    made.service.on('', silence)
    // Turns the failure into text at once, so a test can start several requests and look at their
    // ends later.
    const send = (request: Partial<BusinessRequest>, owner?: number) =>
      failureOf(made.businessRequests.businessRequest({ ...usage, ...request }, owner))
    return { ...made, send, manager: made.businessRequests.manager }
  }

  // The three sources of a time-out: the default, the request's own choice, and the least time for
  // an upload, which even an empty form gets.
  test.each<[Partial<BusinessRequest>, number]>([
    [{}, 60_000],
    [{ timeoutMs: 100 }, 100],
    [{ ...newFolder, form: [] }, 120_000],
  ])('%j times out after %i ms', async (request, timeoutMs) => {
    const pass = ownTheClock()
    const { send, manager } = await aSilentService()
    const failure = send(request)
    // Stops one millisecond short, where nothing may have ended yet. The next millisecond then
    // pins the limit exactly.
    await pass(timeoutMs - 1)
    expect(manager.diagnostics()).toEqual([])
    await pass(1)
    expect(await failure).toBe('NETWORK_TIMEOUT 连接超时，请重试。')
  })

  test('a large file arrives for as long as it keeps coming, and is sent for as long as a slow line needs', async () => {
    const pass = ownTheClock()
    const { businessRequests, service } = await aSignedInAccount()
    const file = new TransformStream<Uint8Array, Uint8Array>()
    const writer = file.writable.getWriter()
    service.on('GET', () => new Response(file.readable))
    const reply = businessRequests.businessRequest(usage)
    // Each wait is just below the 60,000 ms of a read, but together they make 179,997. The reply
    // survives only because a chunk starts the time anew.
    for (const _chunk of [1, 2, 3]) {
      await pass(59_999)
      await writer.write(new Uint8Array(1))
    }
    await writer.close()
    expect((await reply).bytes).toHaveLength(3)

    service.on('POST', silence)
    const form = [{ name: 'file', filename: 'a', bytes: new Uint8Array(20 * MiB) }]
    const failure = failureOf(businessRequests.businessRequest({ ...newFolder, form }))
    // 20 MiB are 20,971,520 bytes, which at 128 bytes per millisecond take 163,840 ms. That is
    // above the least 120,000, so the size decides here.
    await pass(163_839)
    // The one event is that of the finished download; the upload is still running.
    expect(businessRequests.manager.diagnostics()).toHaveLength(1)
    await pass(1)
    expect(await failure).toContain('NETWORK_TIMEOUT')
  })

  test('an id belongs to its owner, who alone can cancel it, and only under its revision', async () => {
    const { send, manager } = await aSilentService()
    const requestId = 'request-1'
    const mine = send({ requestId }, 1)
    const theirs = send({ requestId }, 2)
    // The same id runs for two owners, but a second use by the same owner is refused while the
    // first is open.
    expect(await send({ requestId }, 1)).toBe('BUSY 请求正在进行。')

    // The wrong revision, so nothing happens. Had it worked, `theirs` would end with `CANCELLED`
    // and not with the closing of its window.
    manager.cancel(requestId, 2, 0)
    manager.cancel(requestId, 1, 1)
    manager.cancelOwner(2)
    expect(await mine).toBe('CANCELLED 请求已取消。')
    expect(await theirs).toBe('NAVIGATION_CANCELLED 窗口已关闭。')
  })

  test('the 129th has to wait, and only the last 200 are remembered', async () => {
    const { send, manager } = await aSilentService()
    // Two full rounds end 256 requests, more than the 200 that are kept. The two refused ones were
    // never admitted and don't count.
    for (const _round of [1, 2]) {
      const running = Array.from({ length: 128 }, () => send({}))
      expect(await send({})).toBe('BUSY 正在处理的请求过多，请稍后重试。')
      manager.cancelAll()
      // Aborted requests hold their places until they have finished. Without this wait the second
      // round could start against a full manager.
      await Promise.all(running)
    }
    expect(manager.diagnostics()).toHaveLength(200)
  })
})

// A known code of the service takes the place of the status, while free text as a code falls back
// to `HTTP_500`. A request id is passed on only in the expected form, so text from an answer
// doesn't slip into the records.
test.each<[status: number, detail: object, observed: object]>([
  [200, {}, { result: 'success', level: 'info', error_code: undefined }],
  [403, {}, { result: 'failed', level: 'warn', error_code: 'HTTP_403' }],
  [404, { code: 'AVATAR_NOT_SET' }, { result: 'success', level: 'info', error_code: 'AVATAR_NOT_SET' }],
  [404, { code: 'VIRCONNECT_BUSY' }, { result: 'failed', level: 'error', error_code: 'VIRCONNECT_BUSY' }],
  [500, { code: '任意文字', request_id: '任意文字' }, { error_code: 'HTTP_500', service_request_id: undefined }],
  [500, { request_id: `virelo_${hex32}` }, { service_request_id: `virelo_${hex32}` }],
])('status %i with %j is observed once, without ids', async (status, detail, observed) => {
  const { businessRequests, service } = await aSignedInAccount()
  const observations = collectObservations()
  service.on('GET', () => json(status, { detail }))
  await businessRequests.businessRequest({ method: 'GET', path: '/v1/collaboration/principals/anna/avatar?q=secret' })
  // The name in the path becomes `:id` and the query is gone.
  const attributes = { endpoint: '/v1/collaboration/principals/:id/avatar', module: 'avatar', http_status: status }
  // `toMatchObject` also compares the length of an array, so a second observation would fail the
  // test.
  expect(observations).toMatchObject([{ event_name: 'network.request.result', ...observed, attributes }])
})

describe('the window’s requests', () => {
  async function aWindow(focused: boolean) {
    const made = await aSignedInAccount()
    // Only the focus varies. The window is visible in both cases, so visibility alone isn't enough
    // to mark messages as read.
    const presence = () => ({ phase: 'running', visible: true, minimized: false, focused }) as const
    made.service.on('', () => ({}))
    return { ...made, window: new WindowRequests(made.account, made.businessRequests, presence) }
  }

  test('mark messages as read only while the user can see them', async () => {
    const path = '/v1/collaboration/direct-conversations/1/read-cursor'
    const { window, service } = await aWindow(false)
    // The second spelling shows that a query doesn't lift the rule.
    for (const spelt of [path, `${path}?a`]) {
      expect(await failureOf(window.send({ method: 'POST', path: spelt }, 1))).toMatch(/^WINDOW_NOT_FOREGROUND/)
    }
    await window.send({ method: 'GET', path }, 1)
    // Only the GET arrived: reading the cursor needs no focus, and the two refused writes were
    // never sent.
    expect(service.sent).toHaveLength(1)
    expect((await (await aWindow(true)).window.send({ method: 'POST', path }, 1)).status).toBe(200)
  })

  test('tell the main process of what succeeded', async () => {
    const { window, service } = await aWindow(true)
    const told: unknown[] = []
    window.events.on('own-avatar-changed', () => told.push('avatar'))
    window.events.on('message-recalled', id => told.push(id))
    const recall = {
      method: 'POST',
      path: `/v1/collaboration/direct-messages/messages/message_${hex32}/recall`,
    } as const

    // The first recall is turned down, so it may not be announced. The same recall succeeds
    // further down.
    service.once('POST', () => json(409))
    await window.send(recall, 1)
    await window.send({ method: 'POST', path: '/api/auth/avatar-selection', body: { avatar_id: 'lab-v1-02' } }, 1)
    await window.send(recall, 1)
    // Two entries for three requests, in the order of their success. The id of the message is the
    // one in the recall's path.
    expect(told).toEqual(['avatar', `message_${hex32}`])
  })
})
