/*
 * Runs the allow-list from outside, through the three functions that return a path to send. Each
 * request is reduced to one string, either the path that goes out or the message of the refusal,
 * and compared with a table. The first group covers what the window may ask, including 5000
 * randomly altered paths; the second covers the sharing and feedback entries, which accept
 * requests the window is refused. The tables sit close to the limits, so a changed bound or a
 * changed order of rules shows up as a wrong string.
 */
import { describe, expect, test } from 'vitest'
import type { BusinessRequest } from '../../../common/account/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { seededRandom } from '../../../tests/support/random.ts'
import { hex32 as id } from '../account.fixture.ts'
import { allowBusinessRequest } from './allow-business-request.ts'
import { answerFeedbackPath } from './answer-feedback.ts'
import { sharingRequestPath } from './sharing.ts'

/** `METHOD path`, and the other fields of the request. */
type Case = [address: string, rest?: object]

/**
 * Upper case on purpose of the rows that use it: item_id is accepted in this form, while the
 * sharing key further down takes it in lower case.
 */
const uuid = '123E4567-E89B-12D3-A456-426614174000'
const computer = `/cloud-computers/v1/computers/${id}`
const delivery = `/v1/collaboration/shares/delivery_${id}`
const operation_id = 'operation-0001'

const bytes = (length: number) => new Uint8Array(length)
/**
 * A valid picture of one byte. The overrides come last, so a row can spoil a single property and
 * leave the others right.
 */
const file = (rest: object = {}) => ({ name: 'file', bytes: bytes(1), filename: 'a.png', type: 'image/png', ...rest })
/**
 * The default value passes both as an operation id and as a project id, so one helper fills
 * upload_id and project_id.
 */
const field = (name: string, value = operation_id) => ({ name, value })
/**
 * A body is measured as JSON, where a string gains two quotes. For 16_385 this gives 16_383
 * letters, which encode to 16_385, one more than a search may carry.
 */
const bodyOfLength = (length: number) => 'x'.repeat(length - '""'.length)
const search = { key: 'f'.repeat(64), body: { query: 'p53' } }
/**
 * A valid submission with text and no attachments. The refused rows change one property each, so
 * the refusal can be put down to that property.
 */
const task = {
  operation_id,
  project_id: 'p:1',
  text: '分析',
  effort: 'low',
  permission: 'workspace',
  attachment_ids: [],
}
/**
 * Null is a valid after_minutes; the refused row puts 1441 there, one minute past the maximum.
 */
const shutdown = { operation_id, epoch: 1, expected_revision: 0, after_minutes: null }

/**
 * A sent path starts with a slash and no refusal message does, so one string can stand for both
 * outcomes. The rest is spread last and may replace the path, which is how a row passes an array
 * in its place.
 */
function verdict([address, rest]: Case, allow = allowBusinessRequest): string {
  // The path is joined again because altered paths may themselves contain spaces.
  const [method, ...path] = address.split(' ')
  try {
    return allow({ method, path: path.join(' '), ...rest } as BusinessRequest)
  } catch (error) {
    // An error of another kind, such as a TypeError from a malformed field, fails the test and
    // does not pass for a refusal.
    expect(error).toMatchObject({ code: 'INVALID_INPUT' })
    return (error as Error).message
  }
}

/**
 * Many rows sit exactly on a limit: 20 emoji inside outer spaces, an avatar of 20 MiB, upload part
 * 10000, a body of 4 MiB. Others show what a rule leaves alone: a plans request passes with a key
 * the general check would refuse, because groups skip that check, and a repeated before parameter
 * is accepted. A delete may carry a null body, which counts as empty.
 */
const allowed: Case[] = [
  ['GET /auth/me'],
  ['GET /v1/drive/usage'],
  ['GET /v1/collaboration/friends?anything=..%2F'],
  ['GET /v1/collaboration/sticker-packs', { ifNoneMatch: `"${id}${id}"` }],
  [`GET ${delivery}/nested/3_12/content`],
  ['PUT /v1/literature/analysis'],
  ['POST /model/v1/tools/search', search],
  ['POST /auth/update-profile', { body: { nickname: ` ${'🧬'.repeat(20)} ` } }],
  ['POST /auth/upload-avatar', { form: [file({ bytes: bytes(20 * MiB) })] }],
  ['POST /auth/avatar-selection', { body: { avatar_id: 'lab-v1-36' } }],
  ['POST /auth/reset-password', { body: { phone: '12000000000', code: '123456', new_password: '12345678' } }],
  ['POST /v1/assets/folders?scope=library', { body: { name: '数据', parent_id: 7 } }],
  ['PATCH /v1/assets/folders/7/move', { body: { parent_id: null } }],
  ['DELETE /v1/assets/placements/7', { body: null }],
  ['PATCH /v1/drive/nodes/batch-move', { body: { node_ids: [id], parent_id: null } }],
  [`POST /v1/drive/multipart/versions/${id}/parts/10000`],
  ['POST /v1/drive/folders', { key: 'a:b_c-1', body: bodyOfLength(4 * MiB) }],
  [`PATCH /v1/payments/orders/${id}/invoice`],
  [`POST /v1/subscriptions/payments/orders/${id}/checkout`],
  ['GET /plans/v1/plans?anything', { key: 'not/examined' }],
  [`POST /plans/v1/proposals/${id}/decision`],
  ['POST /v1/answer-feedback/attachments', { form: [field('upload_id'), file()] }],
  [`GET /cloud-computers/v1/billing/usage?before=${id}&before=${id}`],
  ['POST /cloud-computers/v1/billing/notices/claim', { body: {} }],
  [`GET ${computer}/sessions/local%3A1?cursor=abc`],
  [`POST ${computer}/projects/p%3a1/files/query`, { body: {} }],
  [`POST ${computer}/task-inputs`, { form: [file(), field('project_id'), field('upload_id')] }],
  [`POST ${computer}/task-submissions`, { body: task }],
  [`POST ${computer}/shutdown`, { body: shutdown }],
  ['GET /v1/activity-points/ledger?offset=0&limit=50'],
  ['POST /v1/activity-rewards/redemptions/preview', { body: { item_id: uuid } }],
  ['GET /v1/referrals/me?limit=30'],
  ['POST /v1/referrals/code'],
]

/**
 * Grouped by the message expected, as several rules could refuse the same request and the first to
 * do so sets the text. Many rows are one step past a limit: /v1/literature/ has 15 characters, so
 * 5986 more make 6001, and parts/10001 follows the last part allowed. A new row belongs under the
 * message the user really gets, which may come from an earlier rule than the one in mind.
 */
const refused: Record<string, Case[]> = {
  '此入口不支持原始文件上传。': [['POST /v1/drive/uploads', { binary: null }]],
  '无效的业务请求。': [
    ['HEAD /auth/me'],
    ['get /auth/me'],
    ['constructor /plans/v1/plans'],
    ['GET auth/me'],
    ['GET @evil.example/auth/me'],
    ['GET //evil.example/auth/me'],
    ['GET https://evil.example/auth/me'],
    ['GET /auth/me#'],
    ['GET /v1/literature\\..\\admin'],
    [`GET /v1/literature/${'a'.repeat(5986)}`],
    ['GET', { path: ['/auth/me'] }],
  ],
  '此入口不在桌面版本范围内。': [
    ['GET /v1/literature/../../admin'],
    ['GET /v1/literature/%2e%2e/admin'],
    ['GET /v1/literature/a%2Fb'],
    ['GET /v1/literature/analysis-dr\tafts'],
    ['GET /v1/literature/a;b'],
    ['GET /v1/literature/．．/admin'],
    ['GET /auth/me\n'],
    ['GET /cloud-computers/v1/../../../cloud-computers/v1/catalog'],
    ['GET /cloud-computers/v1/%2e%2E/.%2e/%2e./cloud-computers/v1/catalog'],
    ['GET /cloud-computers/v1/.\t./.\n./.\r./cloud-computers/v1/catalog'],
    ['GET /cloud-computers/v1/./catalog'],
    [`GET ${computer}/sessions/%2e%2e`],
    [`GET ${computer}/sessions/a%2Fquery`],
    [`GET ${computer}/sessions/%E0%A4%A`],
    [`GET ${computer}/sessions/%253A`],
    ['GET /plans/v1/plans/../../../auth/me'],
    ['POST /v1/collaboration/shares'],
    ['POST /v1/collaboration/direct-messages/1/send-to-agent'],
    [`POST ${delivery}/content`],
    [`GET ${delivery}/content?download`],
    [`GET ${delivery}/nested/03/content`],
    [`GET ${delivery}/nested/1_2_3_4_5_6/content`],
  ],
  '不支持的业务接口。': [
    ['GET /apiv1/drive/usage'],
    ['GET /api/api/v1/drive/usage'],
    ['GET /api//v1/drive/usage'],
    ['GET /v1/drive/usage/'],
    ['GET /V1/drive/usage'],
    ['POST /auth/login'],
    ['POST /auth/logout'],
    ['DELETE /auth/me'],
    ['GET /model/v1/models'],
    ['POST /model/v1/tools/search?', search],
    [`GET /v1/drive/nodes/${id.toUpperCase()}`],
    [`POST /v1/drive/multipart/${id}/parts/10001`],
    ['GET /v1/drive/changes', { body: {} }],
    ['GET /v1/drive/transfers/capabilities?'],
    ['GET /v1/literature/analysis-drafts'],
    ['GET /v1/literature/analysis-batches/1'],
    ['GET /v1/literature//analysis-drafts'],
    ['GET /v1/collaboration/friendships'],
    ['POST /v1/payments/invoices'],
    [`DELETE /plans/v1/plans/${id}`],
    ['POST /plans/v1/plans', { form: [] }],
    ['GET /cloud-computers/v1/billing/usage?limit=1'],
    ['GET /cloud-computers/v1/catalog?a'],
    ['POST /cloud-computers/v1/billing/notices/claim', { body: [1] }],
    ['POST /cloud-computers/v1/tasks', { body: bodyOfLength(64_001) }],
    ['POST /cloud-computers/v1/tasks', { body: {}, form: [file()] }],
    [`POST ${computer}/task-inputs`, { form: [file({ filename: '../a' }), field('project_id'), field('upload_id')] }],
    [`POST ${computer}/attachments`, { form: [file(), field('project_id'), field('upload_id'), field('upload_id')] }],
    [`POST ${computer}/task-submissions`, { body: { ...task, text: ' ' } }],
    [`POST ${computer}/task-submissions`, { body: { ...task, attachment_ids: [id, id] } }],
    [`POST ${computer}/task-submissions`, { body: { ...task, permission: 'full' } }],
    [`POST ${computer}/task-submissions`, { body: { ...task, price: 0 } }],
    [`POST ${computer}/shutdown`, { body: { ...shutdown, after_minutes: 1441 } }],
  ],
  '请通过桌面分享入口转发。': [
    ['POST /v1/collaboration/direct-conversations/1/forward-batches'],
    ['GET /v1/collaboration/direct-conversations/1/snapshot/a'],
  ],
  '无效的搜索请求。': [
    ['POST /model/v1/tools/fetch', { ...search, key: 'f'.repeat(63) }],
    ['POST /model/v1/tools/fetch', { ...search, body: bodyOfLength(16_385) }],
  ],
  '不支持的回答反馈操作。': [
    ['GET /v1/answer-feedback/operations/abc'],
    ['GET /v1/answer-feedback/capabilities?a'],
    ['POST /v1/answer-feedback/submissions', { body: {} }],
    ['GET /v1/answer-feedback/../../auth/me'],
  ],
  '请选择不超过 10 MiB 的 PNG、JPG 或 WebP 图片。': [
    ['POST /v1/answer-feedback/attachments', { form: [field('upload_id'), file({ type: 'image/gif' })] }],
    ['POST /v1/answer-feedback/attachments', { form: [field('upload_id'), file({ bytes: bytes(10 * MiB + 1) })] }],
    ['POST /v1/answer-feedback/attachments', { form: [null, null] }],
  ],
  '无效的积分请求。': [
    ['GET /v1/activity-points/ledger?limit=51'],
    ['GET /v1/activity-points/ledger?offset=1&offset=1'],
    ['GET /v1/activity-points/me?limit=1'],
    ['GET /v1/activity-points/claims'],
    ['GET /v1/activity-points/../../auth/me'],
    ['POST /v1/activity-points/redemptions/preview', { body: { item_id: uuid, price: 0 } }],
    ['POST /v1/activity-points/redemptions/preview', { body: { item_id: uuid }, key: 'a' }],
  ],
  '无效的邀请请求。': [['GET /v1/referrals/me?limit=31'], ['POST /v1/referrals/code', { body: {} }]],
  '无效的表情缓存标识。': [
    ['GET /auth/me', { ifNoneMatch: `"${id}${id}"` }],
    ['GET /v1/collaboration/sticker-packs', { ifNoneMatch: '*' }],
  ],
  '无效的账户操作。': [['GET /auth/update-profile'], ['POST /auth/update-profile?a', { body: { nickname: 'a' } }]],
  '账户参数无效。': [['POST /auth/update-profile', { body: { nickname: 'a', tier: 'ultra' } }]],
  '昵称长度须为 1 至 20 个字符。': [
    ['POST /auth/update-profile', { body: { nickname: '名'.repeat(21) } }],
    ['POST /auth/update-profile', { body: { nickname: ' ' } }],
  ],
  '绑定手机号无效。': [['POST /auth/send-reset-sms', { body: { phone: 13800000001 } }]],
  '请选择头像库中的头像。': [['POST /auth/avatar-selection', { body: { avatar_id: 'lab-v1-00' } }]],
  '请选择不超过 20 MB 的 PNG、JPG、WebP 或 GIF 头像。': [
    ['POST /auth/upload-avatar', { form: [file({ bytes: bytes(20 * MiB + 1) })] }],
    ['POST /auth/upload-avatar', { form: [file({ type: 'image/svg+xml' })] }],
  ],
  '不支持的资源操作。': [['POST /v1/assets/upload?scope=library'], ['PUT /v1/assets/7']],
  '资源操作范围无效。': [['DELETE /v1/assets/7?scope=knowledge']],
  '请选择资源库。': [['POST /v1/assets/recycled/purge_all']],
  '资源参数无效。': [['POST /v1/assets/7/recycle', { body: { force: true } }]],
  '请输入有效目录名称。': [['PATCH /v1/assets/folders/7', { body: {} }]],
  '目录无效。': [['PATCH /v1/assets/7/folder', { body: { folder_id: Number.NaN } }]],
  '缺少资源参数。': [['PATCH /v1/assets/7/folder', { body: { folder_id: undefined } }]],
  '请选择 1 至 100 个云盘项目及有效目标目录。': [
    ['PATCH /v1/drive/nodes/batch-move', { body: { node_ids: [id, id], parent_id: null } }],
    ['PATCH /v1/drive/nodes/batch-move', { body: { node_ids: [id] } }],
  ],
  '请求身份无效。': [
    ['POST /v1/drive/folders', { key: 'a\r\nHost: evil.example' }],
    ['POST /v1/drive/folders', { key: 'a'.repeat(161) }],
  ],
  '附件无效。': [
    ['POST /v1/drive/uploads', { form: Array(101).fill(field('a')) }],
    ['POST /v1/drive/uploads', { form: [file({ bytes: { length: 1 } })] }],
  ],
  '附件字段无效。': [['POST /v1/drive/uploads', { form: [field('a'.repeat(151))] }]],
  '附件超过 128 MiB 限制。': [['POST /v1/drive/uploads', { form: Array(65).fill(file({ bytes: bytes(2 * MiB) })) }]],
  '请求内容过长。': [['POST /v1/drive/folders', { body: bodyOfLength(4 * MiB + 1) }]],
}

describe('what the window may ask', () => {
  test.each(allowed)('%s', (address, rest) => {
    // GET /auth/me becomes /api/auth/me, the path expected to go out.
    const sent = address.replace(/^\w+ /, '/api')
    expect(verdict([address, rest])).toBe(sent)
    // Just the first space is replaced, so the path gains the prefix once. A request that already
    // has it must give the same result and not a doubled /api.
    expect(verdict([address.replace(' ', ' /api'), rest])).toBe(sent)
  })

  test.each(Object.entries(refused))('%s', (message, cases) => {
    // The wrong cases are gathered first, so a failure lists each of them with the string it gave
    // instead of stopping at the first.
    const wrong = cases.filter(request => verdict(request) !== message)
    expect(wrong.map(request => `${request[0]} gives ${verdict(request)}`)).toEqual([])
  })

  test('however an allowed path is tampered with, what passes goes out as it was checked', () => {
    // A fixed seed repeats the same 5000 alterations on each run, so a failure can be reproduced.
    const random = seededRandom(4)
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)] as Item
    const tricks = [
      '/..',
      '/.',
      '/%2e%2e',
      '/.\t.',
      '//',
      '\\',
      '%2f',
      '%00',
      '\n',
      ' ',
      '?',
      '@',
      ':',
      '。',
      '/a',
      'a',
    ]
    // The rows with a 20 MiB picture or a 4 MiB body are left out, as measuring them again in
    // thousands of rounds would be slow.
    const small = allowed.filter(([address]) => !/upload-avatar|drive\/folders/.test(address))
    let passed = 0
    for (let round = 0; round < 5000; round++) {
      const [address, rest] = pick(small)
      // The position runs from just before the first slash to the very end. GET /auth/me has 12
      // characters with the space at index 3, so it falls between 4 and 12, and the method is left
      // untouched.
      const at = address.indexOf(' ') + 1 + Math.floor(random() * (address.length - address.indexOf(' ')))
      const path = verdict([address.slice(0, at) + pick(tricks) + address.slice(at), rest])
      // A refusal is a good outcome here; what remains to be checked is the paths that pass.
      if (!path.startsWith('/')) continue
      passed++
      // A URL parser resolves dot segments, drops tabs and line breaks and turns backslashes into
      // slashes. If its pathname equals the text before the query, none of that happened, and the
      // path that was checked is the one a server is asked for.
      expect(new URL(`https://services.example${path}`).pathname).toBe(path.split('?')[0])
    }
    // Without this the test would also succeed if every altered path were refused and nothing had
    // been compared.
    expect(passed).toBeGreaterThan(100)
  })
})

describe('what only the main process may ask', () => {
  const key = `vrd-share-${uuid.toLowerCase()}`
  const entry = `POST /v1/collaboration/snapshots/snapshot_${id}/local-files/entry_${id}`
  const record = 'POST /v1/collaboration/snapshots/agent-record'

  // A row without a third element must be accepted and give its own path behind /api. The limit on
  // a record counts encoded bytes: 14 MiB of ASCII passes, while 5 Mi Chinese characters at three
  // bytes each make 15 MiB and fail. The row starting with /api shows that this entry, unlike the
  // window's, takes the path without the prefix. Uploaded binary data is accepted for a file entry
  // but not for the record.
  test.each<[...Required<Case>, refusal?: string]>([
    ['POST /v1/collaboration/shares', { key: `${key}-part-2`, body: {} }],
    [`GET ${delivery}/nested/0/files/artifact_${id}`, {}],
    [entry, { key, binary: bytes(1) }],
    [record, { key, body: bodyOfLength(14 * MiB) }],
    [record, { key, body: '汉'.repeat(5 * MiB) }, '无效的分享操作。'],
    ['POST /v1/collaboration/shares', { key, body: bodyOfLength(2 * MiB + 1) }, '无效的分享操作。'],
    ['POST /v1/collaboration/shares', {}, '无效的分享操作。'],
    ['POST /api/v1/collaboration/shares', { key }, '无效的分享操作。'],
    [`GET ${delivery}/content?a`, {}, '无效的分享操作。'],
    [entry, { key, binary: bytes(100 * MiB + 1) }, '无效的分享文件上传。'],
    [record, { key, binary: bytes(1) }, '无效的分享文件上传。'],
  ])('sharing %#: %s', (address, rest, refusal = undefined) => {
    expect(verdict([address, rest], sharingRequestPath)).toBe(refusal ?? address.replace(/^\w+ /, '/api'))
  })

  test('the feedback service submits, and reaches nothing else', () => {
    // These go through the unrestricted entry. Reading operations/abc succeeds here, although the
    // table above refuses it to the window; a submission still needs a body.
    const ask = (...request: Case) => verdict(request, answerFeedbackPath)
    expect(ask('PUT /v1/answer-feedback/reaction', { body: {} })).toBe('/api/v1/answer-feedback/reaction')
    expect(ask('GET /v1/answer-feedback/operations/abc')).toBe('/api/v1/answer-feedback/operations/abc')
    expect(ask('POST /v1/answer-feedback/submissions')).toBe('不支持的回答反馈操作。')
    expect(ask('GET /auth/me')).toBe('不支持的回答反馈操作。')
  })
})
