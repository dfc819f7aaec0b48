/*
 * Runs the sending queue against a test host and checks what reached the runtime, what still waits
 * and what was saved. A typical test opens a session, writes messages, then ends the turn or makes
 * a named wait fail or do something extra. Entries of `host.sent` read `start:a` for a message
 * that began a turn and `steer:b` for one that joined a running turn, while `host.items` pairs a
 * queued text with its status. Tests that involve the recovery fake the timers before the failure
 * and then advance them. Towards the end, a first send is interrupted at one wait after another.
 */
import { rm } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { anApproval, aRecovery } from '../../../common/conversation/conversation.fixture.ts'
import type { AgentTreeNode } from '../../../common/conversation/index.ts'
import { aHitlRecord } from '../../../common/questions/questions.fixture.ts'
import { aQueueItem, aSessionRow } from '../../../common/workbench/workbench.fixture.ts'
import { RuntimeRpcError, RuntimeTransportError } from '../../agent/index.ts'
import { composerAction } from './composer-action.ts'
import { aHost, anOpenSession, outcomeOf, type TestHost } from './queue-host.fixture.ts'
import type { SendingConnection } from './queue-host.ts'
import { repairQueueAfterRestart } from './queue-repair.ts'
import { composerOf, draftOf } from './session-records.ts'
import { reconnectTask } from './session-recovery.ts'

/**
 * The result is `unknown` so that a one-line step can return whatever its expression yields. Some
 * tests await it and others don't, so an asynchronous step belongs only in a table whose test
 * awaits `arrange`.
 */
type Arrange = (host: TestHost, connection: SendingConnection) => unknown
/**
 * A connection that drops once the request has been written. The error alone doesn't tell whether
 * the message arrived, so the tests use it for both cases.
 */
const cut = (method: string) => new RuntimeTransportError('RUNTIME_DISCONNECTED', '', { method, stage: 'written' })
const headOf = (host: TestHost) => host.composer.items[0]?.id ?? ''
/**
 * A stop is a count that goes up, from 0 to 1 the first time. A send notices it by comparing with
 * the count it started from, so a stop made before the send has no effect on it.
 */
const stop = (host: TestHost) => host.stopVersions.set(host.sessionId, (host.stopVersions.get(host.sessionId) ?? 0) + 1)
/**
 * Changes the answers in place, so it takes effect only on a connection whose state already has
 * `interactions`.
 */
const doubtAnAnswer: Arrange = (_, { state }) =>
  Object.assign(state.interactions?.answers ?? {}, { q: { status: 'uncertain' } })
const table = { id: 'f1', name: 'counts.csv', size: 3, kind: 'file' } as const

// No turn runs when `a` is written, so it leaves at once. The other two wait, and each end of a
// turn lets exactly one of them go.
test('messages written during a turn go one by one, in order', async () => {
  const { host } = await anOpenSession()
  await host.write('a', 'b', 'c')
  expect(host.sent).toEqual(['start:a'])
  expect(host.items).toEqual(['b:queued', 'c:queued'])
  await host.endTurn()
  await host.endTurn()
  expect(host.sent).toEqual(['start:a', 'start:b', 'start:c'])
  expect(host.items).toEqual([])
})

test('a message written just as the turn ends does not overtake the one that waits', async () => {
  const { host, connection } = await anOpenSession()
  await host.write('a', 'b')
  // Set directly instead of through `endTurn`, so the session already looks idle while nothing has
  // moved the queue on. Writing `c` now has to send the waiting `b` and put `c` behind it.
  connection.state.status = 'completed'
  await host.write('c')
  expect(host.sent).toEqual(['start:a', 'start:b'])
  expect(host.items).toEqual(['c:queued'])
})

test('sent by hand, a waiting message steers the turn and lifts the pause', async () => {
  const { host, connection } = await anOpenSession()
  await host.write('a', 'b', 'c')
  await host.act({ type: 'pause' })
  // Read before the dispatch, because the message leaves the queue with it. The document's id is
  // still needed afterwards, as the record of the sent message is kept under it.
  const { id, document } = host.composer.items[0] ?? aQueueItem()
  await host.act({ type: 'dispatch', id })
  expect(host.sent).toEqual(['start:a', 'steer:b'])
  expect(host.items).toEqual(['c:queued'])
  expect(host.composer.paused).toBeNull()
  expect(connection.userMessages[document.id]?.pendingSteer).toMatchObject({ turnId: 'turn-1', status: 'accepted' })
})

const child = (host: TestHost) => {
  host.agentTreeOf = () => ({ nodes: [{ status: 'running' } as AgentTreeNode] })
}
const fromCloud = (host: TestHost, hasAccess: boolean) => {
  host.data.cloudQueues = { s1: true }
  host.cloudQueueAccess.set('s1', () => hasAccess)
}
/**
 * Gives the host further connections with a running turn. The limit counts active sessions: once
 * the turn in `s1` has ended, four others leave a fifth place free, and five others leave none.
 */
const othersRun = async (host: TestHost, count: number) => {
  for (let index = 0; index < count; index++) (await host.getRuntime(`other-${index}`)).state.status = 'running'
}

// The last two columns tell whether `b` is sent and which pause the queue shows. A row with
// `false` and `null` is a queue that waits without being paused, for instance behind a failed head
// or an open edit.
test.each<[string, Arrange, 'completed' | 'failed' | 'interrupted', boolean, string | null]>([
  ['failed', () => {}, 'failed', false, '上次执行失败'],
  ['was stopped', () => {}, 'interrupted', false, '上次执行已停止'],
  ['ends in the background', host => host.open('s2'), 'completed', false, '切回此会话后点击继续发送'],
  ['leaves a sub-agent running', child, 'completed', false, null],
  ['leaves an approval', (_, { state }) => state.approvals.push(anApproval()), 'completed', false, null],
  ['ends during an edit', host => host.act({ type: 'edit', id: headOf(host) }), 'completed', false, null],
  [
    'ends before a failed head',
    host => host.composer.items.unshift(aQueueItem({ status: 'failed' })),
    'completed',
    false,
    null,
  ],
  ['leaves an answer in doubt', doubtAnAnswer, 'completed', false, '请先核对异步答复的发送结果。'],
  ['ends beside four others', host => othersRun(host, 4), 'completed', true, null],
  ['ends beside five others', host => othersRun(host, 5), 'completed', false, '当前执行数量已达上限，请稍后继续'],
  [
    'of a phone ends in the background',
    host => host.open('s2').then(() => fromCloud(host, true)),
    'completed',
    true,
    null,
  ],
  ['of a phone that is gone ends', host => fromCloud(host, false), 'completed', false, null],
  [
    'of a phone ends beside another',
    host => othersRun(host, 1).then(() => fromCloud(host, true)),
    'completed',
    false,
    null,
  ],
])('a turn that %s', async (_, arrange, status, sendsNext, paused) => {
  const { host, connection } = await anOpenSession()
  await host.write('a', 'b')
  await arrange(host, connection)
  // The session is named here and in the last check because some rows have opened `s2` by then,
  // and the turn that ends is still the one of `s1`.
  await host.endTurn(status, 's1')
  expect(host.sent.includes('start:b')).toBe(sendsNext)
  expect(composerOf(host.data, 's1').paused).toBe(paused)
})

// The queue is empty when the turn ends, so the undo has to make up for it: after a completed turn
// the message goes out at once, after a failed one it comes back to a paused queue.
test.each([
  ['completed', ['start:a', 'start:b'], null],
  ['failed', ['start:a'], '上次执行失败'],
] as const)('a removed message comes back after its turn has %s', async (status, sent, paused) => {
  const { host } = await anOpenSession()
  await host.write('a', 'b')
  await host.act({ type: 'remove', id: headOf(host) })
  await host.endTurn(status)
  await host.act({ type: 'undo' })
  expect(host.sent).toEqual(sent)
  expect(host.composer.paused).toBe(paused)
})

test('a message that becomes a draft again no longer holds back the next one', async () => {
  const { host } = await anOpenSession()
  await host.write('a', 'b', 'c')
  // `b` is the head and is being edited when the turn ends, which holds back `c` too. Detaching
  // the edit takes `b` out of the queue, so `c` goes next without another end of a turn.
  await host.act({ type: 'edit', id: headOf(host) })
  await host.endTurn()
  await host.act({ type: 'detachEdit' })
  expect(host.sent).toEqual(['start:a', 'start:c'])
})

// The status depends on what is known about the message. It is `failed` where it certainly did not
// get through, so it can be sent again, and `uncertain` where it may have arrived and a second
// send could double it. Nested `at` calls pick a later moment: a step at `restore` or `thread`
// prepares what happens at the `persist` that follows.
test.each<[string, Arrange, string, string]>([
  ['a refusal', host => host.failAt('request', new RuntimeRpcError(-32602)), 'failed', '运行时明确拒绝'],
  ['an unknown outcome', host => host.failAt('request', new RuntimeRpcError(-32080)), 'uncertain', '暂未确认'],
  ['a lost response', host => host.failAt('response', cut('turn/start')), 'uncertain', '暂未确认'],
  ['any failure before it leaves', host => host.failAt('thread', new Error('EACCES')), 'failed', '尚未发送'],
  ['a full disk', host => host.at('restore', () => host.failAt('persist', new Error())), 'failed', '尚未发送'],
  [
    'a full disk at the last moment',
    host => host.at('thread', () => host.failAt('persist', new Error())),
    'failed',
    '尚未发送',
  ],
  ['a missing folder', host => rm(host.folder, { recursive: true }), 'failed', '本地目录或附件不可用'],
  ['no model', (_, connection) => Object.assign(connection, { selectedModel: undefined }), 'failed', '当前模型未配置'],
  ['an early stop', host => host.at('restore', () => stop(host)), 'failed', '本次发送已被停止'],
  ['a stop while the thread starts', host => host.at('thread', () => stop(host)), 'failed', '本次发送已停止'],
  [
    'a stop during the last save',
    host => host.at('thread', () => host.at('persist', () => stop(host))),
    'failed',
    '本次发送已停止',
  ],
])('%s is saved with the message and pauses the queue', async (_, arrange, status, text) => {
  const { host, connection } = await anOpenSession()
  await arrange(host, connection)
  expect(await outcomeOf(host.write('a'))).not.toBe('done')
  const error = expect.stringContaining(text)
  // Looks at the disk rather than at memory, since the reason must outlive a restart. In the rows
  // where a save fails, a later save therefore has to get through.
  expect(host.disk.composers.s1).toMatchObject({ paused: error, items: [{ status, error }] })
  if (status === 'failed') expect(host.sent).toEqual([])
})

// The rows with a code are refused outright. In the two that begin with `done` the operation
// succeeds, but the message is queued and the pause says what it waits for.
test.each<[Arrange, string]>([
  [host => host.composer.items.push(aQueueItem({ status: 'uncertain' })), 'QUEUE_UNCERTAIN'],
  [host => Object.assign(host.data.pending, { s1: {} }), 'QUEUE_UNCERTAIN'],
  [doubtAnAnswer, 'ANSWER_UNCERTAIN'],
  [(_, { state }) => Object.assign(state, { status: 'running', model: 'm2' }), 'MODEL_TURN_MISMATCH'],
  [host => Object.assign(host.composer, { editingId: 'q1' }), 'QUEUE_EDITING'],
  [host => Object.assign(host, { archived: true }), 'INVALID_THREAD'],
  [(_, { state }) => Object.assign(state, { status: 'stopping' }), 'done 等待当前操作完成后继续'],
  [(_, { state }) => Object.assign(state, { recovery: { phase: 'waiting' } }), 'done 正在恢复连接，消息已加入队列'],
])('a send by hand is held back (%#)', async (arrange, expected) => {
  const { host, connection } = await anOpenSession()
  draftOf(host.data, 's1').text = 'a'
  arrange(host, connection)
  // Outcome and pause are joined into one text, so a single expected string can cover either or
  // both, as in `done` followed by the reason of the pause.
  expect(`${await outcomeOf(host.act({ type: 'sendNow' }))} ${host.composer.paused}`).toContain(expected)
  expect(host.sent).toEqual([])
})

test.each(['the user asks', 'the recovery asks'])(
  'a steer that never arrived is an unsent message again once %s',
  async who => {
    const { host, connection } = await anOpenSession()
    // Only these two are faked, so that a delay can be skipped while promises and file access go
    // on as usual. That real work may still be under way after the timers were advanced, hence the
    // `waitFor` below.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    await host.write('a', 'b')
    const id = headOf(host)
    // The error code leaves the steer in doubt until the user asks, while a dropped connection
    // sets off the recovery by itself. In both cases the request fails before the steer arrives.
    host.failAt('request', who === 'the user asks' ? new RuntimeRpcError(-32080) : cut('turn/steer'))
    await outcomeOf(host.act({ type: 'dispatch', id }))
    expect(host.items).toEqual(['b:uncertain'])
    // Despite its name, the operation finds out what became of the message. This one did not
    // arrive, so it ends as `failed` and can be sent again.
    if (who === 'the user asks') await host.act({ type: 'resolveAccepted', id })
    else await vi.advanceTimersByTimeAsync(2000)
    await vi.waitFor(() => expect(host.items).toEqual(['b:failed']))
    // The mark of the steer has to go as well. If it stayed, `switchModel` would take the message
    // for unsettled and refuse another model.
    expect(Object.values(connection.userMessages).filter(record => record.pendingSteer)).toEqual([])
  },
)

test('an operation on a queue that the window has not seen is refused', async () => {
  const { host } = await anOpenSession()
  await host.act({ type: 'pause' })
  // The pause has raised the revision of the queue, so an operation that still names revision 0
  // was based on an older view.
  const stale = composerAction(host, { sessionId: 's1', revision: 0, operation: { type: 'resume' } })
  expect(await outcomeOf(stale)).toBe('QUEUE_CHANGED 队列已更新，请重试。')
})

test('a message that arrived counts as sent, even if the list of sessions fails after it', async () => {
  const { host } = await anOpenSession()
  host.failAt('list', cut('thread/list'))
  expect(await outcomeOf(host.write('a'))).toBe('done')
  expect(host.items).toEqual([])
})

// The expected result is the same for three different situations. At `response` the message has
// already arrived and must not be sent again, while at `request` and `thread` it has not, so the
// recovery has to send it.
test.each([
  ['request', 'turn/start'],
  ['response', 'turn/start'],
  ['thread', 'thread/resume'],
])('the runtime drops at the %s, and the recovery gets the message there once', async (wait, method) => {
  const { host } = await anOpenSession()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  draftOf(host.data, 's1').attachments.push(table)
  host.failAt(wait, cut(method))
  await outcomeOf(host.write('a'))
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(host.disk.taskRecoveries?.s1?.phase).toBe('recovered'))
  expect(host.sent).toEqual(['start:a'])
  expect(host.items).toEqual([])
  expect(host.composer.paused).toBeNull()
  // The attachment must end up with the session as its one owner, whether the send itself or the
  // recovery got the message through.
  expect(host.data.historyAttachmentOwners).toEqual({ f1: ['s1'] })
})

test.each([
  ['never arrived', 'request', ['a:failed'], []],
  ['had arrived', 'response', [], ['start:a']],
])('of a message that %s before a stop cut it off, the recovery only finds that out', async (_, wait, items, sent) => {
  const { host, connection } = await anOpenSession()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const reconciled = vi.spyOn(connection, 'reconcileTask')
  // The stop and the drop fall into the same wait. The stop comes first, so the recovery starts
  // when the user no longer wants the turn.
  host.at(wait, () => {
    stop(host)
    throw cut('turn/start')
  })
  await outcomeOf(host.write('a'))
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(host.disk.taskRecoveries?.s1?.phase).toBe('recovered'))
  expect(host.items).toEqual(items)
  expect(host.sent).toEqual(sent)
  expect(host.composer.paused).toBe('用户请求停止当前执行')
  // The recovery may ask the runtime what happened, but any other action could take up the stopped
  // work again.
  expect(reconciled.mock.calls.filter(([{ action }]) => action !== 'check')).toEqual([])
})

// With a confirmed stop `reconnectTask` resumes the execution and passes no pause, so the old one
// is lifted. Without it no turn will follow that could move the queue on, so the pause it already
// had is kept.
test.each([
  [true, null],
  [false, '自动恢复已结束，消息已保留'],
])('with a confirmed stop (%s), the pause after a reconnect by hand is %s', async (stopConfirmed, paused) => {
  const { host, connection } = await anOpenSession()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  host.composer.items = [aQueueItem()]
  host.composer.paused = '自动恢复已结束，消息已保留'
  connection.state.recovery = aRecovery({ phase: 'failed', turnId: 'turn-1', stopConfirmed })
  await reconnectTask(host, 's1')
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(host.disk.taskRecoveries?.s1?.phase).toBe('recovered'))
  expect(host.composer.paused).toBe(paused)
})

test('the first send moves all that belongs to a draft session to its thread', async () => {
  const { host, connection } = await anOpenSession('draft:1')
  const { data } = host
  data.locals = [aSessionRow({ id: 'draft:1', name: '新会话', draft: true })]
  data.pins = { 'draft:1': true }
  data.browserTasks = { 'draft:1': { tabs: [] } }
  data.attention = { 'draft:1': {} }
  data.homeSubmissions = { key: { key: 'key', sessionId: 'draft:1', projectId: 'p1', status: 'prepared' } }
  const renamed = vi.fn()
  host.events.on('browser-task-renamed', renamed)
  // From before this send, so it must not stop it.
  stop(host)
  // The leading space and the length test the name given to the session: it is trimmed and then
  // cut from 70 characters to 60.
  await host.write(` ${'x'.repeat(70)}`)

  const { remoteAliases, ...rest } = host.disk
  // Searching the saved state as text finds the old id both as a key and inside a value.
  // `remoteAliases` is set apart first because it is the one place that must still know it.
  expect(JSON.stringify(rest)).not.toContain('draft:1')
  expect(remoteAliases).toEqual({ 'draft:1': 'thread-1' })
  expect(rest).toMatchObject({ sessionId: 'thread-1', pins: { 'thread-1': true }, locals: [{ name: 'x'.repeat(60) }] })
  expect([...host.runtimes]).toEqual([['thread-1', connection]])
  expect(renamed.mock.calls).toEqual([['draft:1', 'thread-1']])
})

test.each(['thread', 'rename'])("a stop at the wait '%s' of a first send keeps the message", async wait => {
  const { host } = await anOpenSession('draft:1')
  host.at(wait, () => stop(host))
  expect(await outcomeOf(host.write('a'))).toBe('TURN_STOPPED 本次发送已停止，消息已保留。')
  expect(host.sessionId).toBe('thread-1')
  expect(host.items).toEqual(['a:failed'])
  expect(host.sent).toEqual([])
})

/** Runs a first send once for each of its waits, and steps in there. */
async function* atEveryWait(stepIn: (host: TestHost) => void) {
  for (let index = 1; ; index++) {
    const { host } = await anOpenSession('draft:1')
    draftOf(host.data, 'draft:1').text = 'secret'
    // The draft has to be on disk from the start. Otherwise a kill at the first wait, before any
    // save, would lose the text and prove nothing about the send.
    host.disk = structuredClone(host.data)
    host.onWait = () => host.waits.length === index && stepIn(host)
    await outcomeOf(host.act({ type: 'enqueue' }))
    // Fewer waits than `index` means that the previous pass stepped in at the last one. The check
    // keeps the loop from passing on too little: with 10 waits it ends at 11 and holds, with 9 it
    // ends at 10 and fails.
    if (host.waits.length < index) return expect(index).toBeGreaterThan(10)
    yield { host, wait: host.waits[index - 1] }
  }
}

test('killed at any wait of a send, the message arrives once after the user has checked and sent what is left', async () => {
  let atKill: Pick<TestHost, 'disk' | 'received'> | undefined
  // The copy taken at the wait is what a kill would leave behind: the saved state and what the
  // runtime had received. The first host runs on to its end, but nothing after the copy counts.
  for await (const _ of atEveryWait(({ disk, received }) => (atKill = structuredClone({ disk, received })))) {
    const host = await aHost()
    host.data = atKill?.disk ?? host.data
    host.received.push(...(atKill?.received ?? []))
    Object.values(host.data.composers).forEach(repairQueueAfterRestart)
    // Cancels the recovery that opening the session may have started, so that the steps of the
    // user below settle the message.
    await host.recoveries.get(await host.open(host.sessionId))?.coordinator.cancel()
    // If the message had arrived, this empties the queue and the next two steps find nothing to
    // do. If not, it stays and is dispatched. A kill before the text left the draft is covered by
    // `sendNow`.
    if (host.items[0] === 'secret:uncertain') await host.act({ type: 'resolveAccepted', id: headOf(host) })
    if (host.items.length > 0) await host.act({ type: 'dispatch', id: headOf(host) })
    if (draftOf(host.data, host.sessionId).text) await host.act({ type: 'sendNow' })
    expect(host.sent).toEqual(['start:secret'])
    expect(host.items).toEqual([])
  }
})

test('switched at any wait of a send, the next account gets nothing of it', async () => {
  const untouched = (await aHost()).data
  for await (const { host, wait } of atEveryWait(host => host.switchAccount())) {
    expect(host.data).toEqual(untouched)
    expect(host.runtimes.size).toBe(0)
    // Once the wait `request` has been reached, the message can't be called back, so exactly one
    // was sent. Before that the switch must keep it from leaving.
    const hadLeft = host.waits.slice(0, host.waits.lastIndexOf(wait ?? '') + 1).includes('request')
    expect(host.sent.length, wait).toBe(hadLeft ? 1 : 0)
  }
})

// Most rows make the session busy beforehand. The two that act at `selectModel` change it during
// the last wait, after the earlier checks have passed, so only the check that follows can notice.
test.each<[string, Arrange]>([
  ['done', () => {}],
  ['MODEL_SWITCH_BUSY', host => host.composer.items.push(aQueueItem())],
  ['MODEL_SWITCH_BUSY', host => Object.assign(host.composer, { removed: { item: aQueueItem(), expires: Infinity } })],
  ['MODEL_SWITCH_BUSY', child],
  ['MODEL_SWITCH_BUSY', (_, { state }) => Object.assign(state.interactions ?? {}, { hitl: { k: aHitlRecord() } })],
  [
    'MODEL_SWITCH_BUSY',
    (_, { userMessages }) => Object.assign(userMessages, { m: { pendingSteer: { status: 'accepted' } } }),
  ],
  ['MODEL_SWITCH_BUSY', (host, { state }) => host.at('selectModel', () => (state.status = 'running'))],
  ['SESSION_CHANGED', host => host.at('selectModel', () => stop(host))],
])('a switch of the model ends with %s (%#)', async (expected, arrange) => {
  const { host, connection } = await anOpenSession()
  arrange(host, connection)
  expect(await outcomeOf(host.act({ type: 'model', value: 'm2' }))).toContain(expected)
  // A refused switch must leave the queue without a new model, even when the runtime had already
  // been asked to select it.
  expect(host.composer.model).toBe(expected === 'done' ? 'm2' : undefined)
})
