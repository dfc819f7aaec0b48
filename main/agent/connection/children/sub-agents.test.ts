/*
 * Checks how a root conversation takes in, shows and controls its sub-agents, against a scripted
 * runtime. `aFamily` starts a root turn and puts a child into the runtime without a word to the
 * connection, so each test decides how the child is found: by a request, a notification or a sync.
 * From there the tests follow the tree's summaries and the child's own state through loading,
 * failures, controls and the loss of the runtime. Handlers on the runtime can be replaced midway,
 * which is how answers are refused, lost or changed.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ControlReceipt, RuntimeThread, TurnError } from '../../../../common/runtime/index.ts'
import { aRuntimeItem, aRuntimeTurn } from '../../../../tests/support/scripted-runtime/index.ts'
import { addChild, spawnedBy } from '../../sub-agents/family.fixture.ts'
import { aCommandApproval, aMessage, aRunningTurn } from '../scripted-connection.fixture.ts'

/**
 * The tree exists only under a multi-agent policy. Without this one, `aFamily` would stop at its
 * own error.
 */
const executionPolicy = { version: 1, multiAgentVersion: 'v2', memoryVersion: 'v1', maxConcurrentSubagents: 4 } as const
/**
 * The ids of the child and of its running turn as `aFamily` makes them. A message with other ids
 * would not belong to that turn.
 */
const ofChild = { threadId: 'child', turnId: 'work' }

/** The runtime has a child at work, of which the connection hasn't heard yet. */
async function aFamily(given: (rootId: string) => Partial<RuntimeThread> = () => ({})) {
  // The root turn has to run first, since the child's turn names it as its `rootTurnId`.
  const setting = await aRunningTurn({ executionPolicy })
  const { runtime, connection, threadId, turnId } = setting
  const turn = aRuntimeTurn({ id: 'work', status: 'inProgress', rootTurnId: turnId })
  // `given` is spread last, so a test can override any field of the child, such as `sessionId`.
  addChild(runtime, threadId, 'child', { turns: [turn], ...given(threadId) })
  const tree = connection.agentTree
  if (!tree) throw new Error('There is no tree')
  // The receipt can be read only after a control has arrived, and it then echoes that control's
  // ids. A lost answer can thus be made up for by reading.
  const answerControls = (status: ControlReceipt['status']) => {
    runtime.handlers['agent/control'] = ({ clientActionId, targetThreadId }) => {
      const receipt = { clientActionId, targetThreadId, status }
      runtime.handlers['agent/control/read'] = () => ({ receipt })
      return { receipt }
    }
  }
  const control = {
    rootThreadId: threadId,
    targetThreadId: 'child',
    operation: 'followup' as const,
    clientActionId: 'a',
  }
  return { ...setting, tree, childTurn: turn, answerControls, control }
}

test("an unknown child's request loads it, and never reaches the user", async () => {
  const { runtime, connection, tree } = await aFamily()
  // This request is the first the connection hears of the child, so the child has to be loaded
  // before there is a reply.
  const reply = await runtime.ask('item/commandExecution/requestApproval', aCommandApproval(ofChild))
  expect(JSON.stringify(reply)).toMatch(/decline|PARENT_INTERACTION_REQUIRED/)
  expect(tree.summaries()).toMatchObject([{ displayName: 'child', status: 'running', activeTurnId: 'work' }])
  expect(connection.state.approvals).toEqual([])
})

test.each<[string, (rootId: string) => Partial<RuntimeThread>]>([
  ['of the second level', rootId => ({ source: spawnedBy(rootId, 'child', 2) })],
  ['with a nested path', rootId => ({ source: spawnedBy(rootId, 'a/b') })],
  ['of another root', () => ({ sessionId: 'other' })],
  ['that is ephemeral', () => ({ ephemeral: true })],
])('a thread %s is refused', async (_, given) => {
  const { runtime, tree } = await aFamily(given)
  const reply = await runtime.ask('item/commandExecution/requestApproval', aCommandApproval(ofChild))
  // The refusal goes to the one who asked. It isn't a failed load, so `loadError` stays undefined
  // and the tree stays empty.
  expect(reply).toMatchObject({ error: { message: 'AGENT_NOT_IN_TREE' } })
  expect(tree.summaries()).toEqual([])
  expect(tree.loadError).toBeUndefined()
})

test('what a child says while it loads is shown once, and is unread only while nobody watches', async () => {
  const { runtime, tree, childTurn } = await aFamily()
  const item = aRuntimeItem('agentMessage', { text: '你好', phase: 'commentary', status: 'inProgress' })
  // The text is already in the thread that will be loaded, and it arrives again as a delta. Simply
  // appending would show '你好你好'.
  childTurn.items.push(item)
  const thought = aRuntimeItem('reasoning', { summary: ['想'], content: [], status: 'inProgress' })
  childTurn.items.push(thought)
  runtime.notify('item/agentMessage/delta', { ...ofChild, itemId: item.id, delta: '你好' })
  runtime.notify('item/reasoning/summaryTextDelta', { ...ofChild, itemId: thought.id, summaryIndex: 0, delta: '想' })
  await expect.poll(() => tree.summaries()[0]?.preview).toBeTruthy()
  // Nobody watches, but the item is still in progress, and only completed items count as unread.
  expect(tree.summaries()).toMatchObject([{ preview: '你好', unread: 0 }])
  expect(tree.drivers[0]?.state.items.map(({ text }) => text)).toEqual(['你好', '想'])

  const complete = (id: string) =>
    runtime.notify('item/completed', { ...ofChild, item: { ...item, id, status: 'completed' } })
  // The same item completes twice and counts once, so `unread` is 1 and not 2.
  for (const id of [item.id, item.id]) complete(id)
  expect(tree.summaries()[0]?.unread).toBe(1)
  // Watching clears the count, and 'second' isn't added while it lasts.
  await tree.select('child', true)
  complete('second')
  expect(tree.summaries()[0]?.unread).toBe(0)

  // Ends the watching but keeps the selection. The 1 below is 'third' alone.
  await tree.select(null, false)
  complete('third')
  expect(tree.selectedThreadId).toBe('child')
  expect(tree.summaries()[0]?.unread).toBe(1)
})

test('a flood of notifications from a loading child gives way to a sync, but not the end of its turn', async () => {
  const { runtime, tree, childTurn } = await aFamily()
  const delta = { ...ofChild, itemId: 'answer', delta: '字' }
  // The loop never yields, so all 257 deltas arrive before the load can get any further.
  for (let count = 0; count < 257; count++) runtime.notify('item/agentMessage/delta', delta)
  // The spread makes a copy, so the runtime's own thread still lists the turn as in progress. The
  // 'completed' below can only come from this notification, which must outlive the flood.
  runtime.notify('turn/completed', { threadId: 'child', turn: { ...childTurn, status: 'completed' } })
  expect(tree.loadError).toBe('子任务事件较多，正在重新同步。')
  await expect.poll(() => tree.loadError).toBeUndefined()
  expect(tree.summaries()).toMatchObject([{ status: 'completed', activeTurnId: null }])
})

test('a failed load leaves no half-made child, and is made up for by itself', async () => {
  const { runtime, connection, tree } = await aFamily()
  // Only these two are faked, so promises and other timers still run during the load.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Restores the clock even if a check below fails. The restore further down is needed as well,
  // because `expect.poll` waits by real timers.
  onTestFinished(() => void vi.useRealTimers())
  // The thread is found and only its items are refused, so the load fails with the child half
  // made.
  runtime.refuseNext('thread/items/list', 'busy')
  await expect(tree.sync()).rejects.toThrow()
  expect(connection.agentTreeView()).toMatchObject({ nodes: [], treeStatus: 'unavailable' })
  // The test asks for no second sync: moving the clock by a second is enough to set off the retry.
  await vi.advanceTimersByTimeAsync(1000)
  vi.useRealTimers()
  await expect
    .poll(() => connection.agentTreeView())
    .toMatchObject({ nodes: [{ status: 'running' }], error: undefined })
})

test('children that can’t be read close neither their root’s conversation nor the way for a message', async () => {
  const { runtime, connection, reconnect, threadId } = await aFamily()
  await connection.stop()
  // Refuses one request. The root's turn must start all the same, and only the tree reports the
  // trouble.
  runtime.refuseNext('thread/list', 'busy')
  expect(await connection.start(aMessage())).toMatchObject({ status: 'running' })
  expect(connection.agentTreeView()?.treeStatus).toBe('unavailable')
  await connection.close()

  const reopened = await reconnect()
  runtime.refuseNext('thread/list', 'busy')
  expect(await reopened.openKnownThread(threadId)).toMatchObject({ threadId, error: undefined })
})

test('a control is sent once, though it is repeated and its answer is lost', async () => {
  const { runtime, tree, answerControls, control, threadId } = await aFamily()
  answerControls('queued')
  // The control arrives but its answer doesn't, so the 'queued' below has to be found by reading
  // the receipt.
  runtime.loseNextAnswer('agent/control')
  // All four carry the action id 'a'. The first two are equal and share one sending, the third has
  // another operation and conflicts, and the fourth aims at the root, which is no child in the
  // tree. `allSettled` keeps this order for the comparison.
  const outcomes = await Promise.allSettled(
    [control, control, { ...control, operation: 'message' as const }, { ...control, targetThreadId: threadId }].map(
      request => tree.control(request),
    ),
  )
  expect(outcomes).toMatchObject([
    { value: { status: 'queued' } },
    { value: { status: 'queued' } },
    { reason: { message: 'AGENT_ACTION_CONFLICT' } },
    { reason: { message: 'AGENT_NOT_IN_TREE' } },
  ])
  expect(runtime.requests('agent/control')).toHaveLength(1)

  // The refresh replaces the receipt that is held, so there is still one entry and not a second.
  runtime.handlers['agent/control/read'] = () => ({ receipt: { ...control, status: 'cancelled' } })
  await tree.refreshReceipts()
  expect(tree.controlReceipts).toMatchObject([{ status: 'cancelled' }])
})

test('an interruption of the whole tree ends root and child and keeps the runtime', async () => {
  const { connection, answerControls, control, threadId } = await aFamily()
  const child = await connection.childService('child')
  answerControls('stopped')
  // A followup to a child is turned away here, although `tree.control` takes the same request.
  await expect(connection.controlAgent(control)).rejects.toMatchObject({ code: 'AGENT_ROOT_ONLY' })
  await connection.controlAgent({ ...control, operation: 'interrupt', targetThreadId: threadId })
  // One control aimed at the root ends both turns, and the client stays connected.
  expect(connection.state.status).toBe('interrupted')
  expect(child.state.status).toBe('interrupted')
  expect(connection.connected).toBe(true)
})

test('a child whose turn fails is shown as failed, and its root goes on', async () => {
  const { runtime, connection, tree, answerControls } = await aFamily()
  await connection.childService('child')
  answerControls('stopped')
  // The message is empty, so the failure has to be recognised by the status and the error info.
  // The cast allows for the fields left out.
  runtime.endTurn('child', {
    status: 'failed',
    error: { message: '', divurErrorInfo: 'serverOverloaded' } as TurnError,
  })
  // The end of the child's turn leads to one look at its background terminals, and the test waits
  // for it before it reads the status.
  await expect.poll(() => runtime.requests('thread/backgroundTerminals/list')).toHaveLength(1)
  await expect.poll(() => tree.summaries()[0]?.status).toBe('failed')
  expect(connection.state.status).toBe('running')
})

test('the model stays while a child works on after its root, or can’t be asked', async () => {
  const { runtime, connection, threadId } = await aFamily()
  runtime.endTurn(threadId)
  // The root's turn is over, but the child's still runs and shares the model, so a switch is
  // refused.
  await expect(connection.assertModelSwitchIdle()).rejects.toMatchObject({ code: 'MODEL_SWITCH_BUSY' })
  expect(connection.agentTreeView()?.treeStatus).toBe('children_running')
  runtime.endTurn('child')
  await connection.assertModelSwitchIdle()
  // When the children can't be listed, the answer is the same as if one were at work.
  runtime.refuseNext('thread/list', 'busy')
  await expect(connection.assertModelSwitchIdle()).rejects.toMatchObject({ code: 'MODEL_SWITCH_BUSY' })
})

test('a child is gone with its runtime, and starts none of its own', async () => {
  const { runtime, connection } = await aFamily()
  const child = await connection.childService('child')
  // The tree goes with the client, while the test still holds the child and can see what became of
  // it.
  runtime.client.crash()
  expect(connection.agentTree).toBeUndefined()
  expect(child.state.status).toBe('interrupted')
  // The call must fail and not connect anew, which the single client below confirms.
  await expect(child.moreHistory()).rejects.toThrow('子任务连接已更新，请重新打开。')
  expect(runtime.clients).toHaveLength(1)
})

test('a child that is found across a change of account is not shown', async () => {
  const { runtime, tree, world } = await aFamily()
  // The account changes while the request is on its way, so the check after the answer meets
  // another owner than the one before it.
  runtime.onRequest = () => Object.assign(world, { accountKey: 'bob' })
  await expect(tree.sync()).rejects.toThrow('AGENT_CONNECTION_CHANGED')
  expect(tree.summaries()).toEqual([])
})
