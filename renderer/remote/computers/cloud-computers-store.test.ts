/*
 * Checks the polling of cloud computers against a scripted service. Each test starts from a
 * watched store whose first round has ended, then changes an answer, accepts a workspace or moves
 * time on, and compares what the store holds. Rounds are counted by their catalog requests, since
 * every round begins with one.
 */
import { expect, onTestFinished, test } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { refusal } from '../../account/scripted-service.fixture.ts'
import { raiseWindowEvent } from '../../base/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { aSnapshot, signedOut } from '../../shell/desktop.fixture.ts'
import { aCloudPage, aComputer, aWorkspace, computerId } from '../cloud.fixture.ts'
import { CloudComputersStore } from './cloud-computers-store.ts'

const other = aComputer({ id: 'b'.repeat(32) })
const firstWorkspace = `GET /${computerId}/workspace`

/**
 * `changes` is spread last, so a test can replace any of the usual answers before the first round
 * runs.
 */
async function aWatchedPicture(changes: Record<string, unknown> = {}) {
  const page = aCloudPage({
    'GET /catalog': { enabled: true },
    'GET /computers': { items: [aComputer(), other] },
    [firstWorkspace]: aWorkspace(),
    [`GET /${other.id}/workspace`]: aWorkspace({ computer: other }),
    ...changes,
  })
  const store = new CloudComputersStore(1)
  const leave = store.watch(false)
  onTestFinished(leave)
  await pass()
  // Shortens each workspace to the first letter of its id, its state and its freshness, such as `b
  // ready confirmed`.
  const shown = () =>
    store.state.workspaces.map(it => `${it.computer.id[0]} ${it.computer.state} ${it.statusFreshness}`)
  return { ...page, store, leave, shown }
}

// One failed workspace makes only its own computer stale, and a failed list makes all of them
// stale. A computer that is no longer listed, or a closed catalog, removes entries without an
// error. The 404 counts as a failure here because computers are already known.
test.for([
  [firstWorkspace, refusal(500), ['a ready stale', 'b ready confirmed'], '部分云端状态暂未更新'],
  ['GET /computers', refusal(404), ['a ready stale', 'b ready stale'], '云端状态暂未更新'],
  ['GET /computers', { items: [other] }, ['b ready confirmed'], ''],
  ['GET /catalog', { enabled: false }, [], ''],
] as const)('the next round after %s answers %j', async ([address, answer, workspaces, error]) => {
  const { answers, store, shown } = await aWatchedPicture()
  answers[address] = answer
  await pass(15_000)
  expect(shown()).toEqual(workspaces)
  expect(store.state).toMatchObject({ loaded: true, loading: false, error })
})

test('neither a service without cloud computers nor a window without an account is an error', async () => {
  const none = { loaded: true, error: '', computers: [] }
  const { fake, store } = await aWatchedPicture({ 'GET /catalog': refusal(404) })
  expect(store.state).toMatchObject(none)
  fake.snapshot = aSnapshot({ account: signedOut() })
  store.refresh()
  await pass()
  expect(store.state).toMatchObject(none)
})

// Computer `a` is accepted as stopping while its older, ready reading still hangs, and must stay
// stopping. Computer `c` isn't in the list at all, yet stays.
test('a round undoes no workspace that was accepted meanwhile, listed or not', async () => {
  const { answers, store, shown } = await aWatchedPicture()
  const slow = deferred<unknown>()
  answers[firstWorkspace] = () => slow.promise
  store.refresh()
  await pass()
  store.accept(aWorkspace({ computer: aComputer({ state: 'stopping' }) }))
  store.accept(aWorkspace({ computer: aComputer({ id: 'c'.repeat(32) }) }))
  slow.resolve(aWorkspace())
  await pass()
  expect(shown()).toEqual(['a stopping confirmed', 'b ready confirmed', 'c ready confirmed'])
})

test('the keenest view sets the pace, a hidden window slows it, and without views nothing is asked', async () => {
  const { store, sent, leave } = await aWatchedPicture()
  const { workspaces } = store.state
  // With a fast view, 15 seconds hold four rounds: one at once from `watch(true)`, then at 5, 10
  // and 15 seconds. Hidden, a minute holds two: one from the focus event and one after 60 seconds.
  const roundsIn = async (ms: number) => {
    const before = sent('GET /catalog').length
    await pass(ms)
    return sent('GET /catalog').length - before
  }
  const leaveToo = store.watch(true)
  expect(await roundsIn(15_000)).toBe(4)
  // Rounds that bring nothing new must leave the very same array, so that views aren't redrawn.
  expect(store.state.workspaces).toBe(workspaces)

  Object.assign(document, { hidden: true })
  raiseWindowEvent('focus')
  expect(await roundsIn(60_000)).toBe(2)

  leave()
  leaveToo()
  raiseWindowEvent('focus')
  expect(await roundsIn(120_000)).toBe(0)
})
