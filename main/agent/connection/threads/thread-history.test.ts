/*
 * Checks how stored threads are opened, paged, searched and picked, through a whole connection
 * against the scripted runtime. Most tests store a thread of numbered questions and compare the
 * questions in the state with the expected range, which shows gaps, duplicates and wrong order at
 * once. Others make the runtime refuse, repeat or delay an answer to reach the edge cases. A
 * thread is only stored by the helper; the test opens it itself, so it can prepare the runtime
 * first.
 */
import { expect, test } from 'vitest'
import { noRolloutText, type RuntimeThread } from '../../../../common/runtime/index.ts'
import { anExchange, aRuntimeTurn } from '../../../../tests/support/scripted-runtime/index.ts'
import { aCommandApproval, aConnection, aResumption } from '../scripted-connection.fixture.ts'

async function aStoredThread(turnCount: number, given: Partial<RuntimeThread> = {}) {
  const setting = await aConnection()
  // `given` is spread after these turns, so a test that passes its own `turns` replaces them and
  // the count has no effect.
  const turns = Array.from({ length: turnCount }, (_, index) => anExchange(`q${index}`))
  const thread = setting.runtime.addThread({ cwd: setting.folder, turns, ...given })
  const { connection } = setting
  // Reads the state anew at each call, so the same function serves before and after a step.
  const questions = () => connection.state.items.flatMap(item => (item.type === 'userMessage' ? [item.text] : []))
  return { ...setting, thread, questions, open: () => connection.openKnownThread(thread.id) }
}

/**
 * The end is excluded: `range(25, 40)` runs from `q25` to `q39`, which makes 15 questions.
 */
const range = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `q${from + index}`)

test('a long thread opens at its end, and jumps and older pages fall into their places once', async () => {
  const { connection, open, questions } = await aStoredThread(40)
  const { navigation } = await open()
  expect(questions()).toEqual(range(25, 40))
  await connection.jumpHistory(navigation?.entries[3]?.id ?? '')
  // The jump brings in `q3` alone and leaves a gap from `q4` to `q24`.
  expect(questions()).toEqual(['q3', ...range(25, 40)])
  while (connection.historyCursor) await connection.moreHistory()
  // Paging back fills that gap and passes over `q3`, which is loaded already and must not appear a
  // second time.
  expect(questions()).toEqual(range(0, 40))
  expect(Object.keys(connection.state.turnTimings ?? {})).toHaveLength(40)
})

test('a turn that is longer than a page keeps its order when its end is read again after an interruption', async () => {
  // The items of 20 exchanges are put into one single turn, so a page boundary falls inside the
  // turn.
  const items = range(0, 20).flatMap(question => anExchange(question).items)
  const { connection, open, questions } = await aStoredThread(0, { turns: [aRuntimeTurn({ items })] })
  await open()
  await connection.moreHistory()
  // Reads the end of the thread again while the older items are loaded, so the two parts have to
  // be merged by position and not appended.
  await connection.reconcileTask(aResumption(null))
  expect(questions()).toEqual(range(0, 20))
})

test('a thread of the older kind is read whole, also to look for a message', async () => {
  const { connection, runtime, thread, open, questions } = await aStoredThread(20, { historyMode: 'legacy' })
  await open()
  expect(questions()).toEqual(range(0, 20))
  // Added after the opening, so it is missing from the loaded items and can only be found by
  // asking the runtime.
  thread.turns.push(anExchange('unseen'))
  expect(await connection.hasUserMessage('unseen')).toBe(true)
  expect(await connection.hasUserMessage('never')).toBe(false)
  // Shows that neither the opening nor the two searches used the paged request for a thread of
  // this kind.
  expect(runtime.requests('thread/items/list')).toEqual([])
})

test('a thread of another folder is not opened', async () => {
  const { connection, open } = await aStoredThread(1, { cwd: '/elsewhere' })
  await expect(open()).rejects.toMatchObject({ code: 'INVALID_THREAD' })
  expect(connection.state.threadId).toBeNull()
})

test('a thread that never had a turn opens empty, and can have taken no message', async () => {
  const { connection, runtime, thread, open } = await aStoredThread(0)
  // Refusing the resume with this text, for a thread without turns, is what marks it as never
  // started. The receipt below is then a rejection.
  runtime.refuseNext('thread/resume', noRolloutText + thread.id)
  expect(await open()).toMatchObject({ status: 'idle', items: [], error: undefined })
  expect(await connection.messageReceipt('m')).toEqual({ state: 'rejected' })
})

test('a missing history source is no proof that a thread never had a turn', async () => {
  const { runtime, thread, open } = await aStoredThread(0)
  runtime.refuseNext('thread/resume', noRolloutText + thread.id)
  // The second refusal leaves open whether there were turns, so the opening has to fail and name
  // the thread instead of showing it empty.
  runtime.refuseNext('thread/turns/list', `invalid paginated history lineage for ${thread.id}: missing source rollout`)
  await expect(open()).rejects.toMatchObject({ missingRolloutThreadId: thread.id })
})

test('an approval that is repeated during the resume is shown once, when its turn is known', async () => {
  const running = aRuntimeTurn({ status: 'inProgress' })
  const { runtime, thread, open } = await aStoredThread(0, { turns: [running] })
  runtime.next('thread/resume', usual => {
    const params = aCommandApproval({ threadId: thread.id, turnId: running.id })
    // The same id is asked twice before the resume is answered, at a time when the connection does
    // not yet know the running turn. One approval must remain.
    for (const id of [1, 1]) void runtime.client.ask({ id, method: 'item/commandExecution/requestApproval', params })
    return usual()
  })
  expect(await open()).toMatchObject({ status: 'running', turnId: running.id, approvals: [{ id: 1 }] })
})

test('a page that comes after another thread was chosen is dropped', async () => {
  const { connection, runtime, open } = await aStoredThread(40)
  await open()
  const page = runtime.holdNextAnswer('thread/items/list')
  const paging = connection.moreHistory()
  // Waits until the request has reached the runtime, so the other thread is surely opened while
  // the page is still on its way.
  await page.arrived
  await connection.openKnownThread(runtime.addThread({ cwd: connection.state.workspace?.path }).id)
  page.release()
  expect(await paging).toMatchObject({ items: [] })
})

test('a cursor that repeats ends a jump and a search', async () => {
  const { connection, runtime, open } = await aStoredThread(2)
  const { navigation } = await open()
  // Each page is empty and points to the same next one, so without a check for repeats the jump
  // would go on without end.
  runtime.handlers['thread/items/list'] = () => ({ data: [], nextCursor: 'again' })
  await expect(connection.jumpHistory(navigation?.entries[0]?.id ?? '')).rejects.toThrow('轮次历史分页异常')
  expect(await connection.hasUserMessage('never')).toBe(false)
})

test('only a thread that was listed for this very folder can be picked', async () => {
  const { connection, runtime, folder, thread, questions } = await aStoredThread(2)
  // Differs from the folder only by the slash at its end, which is enough to keep it out of the
  // list and to make picking it fail.
  const stranger = runtime.addThread({ cwd: `${folder}/` })
  expect(await connection.history()).toEqual([{ id: thread.id, preview: '未命名任务' }])
  await expect(connection.resume(stranger.id)).rejects.toMatchObject({ code: 'INVALID_THREAD' })
  await connection.resume(thread.id)
  expect(questions()).toEqual(range(0, 2))
  // Picking a listed thread loads its questions without resuming it in the runtime.
  expect(runtime.requests('thread/resume')).toEqual([])
})
