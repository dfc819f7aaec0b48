/*
 * Tests the paging of history against a real workbench store and a fake session manager, without
 * drawing a page. The setup starts both stores and waits for the first view, since paging sends
 * nothing until a session is selected.
 */
import { expect, onTestFinished, test } from 'vitest'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { FakeSessionManager } from '../workbench/session-manager.fixture.ts'
import { WorkbenchStore } from '../workbench/workbench-store.ts'
import { HistoryPaging } from './history-paging.ts'

async function aLongConversation() {
  const manager = new FakeSessionManager()
  manager.fields = { hasMoreHistory: true }
  aPageOn(manager.fake)
  const { desktop } = manager.fake
  const workbench = new WorkbenchStore({
    desktop,
    beforeNavigation: async () => true,
    navigationVersion: () => 0,
    firstMoves: async () => {},
  })
  const history = new HistoryPaging(workbench)
  // What `start` returns is run when the test ends, so no subscription is left for the next one.
  onTestFinished(workbench.start())
  onTestFinished(history.start())
  await pass()
  return { manager, workbench, history }
}

test('older history is asked for once at a time, and no more once it is all there', async () => {
  const { manager, history } = await aLongConversation()
  // Changes what the next reply will say. The store still holds the earlier view, so the first
  // load goes out.
  manager.fields = { hasMoreHistory: false }
  // The first call sets `loading` before it waits for anything, so the second finds no idle
  // session and returns. The third, after both, is stopped by `hasMoreHistory`.
  const loads = [history.loadOlder(), history.loadOlder()]
  expect(history.state.loading).toBe(true)
  await Promise.all(loads)
  await history.loadOlder()
  expect(manager.fake.askedKind('vrd:workbench', 'historyMore').length).toBe(1)
  expect(history.state.loading).toBe(false)
})

test('a jump is forgotten when its history fails to load, and when another session opens', async () => {
  const { manager, workbench, history } = await aLongConversation()
  // Fails one request only, so the same jump succeeds below and stays pending until the session
  // changes.
  manager.fail('historyJump', new Error('lost'))
  await history.loadAround('t1:request', () => {})
  expect(history.state.pendingJump).toBeNull()

  await history.loadAround('t1:request', () => {})
  expect(history.state.pendingJump).toEqual({ sessionId: 's1', id: 't1:request' })
  await workbench.execute({ kind: 'sessionOpen', id: 's2' })
  expect(history.state.pendingJump).toBeNull()
})
