/*
 * Drives an `AnswerStore` on fake timers, with a send function whose replies each test settles by
 * hand. Every action is recorded beside its deferred result, so a test can hold a save, make it
 * fail or let a heartbeat through at a chosen moment.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { HitlAction } from '../../../common/questions/index.ts'
import { aHitlRecord } from '../../../common/questions/questions.fixture.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { AnswerStore } from './answer-store.ts'

beforeEach(() => {
  vi.useFakeTimers()
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => vi.useRealTimers()
})

function anOpenQuestion() {
  const record = aHitlRecord({ status: 'waiting_timed', answers: ['推荐的'] })
  const sent: { action: HitlAction; result: Deferred<void> }[] = []
  const store = new AnswerStore(record, action => {
    const result = deferred<void>()
    sent.push({ action: action as HitlAction, result })
    return result.promise
  })
  // What `start()` returns is run when the test ends, so that its timer doesn't outlive it.
  onTestFinished(store.start())
  const all = (operation: string) => sent.filter(({ action }) => action.operation === operation)
  return { record, store, all }
}

test('what is typed stays while its save is under way, and after that has failed', async () => {
  const { record, store, all } = anOpenQuestion()
  const saving = store.answer(0, '我的')
  // This record still carries the old stored answers while the draft is in flight, so it must not
  // replace the typing. Revision 2 repeats the check after the save has failed.
  store.follow({ ...record, revision: 1 })
  all('draft')[0]?.result.reject(new Error('没存上'))
  await saving
  store.follow({ ...record, revision: 2 })
  expect(store.state).toMatchObject({ answers: ['我的'], errors: { draft: '没存上' } })

  // A settled record wins over what was typed and clears the errors.
  store.follow({ ...record, revision: 3, status: 'answered', answers: ['已发送的'] })
  expect(store.state).toMatchObject({ answers: ['已发送的'], errors: {} })
})

test('a second submission repeats the id of the first, and a heartbeat does not wipe out its error', async () => {
  const { store, all } = anOpenQuestion()
  const first = store.submit()
  all('submit')[0]?.result.reject('lost')
  await first
  // One second is the heartbeat's interval, so exactly one is sent. The later advance by 0 ms only
  // lets the promise callbacks run.
  await vi.advanceTimersByTimeAsync(1000)
  all('heartbeat')[0]?.result.resolve()
  await vi.advanceTimersByTimeAsync(0)
  expect(store.state.errors.submit).toBe('答复未保存，请重试。')

  void store.submit()
  // A set with a single string in it proves that both submissions carried the same id.
  expect(new Set(all('submit').map(({ action }) => action.submissionId))).toEqual(new Set([expect.any(String)]))
})

test('a heartbeat that fails ends the countdown, and none is sent for a question that takes no answer', async () => {
  const { record, store, all } = anOpenQuestion()
  await vi.advanceTimersByTimeAsync(1000)
  all('heartbeat')[0]?.result.reject(new Error('断开'))
  await vi.advanceTimersByTimeAsync(0)
  expect(store.state.interacted).toBe(true)

  for (const status of ['interrupted', 'uncertain'] as const) {
    store.follow({ ...record, status })
    store.interact()
    await vi.advanceTimersByTimeAsync(5000)
  }
  // The one entry is the heartbeat that failed; neither `interact()` nor five more seconds in each
  // status added another.
  expect([...all('heartbeat'), ...all('interact')]).toHaveLength(1)
})
