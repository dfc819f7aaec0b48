/*
 * Checks how the account's requests deal with refusals, oversized bodies, bad arguments and broken
 * transfers. Most tests sign in a test account, script one answer through `answered`, and compare
 * the failure as a single string of code and message. Tables run the same check over many
 * operations, so a new operation mostly needs a new row. Two tests use a started server instead of
 * a scripted one, because they depend on a connection that breaks or stalls.
 */
import { setTimeout } from 'node:timers/promises'
import { describe, expect, test, vi } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { GiB, KiB, MiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { json as reply } from '../../../services/http/reply.ts'
import { collectGarbage } from '../../../tests/support/machine/collect-garbage.ts'
import { startModelEndpoint } from '../../../tests/support/services/model-endpoint.ts'
import { faults, startServices } from '../../../tests/support/services.ts'
import { anAccount, anna, aSignedInAccount, failureOf, hex32, type TestAccount, tokenOf } from '../account.fixture.ts'
import type { ChunkConsumer } from '../http/service-answer.ts'
import { type Operation, type OperationName, operationNames, operations } from '../operations.fixture.ts'
import { endlessBody, json, networkFailure, type Responder } from '../scripted-service.fixture.ts'
import { planMigrationRequest } from './plan-migration-request.ts'
import { remoteControlRequest } from './remote-control-request.ts'

/**
 * Its controller is out of reach, so this signal never aborts; it serves calls that demand one.
 */
const { signal } = new AbortController()
const ignore: ChunkConsumer = () => {}
const client = { platform: 'linux', architecture: 'x64', channel: 'beta', version: '0.1.0' }

/**
 * Signs in first and then scripts the answer for the route of the one operation. The result is
 * returned as a promise inside an object: returned bare, it would be awaited here, and a test
 * could not look at the account or the service apart from it.
 */
async function answered(name: OperationName, responder: Responder, consume = ignore) {
  const made = await aSignedInAccount()
  const operation: Operation = operations[name]
  made.service.on(operation.sends, responder)
  return { ...made, result: operation.run(made, consume) }
}

const failureWith = async (name: OperationName, responder: Responder) =>
  failureOf((await answered(name, responder)).result)

describe('answers that are no success', () => {
  // The body is valid JSON, so the content type is the only reason left to refuse it.
  const html = () => new Response('{}', { headers: { 'content-type': 'text/html' } })
  // Five bytes under a header that announces six, as when a download is cut off.
  const shortened = () => new Response('12345', { headers: { 'content-length': '6' } })

  // Each row names the operation, its answer and the expected failure. The upload row is tight:
  // four MiB of letters exceed the limit just by the two quotes that JSON puts around them, and
  // without those the limit would not be passed.
  test.each<[OperationName, Responder, string]>([
    ['sendTelemetry', () => json(500), 'TELEMETRY_UNAVAILABLE 统计上报暂不可用。'],
    ['sendActivityEvents', () => new Response('<html>'), 'NOTICE_CONTRACT 公告服务返回了无法识别的响应。'],
    ['remoteControlRequest', () => json(409, { detail: '设备已停用' }), 'REMOTE_DEVICE_409 设备已停用'],
    ['remoteControlRequest', () => new Response('<html>', { status: 502 }), 'REMOTE_DEVICE_502 设备连接暂不可用。'],
    ['remoteControlRequest', () => new Response(''), 'INVALID_SERVICE 设备连接返回无效。'],
    ['planMigrationRequest', () => json(409, { detail: { code: 'TAKEN' } }), 'TAKEN 迁移回执尚未确认，请重试核对。'],
    ['planMigrationRequest', () => json(500), 'PLAN_MIGRATION_FAILED 迁移回执尚未确认，请重试核对。'],
    ['clientAnnouncements', () => networkFailure(), 'NOTICE_UNAVAILABLE 公告暂时无法获取。'],
    ['clientAnnouncementEvent', () => json(404), 'NOTICE_UNAVAILABLE 公告回执暂时无法提交。'],
    ['clientAnnouncementEvent', () => new Response(''), 'NOTICE_UNAVAILABLE 公告服务返回了空响应。'],
    ['watchAnnouncementChanges', () => ({ revision: hex32 + hex32 }), 'NOTICE_CONTRACT 公告监听响应无效。'],
    ['watchAvatarChanges', () => json(503), 'AVATAR_SYNC_UNAVAILABLE 头像同步暂时不可用。'],
    ['collaborationRequest', () => json(404), 'COLLABORATION_FORBIDDEN 研究群不存在或当前账户已无访问权限。'],
    ['collaborationRequest', () => json(409), 'COLLABORATION_UNAVAILABLE 协作请求未确认，请稍后重试。'],
    ['collaborationRequest', html, 'COLLABORATION_CONTRACT 协作服务响应无法识别。'],
    ['collaborationFileTransfer', shortened, 'FILE_INCOMPLETE 文件下载不完整，请重试。'],
    ['libraryRequest', html, 'LIBRARY_CONTRACT 资源库返回了无法识别的响应。'],
    [
      'libraryContent',
      () => new Response('', { headers: { 'content-length': `${20 * MiB + 1}` } }),
      'PREVIEW_LIMIT 资源预览最多支持 20 MiB。',
    ],
    ['assetTransferRequest', shortened, 'RESOURCE_TRANSFER 下载不完整。'],
    ['sandboxRequest', () => json(402), 'SANDBOX_REJECTED 沙盒请求未成功，请核对输入、余额或服务状态。'],
    ['sandboxRequest', () => json(404), 'SANDBOX_REJECTED 沙盒内容不存在或没有访问权限。'],
    ['sandboxRequest', () => json(503), 'SANDBOX_UNAVAILABLE 沙盒请求未成功，请核对输入、余额或服务状态。'],
    ['sandboxRequest', html, 'SANDBOX_CONTRACT 沙盒响应无法识别。'],
    ['sandboxUpload', () => json(200, 'x'.repeat(4 * MiB)), 'SANDBOX_LIMIT 上传响应过大。'],
    ['sandboxDownload', shortened, 'SANDBOX_DOWNLOAD 下载长度不一致，未保存结果。'],
  ])('%s, case %#', async (name, responder, failure) => {
    expect(await failureWith(name, responder)).toBe(failure)
  })

  // The limits repeat those in the code, in bytes; the 12 MiB of the upload are three bytes for
  // each of its 4 Mi characters. The host and migration requests have no code for size: an
  // oversized body counts there as one without JSON, hence INVALID_SERVICE and
  // PLAN_MIGRATION_FAILED.
  test.each<[OperationName, limitBytes: number, code: string]>([
    ['gatewayModels', 8 * MiB, 'MODEL_UNAVAILABLE'],
    ['sendObservations', 64 * KiB, 'NOTICE_LIMIT'],
    ['remoteControlRequest', 16 * MiB, 'INVALID_SERVICE'],
    ['planMigrationRequest', 8 * MiB, 'PLAN_MIGRATION_FAILED'],
    ['clientAnnouncements', 4 * MiB, 'NOTICE_LIMIT'],
    ['watchAnnouncementChanges', 4 * KiB, 'NOTICE_LIMIT'],
    ['collaborationRequest', 4 * MiB, 'COLLABORATION_LIMIT'],
    ['collaborationFileTransfer', GiB, 'FILE_LIMIT'],
    ['libraryRequest', 8 * MiB, 'LIBRARY_LIMIT'],
    ['libraryContent', 20 * MiB, 'PREVIEW_LIMIT'],
    ['assetTransferRequest', GiB, 'RESOURCE_LIMIT'],
    ['sandboxRequest', 4 * MiB, 'SANDBOX_LIMIT'],
    ['sandboxRawRequest', 20 * MiB, 'SANDBOX_LIMIT'],
    ['sandboxAssetFingerprint', 100 * MiB, 'SANDBOX_LIMIT'],
    ['sandboxUpload', 12 * MiB, 'SANDBOX_LIMIT'],
    ['sandboxDownload', GiB, 'SANDBOX_LIMIT'],
  ])('%s lets go of an endless body after %i bytes', async (name, limitBytes, code) => {
    const { state, response } = endlessBody()
    // The space closes the code, so that a longer code with the same beginning doesn't match.
    expect(await failureWith(name, () => response)).toMatch(new RegExp(`^${code} `))
    expect(state.isReleased).toBe(true)
    // More than the limit must have been sent, or the operation gave up too early. Less than one
    // MiB beyond it shows that reading stopped soon after.
    expect(state.sentBytes - limitBytes).toBeGreaterThan(0)
    expect(state.sentBytes - limitBytes).toBeLessThan(MiB)
  })

  test('401 signs the user out for some requests only, and its body is let go of by all', async () => {
    const signingOut: string[] = []
    // Each operation gets an account of its own, since one that signs the user out would spoil the
    // next.
    for (const name of operationNames) {
      // The body never ends, so an operation that decides by the status alone must still let go of
      // it, or the connection would stay busy.
      const { state, response } = endlessBody(401)
      const { result, account } = await answered(name, () => response)
      await failureOf(result)
      expect(state.isReleased, name).toBe(true)
      if (account.state().status !== 'signed-in') signingOut.push(name)
    }
    // The order is that of `operationNames`. The notice and report requests are missing on
    // purpose: a 401 there is a failure of the request and leaves the user signed in.
    expect(signingOut).toEqual([
      'businessRequest',
      'rename',
      'sharingRequest',
      'answerFeedbackRequest',
      'collaborationRequest',
      'assetTransferRequest',
      'sandboxRequest',
      'sandboxRawRequest',
    ])
  })

  // Null differs from a failure here: it tells the caller that there is nothing to poll, where an
  // error would suggest trying again.
  test.each([404, 405, 501])('a service that answers a long poll with %i has no such feed', async status => {
    for (const name of ['watchAnnouncementChanges', 'watchAvatarChanges'] as const) {
      expect(await (await answered(name, () => json(status))).result).toBeNull()
    }
  })
})

// Each row breaks one rule of its operation. Some are close to valid: a name of 501 characters is
// one too long, 101 events are one too many, and a credential of 32 digits is half of the 64 that
// are required.
test.each<[(made: TestAccount) => Promise<unknown>, string]>([
  [made => made.libraryRequests.assetTransferRequest('/v1/assets/0/content', { signal }), '无效资源传输。'],
  [made => made.libraryRequests.assetTransferRequest('/v1/assets/1/content?x=1', { signal }), '无效资源传输。'],
  [made => made.libraryRequests.libraryRequest('/../../auth/me?'), '无效的资源库请求。'],
  [made => made.libraryRequests.libraryContent(1.5), '无效的资源。'],
  [made => made.collaborationRequests.collaborationRequest('/friends'), '无效的协作请求。'],
  [made => made.collaborationRequests.collaborationRequest('/research-groups', 'POST', {}, 'key'), '无效的协作请求。'],
  [
    made => made.collaborationRequests.collaborationFileTransfer('/auth/me', { revision: 1, signal, consume: ignore }),
    '无效的协作文件下载。',
  ],
  [made => made.sandboxRequests.sandboxRequest('/sandbox/jobs'), '无效的沙盒请求。'],
  [made => made.sandboxRequests.sandboxRawRequest('/projects'), '无效的沙盒请求。'],
  [made => made.sandboxRequests.sandboxDownload('..', 'a', ignore, () => {}), '无效产物。'],
  [made => made.sandboxRequests.sandboxUpload('x'.repeat(501), new Uint8Array()), '上传上限为 100 MiB。'],
  [made => remoteControlRequest(made.account, `/hosts/${'A'.repeat(36)}/claim`, {}), '无效设备请求。'],
  [made => planMigrationRequest(made.account, { id: hex32, body: {}, credential: hex32 }), 'INVALID_INPUT'],
  [
    made =>
      made.noticeRequests.clientAnnouncementEvent({
        ...client,
        eventId: 'e',
        revision: 1,
        eventType: 'read',
        clientVersion: '1',
        announcementId: '..',
      }),
    '无效的公告。',
  ],
  [made => made.reportRequests.sendTelemetry([], 'another-account'), '账户已变更。'],
  [made => made.reportRequests.sendTelemetry(Array(101).fill({}), made.account.accountKey()), '账户已变更。'],
  [made => made.reportRequests.sendObservations([], 'another-account'), '账户已变更。'],
])('call %# is refused before anything is sent', async (call, message) => {
  const made = await aSignedInAccount()
  // The expected text is matched against the message alone. The migration request throws a plain
  // error whose message is its code, which is why that row expects INVALID_INPUT.
  await expect(call(made)).rejects.toThrow(message)
  // Refusing isn't enough: a request that had already left would show up here, even if the call
  // failed afterwards.
  expect(made.service.sent).toEqual([])
})

describe('transfers', () => {
  test('a download is handed over whole, and an error page never is', async () => {
    const taken: Uint8Array[] = []
    // `void` discards the new length that `push` returns, so that the consumer returns nothing.
    const consume = (chunk: Uint8Array) => void taken.push(chunk)
    const headers = { 'content-length': '4', 'content-disposition': 'attachment' }

    // This transfer resolves with the status of a refusal instead of rejecting, so the consumer's
    // empty list is what proves that the error page was not passed on as file content.
    const missing = await answered('assetTransferRequest', () => json(404), consume)
    expect(await missing.result).toMatchObject({ status: 404, contentType: 'application/json' })
    expect(taken).toEqual([])
    // Four bytes are announced and four arrive, so the length check passes and the size is
    // reported along with the disposition.
    const file = await answered('collaborationFileTransfer', () => new Response('ACGT', { headers }), consume)
    expect(await file.result).toEqual({ size: 4, disposition: 'attachment' })
    expect(Buffer.concat(taken).toString()).toBe('ACGT')
  })

  test('a consumer that fails ends the download with its own error', async () => {
    // The body has no end of its own, so the download can finish only through the failing consumer
    // or the limit.
    const { state, response } = endlessBody()
    const { result } = await answered(
      'sandboxDownload',
      () => response,
      () => Promise.reject(new Error('disk full')),
    )
    // The consumer's error must come out unchanged, and not as the general failure of a download.
    await expect(result).rejects.toThrow('disk full')
    expect(state.isReleased).toBe(true)
  })

  test('a download whose connection breaks is incomplete', async () => {
    // Here a connection really breaks off, whereas the scripted case in the table above ends
    // normally with too few bytes. Both must give the same failure.
    const services = await startServices()
    const { signInDesk, sandboxRequests } = anAccount({
      service: { environment: 'develop', origin: services.origin },
      network: undefined,
    })
    await signInDesk.login(services.trial)
    // The fault is set after the login and matched by `sandbox`, so that the login itself is left
    // alone.
    services.faults.next(/sandbox/, (_, signal, clock) =>
      faults.cutAfter(2)(async () => reply({ sequence: 'ACGT' }), signal, clock),
    )
    const download = sandboxRequests.sandboxDownload('job-1', 'result', ignore, () => {})
    expect(await failureOf(download)).toBe('SANDBOX_DOWNLOAD 下载长度不一致，未保存结果。')
  })

  test('an input is known by its size and digest', async () => {
    const { result } = await answered('sandboxAssetFingerprint', () => new Response('ACGT'))
    // The expected digest comes from a separate helper over the whole text, which checks the
    // hashing by chunks.
    expect(await result).toEqual({ size: 4, sha256: sha256Hex('ACGT') })
  })
})

describe('reports and credentials', () => {
  test('a refused batch of observations says when to try again, within an hour', async () => {
    // The header asks for 7200 seconds, which is 7,200,000 milliseconds, and is cut to one hour.
    // The status 413 must survive, as the queue decides by it.
    const { result } = await answered('sendObservations', () => json(413, {}, { 'retry-after': '7200' }))
    await expect(result).rejects.toMatchObject({
      code: 'DIAGNOSTICS_UNAVAILABLE',
      status: 413,
      retryAfterMs: 3_600_000,
    })
  })

  test('only a configuration of our revision names events', async () => {
    const { answer } = operations.observationCapabilities
    const named = async (config: object) => (await answered('observationCapabilities', () => config)).result
    // The unchanged configuration comes first, to show that the empty lists below are due to the
    // one altered field.
    expect(await named(answer)).toEqual(['app.start'])
    // A missing service, another revision and a switched-off feature all lead to an empty list and
    // none to an error.
    for (const other of [json(404), { ...answer, schema_revision: 1 }, { ...answer, enabled: false }]) {
      expect(await named(other)).toEqual([])
    }
  })

  test('what is anonymous carries no token, and outlasts a change of account', async () => {
    const { reportRequests, noticeRequests, service, account } = await aSignedInAccount()
    service.on('GET', () => ({}))
    // The account is cancelled while the batch is under way, so a batch tied to the account would
    // fail at this point.
    service.on('POST', () => {
      account.cancelRestore()
      return {}
    })
    await reportRequests.observationCapabilities()
    await noticeRequests.clientReleasePolicy({ ...client, appId: 'virelo', installationId: 'i' })
    await reportRequests.sendObservations([{}])
    // One entry for each of the three calls, in order, and none of them with a token.
    expect(service.sent.map(request => request.token)).toEqual([undefined, undefined, undefined])
  })

  test('the release policy is asked for while signed out', async () => {
    // This account is never signed in, so the request would fail earlier if it required a session.
    // The 429 also has a text of its own, which shows that the answer was reached.
    const { noticeRequests, service } = anAccount()
    service.on('GET', () => json(429))
    const policy = noticeRequests.clientReleasePolicy({ ...client, appId: 'virelo', installationId: 'i' })
    expect(await failureOf(policy)).toBe('NOTICE_UNAVAILABLE 版本策略请求过于频繁，请稍后重试。')
  })

  test('a host’s own headers can’t replace the token', async () => {
    const { account, service } = await aSignedInAccount()
    service.on('POST', () => ({}))
    // The caller tries to set both headers; the token must win over the first, while the second is
    // passed on as given.
    await remoteControlRequest(account, '/hosts/register', {}, { authorization: 'x', 'X-VRD-Host-Token': 'h' })
    expect(service.sent[0]?.token).toBe(tokenOf(anna))
    expect(service.sent[0]?.headers.get('X-VRD-Host-Token')).toBe('h')
  })

  test('a migration is acknowledged with the host token', async () => {
    const { account, service } = await aSignedInAccount()
    // Two runs of 32 digits make the 64 that a credential must have.
    const credential = hex32 + hex32
    service.on('POST', () => ({}))
    await planMigrationRequest(account, { id: hex32, body: {}, credential, isHostToken: true })
    // A given id selects the path for acknowledging, and `isHostToken` selects the header that
    // carries the credential.
    expect(service.sentTo('POST').map(({ path, headers }) => [path, headers.get('X-VRD-Host-Token')])).toEqual([
      [`/api/plans/v1/migrations/${hex32}/ack`, credential],
    ])
  })
})

test('a request that is given up ends though its answer has stalled, also after a garbage collection', async () => {
  // The server sends its headers and then nothing, so the client is left waiting for a body that
  // never comes.
  const { origin, received } = await startModelEndpoint(response => response.flushHeaders())
  // No sign-in is needed, because a batch without an account key goes out anonymously.
  const { reportRequests } = anAccount({ service: { environment: 'develop', origin }, network: undefined })
  const givingUp = new AbortController()
  const sending = failureOf(reportRequests.sendObservations([], undefined, givingUp.signal))
  await vi.waitFor(() => expect(received).toHaveLength(1))
  // `received` proves only that the request arrived; the pause gives the headers time to reach the
  // client, so that it is the reading of the body that stalls.
  await setTimeout(100)
  // If nothing but weak references held the link between the caller's signal and the request, it
  // could be collected here, and the abort below would go unheard.
  await collectGarbage()
  // The reason given to `abort` must come out as the failure itself, and not wrapped in a
  // diagnostics error.
  givingUp.abort(new DesktopError('CANCELLED', '已取消。'))
  expect(await sending).toBe('CANCELLED 已取消。')
})
