/*
 * Runs both reconciliations against a fake host whose client serves a prepared history. The answer
 * test covers a record that is settled without its item being shown, and the deliverables tests
 * cover the order of items and the reads that must leave the turn pending.
 */
import { expect, test } from 'vitest'
import { anItem, aUserMessage } from '../../../common/conversation/conversation.fixture.ts'
import { aHitlRecord } from '../../../common/questions/questions.fixture.ts'
import { answeredReply } from '../questions/hitl-reply.ts'
import { FakeHost } from '../request-host.fixture.ts'
import { toolResult } from '../tools/tool-result.ts'
import { reconcileDeliverables, reconcileHitl } from './index.ts'

const message = { id: 'request', type: 'userMessage', content: [] }
const registration = { id: 'report', type: 'dynamicToolCall', tool: 'report_deliverables' }

/** One item on each page. */
function aHostWithHistory(items: object[], turnId = 't1') {
  const host = new FakeHost()
  for (const [index, item] of items.entries()) {
    // Two items give a first page with the cursor `after-0` and a second with null, which ends the
    // reading.
    host.client.request.mockResolvedValueOnce({
      data: [{ turnId, item }],
      nextCursor: index + 1 < items.length ? `after-${index}` : null,
    })
  }
  host.state.deliverablesPendingTurns = ['t1']
  return host
}

test('an uncertain answer is settled from the history, even if its item is not loaded, and never sent again', async () => {
  const record = aHitlRecord({ status: 'uncertain', submissionId: 'one' })
  const call = { id: 'call', type: 'dynamicToolCall', tool: 'request_user_input', arguments: record.input }
  const reply = toolResult(
    true,
    answeredReply(record, { submissionId: 'one', resolutionSource: 'user', answeredAt: 1 }),
  )
  // The check in `finally` runs whether the reconciliation resolves or rejects, so neither path
  // may send a response.
  const reconcile = (item: object) => {
    const host = aHostWithHistory([message, item])
    host.records[record.key] = record
    return reconcileHitl(host, record.key, host.persist).finally(() => expect(host.responses).toEqual([]))
  }
  // The call is in the history but carries no result, so the question stays open and the pages run
  // out.
  await expect(reconcile(call)).rejects.toMatchObject({
    message: expect.stringMatching(/^暂未找到已接收答案的记录/),
    code: 'UNAVAILABLE',
  })
  await reconcile({ ...call, ...reply })
  expect(record.status).toBe('answered')
})

test('a turn with deliverables takes the order of the history, and its message keeps its pictures', async () => {
  const host = aHostWithHistory([message, registration])
  const shown = aUserMessage({ images: [] })
  // The registration stands before the message here, the reverse of the history, so the expected
  // ids prove that the turn was reordered in its place between t0 and t2.
  host.state.items = [anItem({ id: 't0:a' }), anItem({ id: 't1:report' }), shown, anItem({ id: 't2:a' })]
  await reconcileDeliverables(host, 't1')
  expect(host.state.items.map(({ id }) => id)).toEqual(['t0:a', 't1:request', 't1:report', 't2:a'])
  // The identity check shows that the array came from the shown message, not from the history,
  // whose entry has no images.
  expect(host.state.items[1]?.images).toBe(shown.images)
  expect(host.state.deliverablesPendingTurns).toEqual([])
})

// The first two rows throw inside the reading and are reported as an error. The change of account
// takes the early return, so no error appears.
test.each<[string, () => FakeHost, boolean]>([
  ['is of another turn', () => aHostWithHistory([registration], 't0'), true],
  ['lacks the registration', () => aHostWithHistory([message]), true],
  [
    'arrives after a change of account',
    () => Object.assign(aHostWithHistory([registration]), { signedIn: 'boris' }),
    false,
  ],
])('a history that %s leaves the turn pending', async (_, makeHost, isReported) => {
  const host = makeHost()
  await reconcileDeliverables(host, 't1')
  expect(host.state).toMatchObject({ items: [], deliverablesPendingTurns: ['t1'] })
  expect(host.state.error !== undefined).toBe(isReported)
})

test('a cursor that comes round again ends the reading', async () => {
  const host = new FakeHost()
  // Every request gets the same cursor, so the reading would go on forever without the check for
  // repeats. The error reaches `diagnostic` because `reconcileDeliverables` doesn't reject.
  host.client.request.mockResolvedValue({ data: [], nextCursor: 'same' })
  await reconcileDeliverables(host, 't1')
  expect(host.diagnostic).toHaveBeenCalledWith(new Error('Repeated history cursor'))
})
