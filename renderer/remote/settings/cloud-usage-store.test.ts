/*
 * Runs CloudUsageStore against scripted answers that the tests replace midway, while `pass` moves
 * the time on. The revision in each billing answer tells which answer the state came from.
 */
import { expect, test } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { aPageWithService, refusal, started } from '../../account/scripted-service.fixture.ts'
import { pass } from '../../base/page.fixture.ts'
import { CloudUsageStore } from './cloud-usage-store.ts'

const read = 'GET /billing/snapshot'
const save = 'POST /billing/preferences'
const billing = (revision: number, allow_advance: boolean) => ({ mode: 'enforced', revision, allow_advance })

async function aUsagePage() {
  const page = aPageWithService({ [read]: billing(1, false), [save]: billing(2, true) })
  const store = started(new CloudUsageStore(1))
  await pass()
  return { ...page, store }
}

test('a poll that began before a save does not undo it, and a second change during the save is ignored', async () => {
  const { answers, store, sent } = await aUsagePage()
  const slowRead = deferred<object>()
  answers[read] = () => slowRead.promise
  // The visible interval is 10 s, so a second read starts here, notes a save count of 0 and hangs
  // on `slowRead`.
  await pass(10_000)
  void store.allowAdvance(true)
  // The first call has set `saving` before its first await, so this one returns at once.
  void store.allowAdvance(false)
  await pass()
  // The save count is 1 by now, so this late answer is dropped.
  slowRead.resolve(billing(1, false))
  await pass()
  expect(store.state).toMatchObject({ billing: billing(2, true), saving: false })
  expect(sent(save)).toHaveLength(1)
})

test('a refused save is told, and the switch shows what the service has', async () => {
  const { answers, store } = await aUsagePage()
  // The save fails, and the read after it brings revision 5, which sets the billing but leaves the
  // error.
  Object.assign(answers, { [save]: refusal(409), [read]: billing(5, false) })
  void store.allowAdvance(true)
  await pass()
  expect(store.state).toMatchObject({ billing: billing(5, false), saving: false, error: expect.stringMatching(/./) })
})

test('a hidden page polls once a minute, and a service without cloud computers is no error', async () => {
  const { answers, store, sent } = await aUsagePage()
  answers[read] = refusal(404)
  Object.assign(document, { hidden: true })
  // The timer set while visible fires at 10 s, and the next, set while hidden, is due at 70 s. At
  // 69 s there are two reads.
  await pass(69_000)
  expect(sent(read).length).toBe(2)
  expect(store.state.error).toBe('')
  Object.assign(document, { hidden: false }).dispatchEvent(new Event('visibilitychange'))
  await pass()
  expect(sent(read)).toHaveLength(3)
})
