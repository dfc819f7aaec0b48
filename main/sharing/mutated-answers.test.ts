/*
 * Checks what the readers of service answers do with records that are slightly wrong. `outcomesOf`
 * damages a sound record in one place many times over, runs a check on each copy and gathers the
 * distinct results, which a test then compares with the full list it expects. A crash or an
 * unforeseen acceptance shows up as an extra entry in that list. Receipts must never pass once
 * damaged, whereas received content may, if what remains is still sound.
 */
import { expect, test } from 'vitest'
import { parseReceivedShareContent, type ShareCopyTask } from '../../common/sharing/index.ts'
import { isRecord } from '../../lib/pure/records.ts'
import { seededRandom } from '../../tests/support/random.ts'
import { checkAttachmentPublication, checkForwardBatch, checkSharePublication } from './delivery/receipts.ts'
import type { ShareTarget } from './outbox/share-record.ts'
import { checkLibraryCopy } from './received/library-copy.ts'
import type { ServiceRecord } from './share-call.ts'
import { aSharer } from './sharing.fixture.ts'

const idOf = (prefix: string, digit = 'a') => `${prefix}_${digit.repeat(32)}`

/** None of them is a sound value for any field of a receipt. */
const strangers = [
  undefined,
  null,
  true,
  -1,
  0.5,
  2 ** 53,
  '',
  'x',
  '../..',
  'a'.repeat(5000),
  [null],
  {},
  idOf('group', 'f'),
]

/**
 * Walks the value depth first and gives each field as its holder and key, so that the caller can
 * assign to it in place. `{ a: [1] }` has two places: `a` itself and index `0` of its array. A
 * plain value has none.
 */
function placesIn(value: unknown): [holder: Record<string, unknown>, key: string][] {
  if (!isRecord(value) && !Array.isArray(value)) return []
  const holder = value as Record<string, unknown>
  return Object.keys(holder).flatMap(key => [[holder, key], ...placesIn(holder[key])] as ReturnType<typeof placesIn>)
}

/** A copy in which one field, at any depth, holds something else. */
function mutated(sound: ServiceRecord, random: () => number): ServiceRecord {
  const pick = <Item>(items: Item[]) => items[Math.floor(random() * items.length)] as Item
  const copy = structuredClone(sound)
  const [holder, key] = pick(placesIn(copy))
  holder[key] = structuredClone(pick(strangers))
  // The round trip through JSON leaves only what a parsed response can hold: a field set to
  // `undefined` disappears, and an `undefined` in an array becomes `null`. That is how missing
  // fields get tested too.
  return JSON.parse(JSON.stringify(copy))
}

/**
 * The count also seeds the random numbers, so a failure can be repeated with the same count, and a
 * change of the count tries other mutations.
 */
function outcomesOf(count: number, sound: ServiceRecord, check: (answer: ServiceRecord) => unknown): string[] {
  const random = seededRandom(count)
  const outcomes = Array.from({ length: count }, () => {
    try {
      return check(mutated(sound, random)) ? 'accepted' : 'not published'
    } catch (error) {
      // A `TypeError` suggests that the check used a value before looking at its type. Its stack
      // goes into the outcome, so it can't match an expected refusal and shows where it happened.
      return error instanceof TypeError ? `crashed: ${error.stack}` : String(error instanceof Error && error.message)
    }
  })
  return [...new Set(outcomes)].sort()
}

/**
 * The receipts below repeat these ids. If they didn't agree, even the sound ones would be refused.
 */
const target: ShareTarget = {
  id: idOf('group'),
  kind: 'group',
  status: 'unknown',
  messageIds: [],
  key: 'k',
  deliveryId: idOf('delivery'),
  batchId: idOf('forward_batch'),
}
const [first, second] = ['1', '2'].map(digit => ({
  message_id: idOf('message', digit),
  conversation_id: target.id,
  sequence_no: Number(digit),
  created_at: '2030-01-01T00:00:00Z',
}))
const published = { delivery_id: target.deliveryId, status: 'published' }
const batch = {
  schema_version: 'virconnect.direct-forward-batch/v1',
  batch_id: target.batchId,
  total: 2,
  status: 'completed',
  next_index: 2,
  receipts: [first, second],
}
const task = { deliveryId: target.deliveryId, next: 0, total: 0 } as ShareCopyTask

/**
 * Each row holds a name, a sound receipt, the check and every refusal that the mutations lead to.
 * The refusals stand in sorted order, as `outcomesOf` returns them.
 */
const receipts: [string, ServiceRecord, (answer: ServiceRecord) => unknown, string[]][] = [
  [
    'publication',
    { schema_version: 'virconnect.share-publication/v1', ...published, ...first },
    answer => checkSharePublication(answer, target),
    ['Invalid receipt'],
  ],
  [
    'attachment',
    { schema_version: 'virconnect.attachment-publication/v1', ...published, messages: [first, second] },
    answer => checkAttachmentPublication(answer, target, 2),
    ['Incomplete attachment receipt', 'Invalid attachment receipt'],
  ],
  [
    'forward batch',
    batch,
    answer => checkForwardBatch(answer, target, 2),
    ['Invalid forwarding message receipt', 'Invalid forwarding receipt'],
  ],
]

test.each(receipts)('no mutated receipt of a %s counts as sent', (_name, sound, check, refusals) => {
  // The sound receipt has to pass first, since otherwise the refusals below would prove nothing
  // about the mutations.
  expect(check(sound)).toMatchObject({ confirmedAt: first?.created_at })
  // The comparison is exact, so a single "accepted" or "not published" among the 700 copies fails
  // the test.
  expect(outcomesOf(700, sound, check)).toEqual(refusals)
})

// The receipts are sound one by one here, and only their order, a repeated id or an id that the
// target already knows speaks against the batch.
test.each([
  ['in the wrong order', [second, first], []],
  ['twice', [first, { ...second, message_id: first?.message_id }], []],
  ['other than those known', [first, second], [idOf('message', '3')]],
])('a batch whose messages come %s is refused', (_name, receipts, messageIds) => {
  expect(() => checkForwardBatch({ ...batch, receipts }, { ...target, messageIds }, 2)).toThrow('message receipt')
})

// Each case changes one thing that the task knows: a total of 3 against the record's 2, a position
// of 2 beyond the record's 1, another copy or another delivery.
test.each([{ total: 3 }, { next: 2 }, { copyId: idOf('library_copy', 'b') }, { deliveryId: idOf('delivery', 'b') }])(
  "a copy's record that contradicts %j is refused",
  known => {
    const progress = { status: 'preparing', total: 2, next_index: 1, completed: [{}], folder_id: null }
    const record = { copy_id: idOf('library_copy'), delivery_id: target.deliveryId, ...progress }
    // The unchanged task accepts the same record, although its total is still 0, so the refusal
    // below comes from the contradiction alone.
    expect(checkLibraryCopy(task, record)).toMatchObject({ status: 'paused', next: 1 })
    expect(() => checkLibraryCopy({ ...task, ...known }, record)).toThrow('保存进度未确认，请刷新后继续。')
  },
)

test('a mutated received record is refused with a sentence of the parser, or is sound', async () => {
  const { services, cardsFrom } = await aSharer({ samples: ['sharing'] })
  const [_expired, ...deliveryIds] = cardsFrom(services.office.accounts.findByPhone('13800000099'))
  const outcomes = new Set<string>()
  for (const id of deliveryIds) {
    const reply = await services.request(`GET /api/v1/collaboration/shares/${id}/content`, {
      token: services.tokenFor(),
    })
    const sound = JSON.parse(await reply.text())
    expect(parseReceivedShareContent(sound, id).source_kind).toBe(sound.source_kind)
    for (const outcome of outcomesOf(750, sound, record => parseReceivedShareContent(record, id))) outcomes.add(outcome)
  }
  // "accepted" belongs in this list, unlike in those of the receipts. What must not turn up is a
  // crash or a message from elsewhere.
  expect([...outcomes].sort()).toMatchInlineSnapshot(`
    [
      "accepted",
      "分享内容块无效",
      "分享内容格式不受支持",
      "分享图片引用无效",
      "分享文件信息无效",
      "分享文件引用无效",
      "分享文件摘要或大小无效",
      "分享文献清单无效",
      "分享时间无效",
      "分享有效期无效",
      "分享来源信息无效",
      "分享消息无效",
      "分享留言无效",
      "分享目录不完整",
      "分享目录无效",
      "分享记录无效",
      "分享路径无效",
      "文件名称或目录层级不支持跨平台分享。",
      "文献附件引用无效",
      "文献题录格式不受支持",
    ]
  `)
})
