/*
 * Tests the service layer from the wording of failures to the sending of composed messages. The
 * paging tests feed a checkpoint with prepared answers, while the others run the real calls
 * against a faked page and look at the results or at the keys that were sent. The last cases cover
 * how times are shown.
 */
import { expect, test } from 'vitest'
import { aMessage } from '../../../common/collaboration/records.fixture.ts'
import { DesktopRequestError } from '../../base/index.ts'
import { aReply } from '../../base/page.fixture.ts'
import { aMessengerPage } from '../messenger-page.fixture.ts'
import { formatCollaborationTime } from '../parts/times.ts'
import { CollaborationApi } from './collaboration-api.ts'
import { collaborationErrorText, failedActionText } from './failures.ts'
import { PagingCheckpoint } from './paging-checkpoint.ts'
import { type ComposedMessage, sendComposedMessage } from './send-composed-message.ts'

/**
 * Puts the detail where the service's answers carry it, under `data`, and gives the error a code
 * such as HTTP_403.
 */
const refusal = (status: number, detail?: unknown) =>
  new DesktopRequestError('', `HTTP_${status}`, { status, data: { detail } })

// The 403 has a message of its own, which must lose to the fixed sentence. The 422 shows that a
// message is trimmed, and the plain error, which has no answer from the service, gets the
// fallback.
test.each([
  [refusal(403, { message: '不是成员' }), '无权访问此资源，请确认成员权限。'],
  [refusal(409, { code: 'VIRCONNECT_MESSAGE_RECALL_EXPIRED' }), '消息发送已超过 10 分钟，无法撤回。'],
  [refusal(504, { code: 'VIRCONNECT_TIMEOUT' }), '协作服务响应超时，正在重试。'],
  [refusal(502, '网关'), '连接暂时中断，正在重试。'],
  [refusal(422, { message: ' 名称过长 ' }), '名称过长'],
  [new Error('Invalid type'), '加载失败'],
])('a failure is worded for the user (%#)', (error, text) => {
  expect(collaborationErrorText(error, '加载失败')).toBe(text)
})

// The same 502 that reads as a retry in the test above must give the fallback here, while a 403
// keeps its sentence.
test('an outage tells that the user’s action has failed, and promises no retry of it', () => {
  expect(failedActionText(refusal(502, '网关'), '撤回失败')).toBe('撤回失败')
  expect(failedActionText(refusal(429), '撤回失败')).toBe('请求过于频繁，请稍后再试。')
  expect(failedActionText(refusal(403), '撤回失败')).toBe('无权访问此资源，请确认成员权限。')
})

test('a refresh with a stale cursor, or one that leads nowhere, starts its pages again, and the last page moves the watermark', async () => {
  const checkpoint = new PagingCheckpoint()
  const asked: unknown[] = []
  const stale = refusal(400, { code: 'VIRCONNECT_PAGINATION_CURSOR_INVALID' })
  // Each load takes the next answer, and an error among them is thrown. A refresh that starts
  // again by itself uses up two answers.
  const refresh = (...answers: object[]) =>
    checkpoint.refresh(async ({ updatedAfter, cursor }) => {
      // Notes the position of each load, which shows afterwards where every try began.
      asked.push([updatedAfter, cursor])
      const answer = answers.shift()
      if (answer instanceof Error) throw answer
      return { items: [], ...answer }
    }, new AbortController().signal)

  checkpoint.reset('monday')
  await refresh({ has_more: true, next_cursor: 'c' })
  // The stale cursor 'c' leads to a second load from the first page, still with 'monday'. That
  // page is the last one, so its watermark 'friday' takes over.
  await refresh(stale, { watermark: 'friday' })
  // With no cursor there is nothing to start again from, so the same error must come through after
  // a single load.
  await expect(refresh(stale)).rejects.toBe(stale)
  await refresh({ has_more: true, next_cursor: 'd' })
  // The answer to cursor 'd' names 'd' again. This must fail, and the next refresh must ask with a
  // null cursor.
  await expect(refresh({ has_more: true, next_cursor: 'd' })).rejects.toThrow('分页没有前进')
  await refresh({})
  expect(asked).toEqual([
    ['monday', null],
    ['monday', 'c'],
    ['monday', null],
    ['friday', null],
    ['friday', null],
    ['friday', 'd'],
    ['friday', null],
  ])
})

// The unknown part 'poll' is dropped from message 1, and message 2 is dropped whole for its null
// time. Message 3 has to arrive untouched.
test('a message from a newer application shows the parts that are known, and one that can’t be read costs no other', async () => {
  const text = { kind: 'text' as const, text: '看' }
  const newer = { ...aMessage(1), composition: { parts: [{ kind: 'poll' }, text] } }
  await aMessengerPage(() => aReply({ items: [newer, { ...aMessage(2), created_at: null }, aMessage(3)] }))
  const { items } = await CollaborationApi.directMessages('thread', {})
  expect(items).toEqual([aMessage(1, { composition: { parts: [text] } }), aMessage(3)])
})

test('a composed message that is sent again uploads nothing twice and keeps its key', async () => {
  // The final post fails with 503 at first, after the upload has already succeeded.
  let status = 503
  const { fake } = await aMessengerPage(({ path }) => {
    if (path.endsWith('/bootstrap')) return aReply({ principal: { id: 'anna' }, friends: [], composed_messages: true })
    return path.endsWith('-files')
      ? aReply({ binding_id: `collab_file_${'a'.repeat(32)}` })
      : aReply(aMessage(1), { status })
  })
  const picture = { kind: 'image', clientId: 'c', index: 1, file: new File(['x'], 'gel.png') } as const
  // Both tries share this object, because the first one leaves the file's binding in it.
  const message: ComposedMessage = { accountRevision: 1, parts: [{ kind: 'text', body: '看' }, picture] }
  const send = () => sendComposedMessage({ kind: 'group', id: 'g' }, message, 'unit')

  await expect(send()).rejects.toMatchObject({ code: 'HTTP_503' })
  status = 200
  expect(await send()).toEqual(aMessage(1))
  // The faked service offers no stickers, so this third try has to stop right after the bootstrap.
  message.parts.push({ kind: 'sticker', sticker: { kind: 'sticker', pack_id: 'p', pack_version: 1, sticker_id: 's' } })
  await expect(send()).rejects.toThrow('VL 表情服务暂未开通，草稿已保留。')
  // Requests without a key, such as the bootstrap, add nothing to this list. One upload and two
  // posts with the same key remain.
  expect(fake.asked('vrd:business-request').flatMap(asked => asked.key ?? [])).toEqual([
    'unit:upload:1',
    'unit',
    'unit',
  ])
})

test('a composed message that is discarded while its files are uploaded reaches nobody', async () => {
  const { fake } = await aMessengerPage(({ path }) =>
    aReply(
      path.endsWith('/bootstrap')
        ? { principal: { id: 'anna' }, friends: [], composed_messages: true }
        : { ...aMessage(1), binding_id: `collab_file_${'a'.repeat(32)}` },
    ),
  )
  const parts = [1, 2].map(index => {
    return { kind: 'image', clientId: `c${index}`, index, file: new File(['x'], 'gel.png') } as const
  })
  // Aborted by the `afterUpload` callback, so the signal falls between the first upload and the
  // second.
  const discarding = new AbortController()
  const send = sendComposedMessage(
    { kind: 'group', id: 'g' },
    { accountRevision: 1, parts },
    'unit',
    async () => discarding.abort(),
    discarding.signal,
  )
  await expect(send).rejects.toThrow()
  // Neither the second upload nor the message itself may have been asked for.
  expect(fake.asked('vrd:business-request').flatMap(asked => asked.key ?? [])).toEqual(['unit:upload:1'])
})

test.each([
  ['2026-03-11T16:05:00Z', '00:05'],
  ['2026-03-11T15:59:00Z', '3月11日 23:59'],
  ['2025-03-12T01:00:00Z', '2025年3月12日 09:00'],
  ['soon', '--'],
])('%s is shown as %s', (time, text) => {
  // Now is 16:00 in Shanghai. 16:05 UTC on the day before is already 00:05 of the same local day,
  // so only the time is shown; 15:59 UTC is 23:59 of the previous one and needs its date.
  const options = { now: Date.parse('2026-03-12T08:00:00Z'), locale: 'zh-CN', timeZone: 'Asia/Shanghai' }
  expect(formatCollaborationTime(time, options)).toBe(text)
})
