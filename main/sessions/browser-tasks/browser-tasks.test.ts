/*
 * Drives a session manager against a scripted runtime to pin down what a browser may do with a
 * task: list and open it, keep its tabs, continue or cancel its turn, and end its questions.
 * Failures are scripted on the runtime before the call that meets them. The outcome of a continue
 * message is read from the saved state, so these tests also show that it was persisted.
 */
import { expect, test } from 'vitest'
import type { BrowserTaskRecord } from '../../../common/browser/index.ts'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import { rpcErrorCodes } from '../../../common/runtime/index.ts'
import { aRuntimeItem, aRuntimeTurn } from '../../../tests/support/scripted-runtime/index.ts'
import { aCommandApproval } from '../../agent/connection/scripted-connection.fixture.ts'
import { RuntimeRpcError } from '../../agent/index.ts'
import { addChild } from '../../agent/sub-agents/family.fixture.ts'
import { aManager } from '../session-manager.fixture.ts'

const tabs: BrowserTaskRecord = {
  tabs: [{ id: 'tab', kind: 'website', url: 'https://example.org/', title: '' }],
  activeId: 'tab',
  closed: [],
}

/**
 * The turn is still running when this returns. Therefore resume() steers it, unless the test ends
 * the turn first, in which case a new one starts.
 */
async function aBrowserTask() {
  const setting = await aManager()
  const turn = await setting.startTask('查文献')
  const taskId = turn.threadId
  // Fields given by a test replace the defaults, because they are spread last.
  const resume = (given = {}) =>
    setting.manager.continueBrowser('alice', taskId, {
      operationId: 'op',
      attemptId: 'attempt',
      executionTaskId: taskId,
      check() {},
      ...given,
    })
  async function controlStatuses() {
    // Ordinary messages have no internalControl and fall out through the empty array, which leaves
    // one status for each continue message in the order they were stored.
    const records = Object.values((await setting.savedState()).userMessages[taskId] ?? {})
    return records.flatMap(({ internalControl }) => internalControl?.status ?? [])
  }
  return { ...setting, turn, taskId, resume, controlStatuses }
}

test('the list has what runs, waits or has ended, also before the account is loaded again', async () => {
  const { manager, runtime, act, startTask, projectId } = await aManager()
  const [done, asks] = [await startTask('done'), await startTask('asks'), await startTask('runs')]
  await act('sessionNew', {})
  runtime.endTurn(done.threadId)
  // Not awaited, because the approval is left unanswered, and that is what keeps the task waiting.
  void runtime.ask('item/commandExecution/requestApproval', aCommandApproval(asks))
  const byTitle = async () => Object.fromEntries((await manager.taskStatus('alice')).map(task => [task.title, task]))

  await expect.poll(byTitle).toMatchObject({
    done: { status: 'completed', unread: true, projectId, projectName: 'cells' },
    asks: { status: 'waiting', reasons: ['主对话有待处理事项'], matterIds: [expect.stringMatching(/^waiting:/)] },
    runs: { status: 'running', unread: false, matterIds: [] },
  })
  const { done: completed, ...others } = await byTitle()
  // For an ended task, the matter to look at is its unread result.
  expect(completed?.matterIds).toEqual([completed?.attention?.id])
  // Just asks and runs are left beside done, so the empty new session is not listed.
  expect(Object.keys(others).length).toBe(2)

  await manager.close()
  // The number of clients is compared after the next listing, which shows that stored tasks are
  // read without launching a runtime.
  const started = runtime.clients.length
  // A task that was running when the manager closed is listed as interrupted, while the unread
  // mark of the ended one survives.
  expect(await byTitle()).toMatchObject({ done: { unread: true }, runs: { status: 'interrupted' } })
  expect(runtime.clients).toHaveLength(started)
  await expect(manager.taskStatus('bob')).rejects.toThrow('OWNER_MISMATCH')

  // The manager is still closed here, so this open has to load the account first. It also marks
  // the result as seen, which the second listing below shows.
  await manager.openStatusTask('alice', done.threadId)
  expect(await act('snapshot', {})).toMatchObject({ sessionId: done.threadId, state: { items: [{ text: 'done' }] } })
  expect(await byTitle()).toMatchObject({ done: { status: 'completed', unread: false } })
  await expect(manager.openStatusTask('alice', 'unknown')).rejects.toThrow('TASK_UNAVAILABLE')
})

test('only an open session of a project that is not archived has a browser, whose tabs follow its thread', async () => {
  const { manager, runtime, act, write, addSession, projectId } = await aManager()
  // A draft has a browser before its first message.
  const draftId = (await act('sessionNew', {})).sessionId ?? ''
  expect(await manager.browserTask(draftId)).toEqual({ tabs: [], activeId: null, closed: [] })
  await manager.saveBrowserTask('alice', draftId, tabs)
  // The first message turns the draft into a thread with an id of its own, and the tabs saved
  // under the draft's id are found under the new one.
  const taskId = (await write(draftId, '查文献')).sessionId ?? ''
  expect(await manager.browserTask(taskId)).toEqual(tabs)
  const names = { taskTitle: '查文献', projectId, projectName: 'cells', executionName: '主智能体' }
  expect(await manager.browserTaskMetadata('alice', taskId)).toEqual(names)

  // Selects another session, so that openBrowserTask has to bring the task back.
  await act('sessionNew', {})
  await manager.openBrowserTask('alice', taskId)
  const { sessionId, sessions } = await act('snapshot', {})
  expect(sessionId).toBe(taskId)
  expect(sessions.find(({ id }) => id === taskId)?.browserTabCount).toBe(1)

  // The draft's id went out of use with its first message, so a save under it is refused in the
  // same way as one for another account.
  await expect(manager.saveBrowserTask('alice', draftId, tabs)).rejects.toThrow('账号已切换。')
  await expect(manager.saveBrowserTask('bob', taskId, tabs)).rejects.toThrow('账号已切换。')
  await expect(manager.checkBrowserTask('bob', taskId)).rejects.toThrow('OWNER_MISMATCH')
  // A stored session that was not opened has no connection, and so no browser.
  await expect(manager.checkBrowserTask('alice', addSession('closed'))).rejects.toThrow('TASK_UNAVAILABLE')
  await expect(manager.browserTaskMetadata('alice', taskId, 'stranger')).rejects.toThrow('TASK_UNAVAILABLE')
  runtime.endTurn(taskId)
  await act('projectUpdate', { id: projectId, archived: true })
  await expect(manager.browserTask(taskId)).rejects.toThrow('TASK_UNAVAILABLE')
  // Archiving the project also takes its tasks off the list.
  expect(await manager.taskStatus('alice')).toEqual([])
})

test('recent sites are kept once for each origin, 24 of them, and 12 are handed out', async () => {
  // Neither entry is a usable recent: 7 has no fields and the other has no title. The first
  // listing below therefore comes out empty.
  const { manager, act, savedState, world } = await aManager({ state: () => ({ browserRecents: [7, { url: '?' }] }) })
  await act('snapshot', {})
  const visit = (url: string, title = '') => manager.recordBrowserRecent('alice', { url, title })
  expect(await manager.browserRecents('alice')).toEqual([])
  // Sites 0 to 24 make 25 visits. The last one pushes out site 0, which leaves 24 down to 1.
  for (let site = 0; site < 25; site++) await visit(`https://site${site}.example/`)
  // Site 20 moves to the front and its earlier entry goes, so there are still 24 and site 1 is
  // still the last.
  await visit('https://site20.example/again', '长'.repeat(300))

  const recents = await manager.browserRecents('alice')
  expect(recents[0]).toEqual({ url: 'https://site20.example/again', title: '长'.repeat(120), visitedAt: world.now })
  expect(new Set(recents.map(({ url }) => new URL(url).origin)).size).toBe(12)
  // With 24 stored, the slice from 23 holds the last entry alone. A twenty-fifth would show up
  // here as a second element.
  expect((await savedState()).browserRecents.slice(23)).toMatchObject([{ url: 'https://site1.example/' }])
  // The first is too short, the second does not parse, and the third has an opaque origin.
  for (const url of ['', 'no address', 'about:blank']) await expect(visit(url)).rejects.toThrow('浏览记录无效。')
  await expect(manager.browserRecents('bob')).rejects.toThrow('账号已切换。')
})

test('the agent is told to go on in a message that is never shown: a steer, or a new turn', async () => {
  const { runtime, act, taskId, resume, controlStatuses } = await aBrowserTask()
  // The turn is still running, so this goes out as a steer. After endTurn the second one starts a
  // turn.
  await resume()
  runtime.endTurn(taskId)
  await resume()
  expect(runtime.requests('turn/steer').length).toBe(1)
  // One of the two is the turn that started the task itself.
  expect(runtime.requests('turn/start').length).toBe(2)
  expect(await controlStatuses()).toEqual(['accepted', 'accepted'])
  expect((await act('snapshot', {})).state?.items.map(({ text }) => text)).toEqual(['查文献'])
})

test('a continue message whose answer is lost counts when the history has it', async () => {
  const { runtime, resume, controlStatuses } = await aBrowserTask()
  // The message arrives but its answer does not. The status is uncertain until the history shows
  // the message, and then the resume succeeds.
  runtime.loseNextAnswer('turn/steer')
  await resume()
  expect(await controlStatuses()).toEqual(['accepted'])
})

test('a refused continue message may be sent again, and one with an unknown outcome never', async () => {
  const { manager, runtime, taskId, resume, controlStatuses } = await aBrowserTask()
  // An explicit refusal proves that nothing was submitted, so the next resume is let through to
  // the runtime.
  runtime.refuseNext('turn/steer', 'no')
  await expect(resume()).rejects.toThrow('运行时明确拒绝')
  let arrive = (): unknown => undefined
  // Keeps the usual handling for later and reports an unknown outcome, as if the message were
  // still on its way.
  runtime.next('turn/steer', usual => {
    arrive = usual
    throw new RuntimeRpcError(rpcErrorCodes.submissionUnknown)
  })
  await expect(resume()).rejects.toThrow('暂未确认')
  await expect(resume()).rejects.toThrow('RESUME_DISPATCH_UNCERTAIN')
  expect(await controlStatuses()).toEqual(['rejected', 'uncertain'])
  // The refused steer and the uncertain one make two. The third resume was stopped before it sent
  // anything.
  expect(runtime.requests('turn/steer').length).toBe(2)

  // The message arrives late. The readiness check then finds it and lifts the bar.
  arrive()
  expect(await manager.browserResumeReady('alice', taskId)).toBe(true)
  await expect.poll(controlStatuses).toEqual(['rejected', 'accepted'])
})

test('a continue message that was lost with its runtime does not bar the next one', async () => {
  const { manager, runtime, act, taskId, resume } = await aBrowserTask()
  // Unlike in the test before, this message never arrives, so no history can settle it.
  runtime.refuseNext('turn/steer', '', rpcErrorCodes.submissionUnknown)
  await expect(resume()).rejects.toThrow('暂未确认')
  await expect(manager.browserResumeReady('alice', taskId)).rejects.toThrow('RESUME_DISPATCH_UNCERTAIN')
  // Closing ends the runtime that might still have delivered the message. Once the account is
  // loaded again, the doubt no longer bars a resume.
  await manager.close()
  await act('snapshot', {})
  expect(await manager.browserResumeReady('alice', taskId)).toBe(true)
})

test('a request that the browser has given up sends nothing', async () => {
  const { runtime, resume, controlStatuses } = await aBrowserTask()
  let checks = 0
  // The first two checks come before the message is stored and the third after it. Failing at the
  // third leaves a stored message that is marked rejected and was not sent.
  const check = () => (++checks < 3 ? undefined : Promise.reject(new Error('STALE_CONTROL')))
  await expect(resume({ check })).rejects.toThrow('STALE_CONTROL')
  expect(await controlStatuses()).toEqual(['rejected'])
  expect(runtime.requests('turn/steer')).toEqual([])
})

test('a human step blocks the agent until its question is ended', async () => {
  const { manager, runtime, turn, taskId } = await aBrowserTask()
  const blockers = () => manager.browserBlockers('alice', taskId)
  const call = { callId: 'call', tool: 'request_user_input' }
  const args = { purpose: 'human_action', questions: [aQuestion()] }
  const reply = runtime.ask('item/tool/call', { ...turn, ...call, arguments: args })
  await expect.poll(blockers).toMatchObject({ code: 'HITL_PENDING', pending: [{ executionTaskId: taskId }] })

  const { key = '', revision = 0 } = (await blockers()).pending[0] ?? {}
  const end = (expectedRevision: number) =>
    manager.endBrowserQuestion('alice', taskId, { key, expectedRevision, submissionId: 'end', check() {} })
  // A revision other than the one the question has now is refused, and the question stays open.
  await expect(end(revision + 1)).rejects.toMatchObject({ code: 'HITL_STALE' })
  // Not awaited yet, because the runtime's answer and the completed item have to be played in
  // between.
  const ending = end(revision)
  const { result } = await reply
  const item = aRuntimeItem('dynamicToolCall', { ...call, id: 'call', arguments: args, ...(result as object) } as never)
  runtime.notify('item/completed', { ...turn, item })
  await ending
  expect(await blockers()).toEqual({ pending: [] })

  // An open approval blocks as well, under a code of its own.
  void runtime.ask('item/commandExecution/requestApproval', aCommandApproval(turn))
  await expect.poll(blockers).toMatchObject({ code: 'APPROVAL_PENDING' })
})

test('a cancel stops the turn that the user saw and pauses the queue, but spares a later turn', async () => {
  const { manager, runtime, act, write, taskId } = await aBrowserTask()
  const cancel = (check = () => {}) => manager.cancelBrowserTask('alice', taskId, taskId, check)
  // A turn is running, so both messages wait in the queue.
  await write(taskId, 'second')
  await write(taskId, 'third')
  runtime.endTurn(taskId)
  // Ending the first turn lets 'second' start from the queue. This cancel is meant for the first
  // turn, finds a different one and interrupts nothing.
  await expect(cancel()).rejects.toThrow('STALE_CONTROL')
  expect(runtime.requests('turn/interrupt')).toEqual([])

  await cancel()
  const { state, composer } = await act('snapshot', {})
  expect(state?.status).toBe('interrupted')
  // The second cancel stops the turn of 'second', so 'third' is what remains, held back by the
  // pause.
  expect(composer.items.length).toBe(1)
  expect(Boolean(composer.paused)).toBe(true)
})

test('a sub-agent is named, and goes on through a control of its tree', async () => {
  const { manager, runtime, turn, taskId, resume } = await aBrowserTask()
  // The child is not in the task's tree yet, so it cannot be continued.
  await expect(resume({ executionTaskId: 'child' })).rejects.toThrow('TASK_UNAVAILABLE')
  addChild(runtime, taskId, 'child', { turns: [aRuntimeTurn({ id: 'work', status: 'inProgress' })] })
  await runtime.ask('item/commandExecution/requestApproval', aCommandApproval({ threadId: 'child', turnId: 'work' }))
  expect(await manager.browserTaskMetadata('alice', taskId, 'child')).toMatchObject({ executionName: 'child' })

  // The answer depends on the attempt: the default 'attempt' is submitted and any other fails.
  runtime.handlers['agent/control'] = ({ clientActionId, targetThreadId }) => ({
    receipt: { clientActionId, targetThreadId, status: clientActionId === 'attempt' ? 'submitted' : 'failed' },
  })
  await resume({ executionTaskId: 'child' })
  // A failed receipt is treated as uncertain, not as permission to try again.
  await expect(resume({ executionTaskId: 'child', attemptId: 'other' })).rejects.toThrow('RESUME_DISPATCH_UNCERTAIN')
  const control = {
    rootThreadId: turn.threadId,
    targetThreadId: 'child',
    operation: 'followup',
    expectedTurnId: 'work',
  }
  expect(runtime.requests('agent/control')[0]).toMatchObject(control)
  // The sub-agent works within its task and is not listed as one of its own.
  expect((await manager.taskStatus('alice')).map(task => task.taskId)).toEqual([taskId])
})
