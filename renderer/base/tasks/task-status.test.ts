/*
 * Drives a `TaskStatusStore` against a fake desktop whose held calls settle only when a test says
 * so, and so fixes the order in which reads, pushes and account changes arrive. `calls` lists the
 * held requests by age: observing sends the first, and polls or `adopt` add the later ones. The
 * last table needs no store and checks after which changes in the browser a kept control error
 * still counts.
 */
import { expect, onTestFinished, test } from 'vitest'
import { asErrorCode } from '../../../common/errors/index.ts'
import { emptyTaskOverview } from '../../../common/workbench/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../page.fixture.ts'
import { buildControlLease, controlErrorApplies } from './browser-control.ts'
import { TaskStatusStore } from './task-status-store.ts'

const anOverview = (identity: string) => ({ ...emptyTaskOverview(), identity })
const aRefusal = (message: string) =>
  ({ ok: false, code: asErrorCode('BROWSER_CONTROL_UNAVAILABLE'), message }) as const

function aFeed() {
  const fake = new FakeDesktop()
  aPageOn(fake)
  const calls = fake.hold('vrd:browser-task-control')
  const store = new TaskStatusStore(fake.desktop)
  // Observing starts the feed at once, so `calls[0]` is already the first read when a test begins.
  onTestFinished(store.observe())
  return { fake, calls, store }
}

test('all views share one poll, and a read never replaces what a push or another account has brought', async () => {
  const { fake, calls, store } = aFeed()
  onTestFinished(store.observe())
  fake.push('vrd:task-status', anOverview('pushed'))
  // The push has raised the store's version, so this answer to an older question is dropped.
  calls[0]?.resolve({ ok: true, value: anOverview('read') })
  await pass(15_000)
  expect(store.state.overview.identity).toBe('pushed')
  // One read from the start and one from the poll at 15 seconds. A poll for each of the two
  // observers would not change the state, only this count.
  expect(calls.length).toBe(2)

  store.adopt(2)
  // Adopting account 2 has reset the store and sent `calls[2]`, so what `calls[1]` brings belongs
  // to nobody now.
  calls[1]?.resolve({ ok: true, value: anOverview('old account') })
  await pass()
  expect(store.state.overview.identity).toBe('')
  expect(store.state.loaded).toBe(false)
  expect(calls.length).toBe(3)
})

// `OWNER_MISMATCH` means that nobody is signed in, which is a full answer: no tasks, loaded and
// not stale. Any other refusal or a rejected call tells nothing, so the state stays unloaded and
// turns stale.
test.for([
  [aRefusal('OWNER_MISMATCH'), false],
  [new Error('The call did not arrive'), true],
  [aRefusal('操作未完成'), true],
] as const)('a read refused with %o is out of date: %s', async ([refusal, stale]) => {
  const { calls, store } = aFeed()
  if (refusal instanceof Error) calls[0]?.reject(refusal)
  else calls[0]?.resolve(refusal)
  await pass()
  expect(store.state).toMatchObject({ stale, loaded: !stale })
})

test('a refused command is told in words', async () => {
  const { fake, calls, store } = aFeed()
  const reason = '网页恢复未完成：TAB_CLOSED'
  // The first read has to settle. `send` refreshes after a refusal and would join a read still on
  // its way, so it would never reject.
  calls[0]?.resolve(aRefusal(reason))
  fake.answer('vrd:browser-task-control', () => aRefusal(reason))
  await expect(store.send({ kind: 'viewing', identity: 'i', taskId: null })).rejects.toMatchObject({
    message: '网页已关闭，请选择其他网页或新建网页。',
    reason,
  })
})

const lease = { cycleId: 'c', operationId: 'o', epoch: 1, phase: 'human' } as const
const browser = { taskId: 't', ownerEpoch: 'first', executionId: 'a', activeId: 'a', tabs: [{ id: 'a' }], lease }

test.for([
  ['STALE_CONTROL', {}, true],
  ['STALE_CONTROL', { lease: { ...lease, epoch: 2 } }, false],
  ['STALE_CONTROL', { executionId: 'b', activeId: 'b' }, false],
  ['HITL_PENDING', { lease: { ...lease, epoch: 2 } }, true],
  ['HITL_PENDING', { ownerEpoch: 'second' }, false],
  ['USER_INTERACTING', {}, true],
  ['USER_INTERACTING', { lease: { ...lease, phase: 'agent' } }, false],
] as const)('%s after the change %o still applies: %s', ([message, change, applies]) => {
  // The lease is taken before the change, as when the error came up.
  const kept = { message, scope: buildControlLease(browser, 't') }
  expect(controlErrorApplies(kept, { ...browser, ...change })).toBe(applies ? message : '')
})
