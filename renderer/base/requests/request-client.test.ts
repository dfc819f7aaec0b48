/*
 * Exercises the request client through its public entry point, with a fake desktop that records
 * what reaches each channel. The tests compare those records with what the caller gets back: what
 * is sent and under which account, how refusals are worded, and what cancelling does. Uploads to
 * the library use a channel of their own and are checked step by step. The rest covers
 * desktopFetch, service paths and the retry rules.
 */
import { describe, expect, test, vi } from 'vitest'
import { serviceEnvironment } from '../../../common/build.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { StandingDesktop, signedIn, signedOut } from '../../shell/desktop.fixture.ts'
import { aPageOn, aReply, pass } from '../page.fixture.ts'
import {
  DesktopRequestClient as client,
  collaborationQueryRetryDelay,
  DesktopRequestError,
  desktopFetch,
  isRequestCancelled,
  normalizeServicePath,
  retryCountRegistry,
  shouldRetryCollaborationQuery,
} from './index.ts'

/**
 * Signs in under revision 7 and gives the same reply to each business request. The records are
 * read on each call of sent, so it can be asked again after further requests.
 */
function aService(reply = aReply({ fine: true })) {
  const fake = new StandingDesktop({ account: signedIn(7) }).answer('vrd:business-request', () => reply)
  return { fake, sent: () => fake.asked('vrd:business-request'), ...aPageOn(fake) }
}

describe('a request', () => {
  test('is pinned to the account, with its query, key, time-out and retry count', async () => {
    const { sent } = aService()
    const { signal } = new AbortController()
    // The retry count is looked up by the signal, so the put below, which has none, reports 0.
    retryCountRegistry.set(signal, 2)
    // Zero and false are values and stay in the query, while undefined and null are left out. The
    // rest is appended to the query that the path already has.
    const params = { zero: 0, no: false, absent: undefined, empty: null, text: 'a b&c' }
    expect(await client.get('/v1/things?first=1', { params, timeout: 500, signal })).toEqual({ fine: true })
    // The put names a time-out as well, but the request expected for it carries none.
    await client.put('/v1/things', { a: 1 }, { timeout: 500, headers: { 'Idempotency-Key': 'once' } })

    expect(sent()).toMatchObject([
      {
        path: '/v1/things?first=1&zero=0&no=false&text=a+b%26c',
        revision: 7,
        timeoutMs: 500,
        context: { retryCount: 2 },
      },
      { method: 'PUT', body: { a: 1 }, key: 'once', timeoutMs: undefined, context: { retryCount: 0 } },
    ])
    expect(sent()[0]?.requestId).not.toBe(sent()[1]?.requestId)
  })

  test('carries a form in its order, and answers text or a blob when that is what came or was asked for', async () => {
    const { sent } = aService(aReply('plain'))
    const form = new FormData()
    form.append('file', new File(['ab'], 'a.png', { type: 'image/png' }))
    form.append('note', 'hello')
    expect(await client.post('/api/v1/assets/upload', form)).toBe('plain')
    // The file arrives as plain bytes, 97 and 98 for 'ab', next to its name and type.
    expect(sent()[0]?.form).toEqual([
      { name: 'file', bytes: new Uint8Array([97, 98]), filename: 'a.png', type: 'image/png' },
      { name: 'note', value: 'hello' },
    ])
    // The blob takes its type from the reply's content type.
    const blob = await client.get('/v1/file', { responseType: 'blob' })
    expect(blob.type).toBe('text/plain')
    expect(await blob.text()).toBe('plain')
  })

  test('is not sent for another account, or for none; signing in needs none', async () => {
    const { fake, sent, raised } = aService()
    await expect(client.get('/auth/me', { revision: 6 })).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
    fake.changeAccount(signedOut())
    await expect(client.get('/auth/login')).rejects.toMatchObject({ code: 'LOGIN_REQUIRED', message: '请先登录。' })
    // Signing in goes over a channel of its own, which is why it works while signed out and leaves
    // the list of business requests empty.
    fake.answer('vrd:login', () => signedIn(9))
    expect(await client.post('/auth/login', { phone: '1', password: '2' })).toMatchObject({ accountRevision: 9 })
    expect(sent()).toEqual([])
    expect(raised('vrd:account-changed')).toEqual([])
  })

  // The three codes that concern the session are announced to the other views; a time-out says
  // nothing about the account and stays with its caller.
  test.each([
    ['SESSION_INVALID', 1],
    ['SESSION_CHANGED', 1],
    ['LOGIN_REQUIRED', 1],
    ['NETWORK_TIMEOUT', 0],
  ])('refused with %s tells the other views %i times', async (code, times) => {
    const { fake, sent, raised } = aService()
    fake.refuse('vrd:business-request', code, '不行。')
    const error = await client.delete('/v1/thing').catch(failure => failure)
    expect(error).toMatchObject({ code, message: '不行。', requestId: sent()[0]?.requestId })
    expect(raised('vrd:account-changed')).toHaveLength(times)
  })

  // The order of preference is the detail's message, a detail that is itself text, then the outer
  // message. An empty detail falls through to the outer message, but a detail object without a
  // message leads to the general wording.
  test.each([
    [{ detail: { message: '太长了' }, message: '别的' }, '太长了'],
    [{ detail: '没有权限' }, '没有权限'],
    [{ detail: '', message: '稍后再试' }, '稍后再试'],
    [{ detail: { code: 'X' }, message: '别的' }, '请求失败（422）'],
    ['<html>', '请求失败（422）'],
  ])('answered 422 with %j says %s', async (data, message) => {
    aService(aReply(data, { status: 422, retryAfterMs: 3000, serviceRequestId: 'theirs' }))
    // Although a blob was asked for, the refusal's data is still decoded, so its message can be
    // shown. The request id is the service's own here.
    await expect(client.get('/v1/thing', { responseType: 'blob' })).rejects.toMatchObject({
      message,
      code: 'HTTP_422',
      response: { status: 422, data },
      retryAfterMs: 3000,
      requestId: 'theirs',
    })
  })

  // Broken JSON matters only in a success. A 502 keeps the message for its status, and an empty
  // 204 is no failure at all.
  test.each([
    [200, '{"a":', '服务返回的内容无法识别，请稍后重试。'],
    [502, '<html>', '请求失败（502）'],
    [204, '', undefined],
  ])('answered %i with %j under the name of JSON fails with %s', async (status, text, message) => {
    aService(aReply(text, { status, contentType: 'application/json' }))
    const failure = await client.delete('/v1/thing').then(() => undefined, messageOf)
    expect(failure).toBe(message)
  })

  test('that is called off is cancelled in the main process, and its answer is dropped', async () => {
    const { fake, sent } = aService()
    // Holds the answer back, so that the abort falls between sending and answering.
    const held = fake.hold('vrd:business-request')
    const abort = new AbortController()
    const outcome = client.get('/v1/slow', { signal: abort.signal }).catch(isRequestCancelled)
    await pass()
    abort.abort()
    // Answers after the abort: the caller must still see a cancellation, not this reply.
    held[0]?.resolve(aReply({}))
    expect(await outcome).toBe(true)
    expect(fake.asked('vrd:cancel-business-request')).toEqual([{ requestId: sent()[0]?.requestId, revision: 7 }])
  })
})

describe('an upload to the library', () => {
  // Each step gets both a ticket and a reply, and onChunk lets a test act in the middle of the
  // transfer.
  function anUpload(sizeBytes: number, onChunk = () => {}) {
    const service = aService()
    service.fake.answer('vrd:resource-transfer', ({ kind }) => {
      if (kind === 'chunk') onChunk()
      return { token: 'ticket', reply: aReply({ id: 5 }) }
    })
    const form = new FormData()
    form.append('file', new File([new Uint8Array(sizeBytes)], 'reads.fastq'))
    const transfers = () => service.fake.asked('vrd:resource-transfer')
    // Shortens a chunk to its offset and length, so 1048576+1 is a single byte after the first
    // MiB.
    const steps = () =>
      transfers().map(step => (step.kind === 'chunk' ? `${step.offset}+${step.bytes.length}` : step.kind))
    return { ...service, form, transfers, steps }
  }

  // An empty file sends no chunk, exactly one MiB sends one, and a byte more needs a second.
  test.each([
    [0, []],
    [MiB, [`0+${MiB}`]],
    [MiB + 1, [`0+${MiB}`, `${MiB}+1`]],
  ])('of %i bytes goes slice by slice', async (size, chunks) => {
    const { form, steps, transfers, raised } = anUpload(size)
    expect(await client.post('/v1/assets/upload', form, { params: { folder_id: 12 } })).toEqual({ id: 5 })
    // A completed upload ends with a cancel as well.
    expect(steps()).toEqual(['begin', ...chunks, 'upload', 'cancel'])
    expect(transfers()[0]).toMatchObject({ size, folderId: 12, revision: 7 })
    // Skips one progress report per chunk. What remains is the wait for the server and then null,
    // which is the last report.
    expect(raised('vrd:resource-progress').slice(chunks.length)).toEqual([
      { name: 'reads.fastq', phase: '正在上传，等待服务器确认', percent: 100 },
      null,
    ])
  })

  test('that is called off stops at once and is discarded', async () => {
    const abort = new AbortController()
    // The abort comes during the first of three slices, so the other two must never be sent.
    const { form, steps, raised } = anUpload(3 * MiB, () => abort.abort())
    const upload = client.post('/v1/assets/upload', form, { signal: abort.signal })
    expect(await upload.catch(isRequestCancelled)).toBe(true)
    // One cancel more than after a completed upload.
    expect(steps()).toEqual(['begin', `0+${MiB}`, 'cancel', 'cancel'])
    expect(raised('vrd:resource-progress').at(-1)).toBeNull()
  })

  test('without a receipt is not reported as done, and a mistyped folder is not the top folder', async () => {
    const { fake, form, transfers } = anUpload(1)
    // A ticket without a reply leaves the result open, so the upload must reject.
    fake.answer('vrd:resource-transfer', () => ({ token: 'ticket' }))
    await expect(client.post('/v1/assets/upload?folder_id=x', form)).rejects.toThrow('上传结果未确认')
    // NaN keeps the bad id apart from an absent one, which would stand for the top folder.
    expect(transfers()[0]).toMatchObject({ folderId: Number.NaN })
  })
})

test('desktopFetch answers any status as a response, and takes only JSON text', async () => {
  const { fake, sent } = aService(aReply({ detail: '没有' }, { status: 404 }))
  const response = await desktopFetch('/v1/thing', { method: 'POST', body: '{"a":1}' })
  expect(response.status).toBe(404)
  expect(await response.json()).toEqual({ detail: '没有' })
  expect(sent()[0]?.body).toEqual({ a: 1 })
  fake.answer('vrd:business-request', () => aReply('', { status: 204 }))
  expect((await desktopFetch('/v1/thing')).body).toBeNull()
  await expect(desktopFetch('/v1/thing', { body: { a: 1 } })).rejects.toMatchObject({ code: 'INVALID_INPUT' })
})

/**
 * Taken from the build's own settings, so the rows hold for whichever service it points to.
 */
const { host } = new URL(serviceEnvironment.origin)

// An address on the service's host loses its origin and fragment but keeps its query, and /api is
// put in front only once. Another host's address comes back unchanged.
test.each([
  [undefined, ''],
  [' /auth/avatar ', '/api/auth/avatar'],
  ['/api/auth/avatar', '/api/auth/avatar'],
  [`https://${host}/auth/avatar?v=1#top`, '/api/auth/avatar?v=1'],
  [`http://${host}/api/v1/a`, '/api/v1/a'],
  ['https://elsewhere.example/auth/avatar', 'https://elsewhere.example/auth/avatar'],
])('the service path of %j is %j', (address, path) => {
  expect(normalizeServicePath(address)).toBe(path)
})

const answered = (status: number, retryAfterMs?: number) =>
  new DesktopRequestError('', `HTTP_${status}`, { status, data: '' }, retryAfterMs)

// The number counts earlier failures: a 500 after one is tried again, after two it is given up.
// Refusals, a changed account and cancellations aren't retried even the first time.
test.each([
  ['a server failure', answered(500), 1, true],
  ['a third failure', answered(500), 2, false],
  ['a refusal', answered(404), 0, false],
  ['a change of account', new DesktopRequestError('', 'SESSION_CHANGED'), 0, false],
  ['a cancellation', AbortSignal.abort().reason, 0, false],
])('a query is retried, or not, after %s', (_, error, earlierFailures, retried) => {
  expect(shouldRetryCollaborationQuery(earlierFailures, error)).toBe(retried)
})

test('retries back off up to ten seconds, unless the service asks for longer', () => {
  // Fixes the random part of the delay, so the exact figures can be compared.
  const half = vi.fn(() => 0.5)
  expect([0, 1, 9].map(n => collaborationQueryRetryDelay(n, answered(500), half))).toEqual([1250, 2500, 10_000])
  // The service's 30 seconds win over the limit of ten.
  expect(collaborationQueryRetryDelay(0, answered(503, 30_000), half)).toBe(30_000)
})
