/*
 * Drives `attachRecovery` with a fake connection and a fake clock. A test breaks the link through
 * the `recovery-needed` event, or calls `restore` or `begin`, and then moves time forward so that
 * the first attempt runs. What came of it is read from the coordinator's snapshot, the queue and
 * `effects`, which lists in order the turns that were reconciled and the messages sent again. The
 * queue and the session are plain objects shared with the recovery, so a test can change them in
 * the middle of an attempt.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { emptyInteractions, type RecoveryRecord } from '../../../common/conversation/index.ts'
import type { TurnReceipt } from '../../../common/runtime/index.ts'
import { type ComposerQueue, markNotSent, newComposerQueue } from '../../../common/workbench/index.ts'
import { aQueueItem } from '../../../common/workbench/workbench.fixture.ts'
import { newId, systemClock } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { ModelStreamError } from '../model-proxy/gateway/model-stream-error.ts'
import { RuntimeRpcError } from '../runtime-errors.ts'
import { attachRecovery } from './attach-recovery.ts'
import type { RecoverableConnection } from './recoverable-task.ts'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

type Overrides = Partial<RecoverableConnection>
/**
 * The async variant lets promise callbacks run between timers, so the calls that an attempt awaits
 * can settle before the assertions.
 */
const firstAttempt = () => vi.advanceTimersByTimeAsync(2001)
const submission = { phase: 'dispatching', startedAt: 0, permission: 'workspace' } as const
/**
 * A function, because the recovery changes the queue and its items, and each case needs its own.
 */
const inDoubt = () => ({ items: [aQueueItem({ status: 'uncertain', submission })] })
/**
 * Each call takes the next receipt, and once the list is used up the answer is `unknown`. The list
 * is consumed, so one result serves one task.
 */
const receipts = (...list: TurnReceipt[]): Overrides => ({
  messageReceipt: async () => list.shift() ?? { state: 'unknown' },
})
/**
 * Replaces the default `reconcileTask`, so nothing about turns is recorded in `effects`.
 */
const turnIs = (state: string, reason?: string): Overrides => ({ reconcileTask: async () => ({ state, reason }) })

/**
 * Builds a task on turn-1 whose connection answers that all is well. The overrides are spread last
 * and replace whole members, so a test that overrides `state` must give all the fields it needs.
 */
function aTask(overrides: Overrides = {}, queueFields: Partial<ComposerQueue> = {}, stored?: RecoveryRecord) {
  const events = new Emitter<{ 'recovery-needed': [] }>()
  const queue = { ...newComposerQueue(), ...queueFields }
  const effects: string[] = []
  const session = { isCurrent: true }
  const connection: RecoverableConnection = {
    state: { threadId: 't', turnId: 'turn-1', interactions: emptyInteractions() },
    events,
    recoveringModelStreams: 0,
    recoveryModelRequests: [],
    recoverModelStreams: async () => {},
    confirmModelCancellation: async () => true,
    reconcileTask: async ({ turnId, action }) => {
      // The action is recorded with its turn, which lets a test tell a mere `check` from a
      // `resume`.
      if (turnId) effects.push(`${action} ${turnId}`)
      return { state: 'running' }
    },
    messageReceipt: async () => ({ state: 'unknown' }),
    hasUserMessage: async () => false,
    fenceRecovery: async () => true,
    stop: async () => {},
    ...overrides,
  }
  const recovery = attachRecovery({
    connection,
    stored,
    clock: systemClock,
    newId,
    // Read anew at each call, so setting `session.isCurrent` takes effect during an attempt.
    isCurrent: () => session.isCurrent,
    composer: () => queue,
    persist: async () => {},
    save: async () => {},
    onAccepted: () => {},
    onRejected: markNotSent,
    // Runs the work at once, without a queue, so these tests say nothing about how pieces of work
    // wait for each other.
    serial: work => work(),
    retry: async () => void effects.push('send again'),
    onError: error => expect.unreachable(String(error)),
  })
  onTestFinished(() => recovery.coordinator.close())
  const breakLink = () => {
    events.emit('recovery-needed')
    return firstAttempt()
  }
  return { ...recovery, connection, queue, session, effects, breakLink }
}

// The columns are the statuses left in the queue, the effects in order and the final phase. In the
// row that waits in a turn, the first receipt names turn-2, which is resumed. The second says
// `accepted` without a turn, so the task goes on with its own turn-1. An unknown receipt resumes
// nothing, since the message may still have been taken.
test.each<[string, Overrides, string[], string[], string]>([
  ['was taken', receipts({ state: 'accepted', turnId: 'turn-2' }), [], ['resume turn-2'], 'recovered'],
  ['is in the history', { hasUserMessage: async () => true }, [], ['resume turn-1'], 'recovered'],
  [
    'waits in a turn',
    receipts({ state: 'pending', turnId: 'turn-2' }, { state: 'accepted' }),
    [],
    ['resume turn-2', 'resume turn-1'],
    'recovered',
  ],
  ['was refused', receipts({ state: 'rejected' }), ['failed'], ['resume turn-1', 'send again'], 'recovered'],
  ['stays unknown', {}, ['uncertain'], [], 'waiting'],
])('a message in doubt that %s', async (_, overrides, left, expectedEffects, phase) => {
  const { queue, effects, coordinator, breakLink } = aTask(overrides, inDoubt())
  await breakLink()
  expect(queue.items.map(({ status }) => status)).toEqual(left)
  expect(effects).toEqual(expectedEffects)
  expect(coordinator.snapshot?.phase).toBe(phase)
})

test.each([undefined, 'recovered'] as const)(
  'a message that a restart left in doubt is checked, but nothing is resumed or sent (last recovery: %s)',
  async phase => {
    const task = { threadId: 't', turnId: 'turn-0', manual: false, resumeExecution: true }
    // Without a phase this is undefined, so the first case starts with no stored recovery at all.
    const stored = phase && { id: 'r', phase, ...task, generation: 1, attempt: 1, startedAt: 0, deadline: 0 }
    const { queue, effects, restore } = aTask(receipts({ state: 'rejected' }), { ...inDoubt(), paused: '重启' }, stored)
    await restore()
    await firstAttempt()
    expect(queue.items[0]?.status).toBe('failed')
    expect(queue.paused).toBe('重启')
    // The stored record names turn-0, but the connection's turn is the one that is checked. The
    // queue stays paused and the refused message is kept as failed, not sent again.
    expect(effects).toEqual(['check turn-1'])
  },
)

test.each([
  ['accepted', 'answered', undefined, ['resume turn-2']],
  ['rejected', 'failed', undefined, []],
  ['pending', 'uncertain', '答复的接收状态仍待确认', []],
] as const)('an answer in doubt whose receipt is %s', async (state, status, reason, expectedEffects) => {
  // The recovery writes the status into this object, which is why the test can read it afterwards.
  const answer = { answers: ['是'], status: 'uncertain' as const, clientUserMessageId: 'm1' }
  const interactions = { ...emptyInteractions(), answers: { question: answer } }
  // With no turn of its own, the task can resume only the one that the receipt names. A rejected
  // answer names none, so nothing is resumed.
  const { coordinator, effects, breakLink } = aTask({
    ...receipts({ state, ...(state === 'accepted' && { turnId: 'turn-2' }) }),
    state: { threadId: 't', turnId: null, interactions },
  })
  await breakLink()
  expect(answer.status).toBe(status)
  expect(coordinator.snapshot?.reason).toBe(reason)
  expect(effects).toEqual(expectedEffects)
})

/**
 * One stream waits to be recovered and its recovery fails, so the error decides the outcome.
 */
const parked = (error: Error): Overrides => ({
  recoveringModelStreams: 1,
  recoverModelStreams: () => Promise.reject(error),
})
const refusing = (error: Error): Overrides => ({ reconcileTask: () => Promise.reject(error) })

// In `waiting` the recovery is still open, while `failed` gives it up. Being refused with -32601
// and an unknown variant named in the message count alike as a runtime without recovery, whereas
// -32603 leaves the task waiting. A model stream error passes its own text on as the reason, and
// its `permanent` flag decides between the two phases.
test.each<[Overrides, string, string | undefined]>([
  [turnIs('completed'), 'recovered', undefined],
  [turnIs('stopped'), 'recovered', undefined],
  [turnIs('blocked', 'TOOL_RESULT_OR_APPROVAL_UNCONFIRMED'), 'failed', '有操作结果或审批尚未确认，已保留执行记录。'],
  [turnIs('superseded'), 'failed', '原任务尚不能安全接续'],
  [turnIs('recoverable'), 'failed', '原任务尚不能安全接续'],
  [turnIs('unavailable'), 'waiting', '原任务尚不能安全接续'],
  [turnIs('pending'), 'waiting', '原任务状态仍待确认'],
  [refusing(new RuntimeRpcError(-32601)), 'failed', '当前运行时不支持安全恢复，请更新后重试。'],
  [
    refusing(new RuntimeRpcError(-32600, 'unknown variant `turn/recover`')),
    'failed',
    '当前运行时不支持安全恢复，请更新后重试。',
  ],
  [refusing(new RuntimeRpcError(-32603)), 'waiting', '连接暂不可用'],
  [parked(new ModelStreamError('稍后再试')), 'waiting', '稍后再试'],
  [parked(new ModelStreamError('已过期', { permanent: true })), 'failed', '已过期'],
])('outcome %#', async (overrides, phase, reason) => {
  const { coordinator, breakLink } = aTask(overrides)
  await breakLink()
  expect(coordinator.snapshot?.phase).toBe(phase)
  expect(coordinator.snapshot?.reason).toBe(reason)
})

// The turn is resumed after the stop only when requests are on record and their cancellation is
// confirmed. With none on record, even a positive confirmation isn't enough, as the first row
// shows.
test.each<[RecoveryRecord['modelRequests'], boolean, string | undefined]>([
  [undefined, true, '原请求未返回回执，尚不能确认停止，已保留消息供核对。'],
  [[{ id: 'r1', sequence: 0 }], false, '原模型请求停止仍待确认'],
  [[{ id: 'r1', sequence: 0 }], true, undefined],
])('a reconnect with the requests %j, cancelled: %s', async (modelRequests, isCancelled, reason) => {
  const task = { threadId: 't', turnId: 'turn-1', manual: true, resumeExecution: true }
  const counts = { generation: 2, attempt: 5, startedAt: 0, deadline: 0 }
  const stored: RecoveryRecord = { id: 'r', phase: 'failed', cancelPending: true, modelRequests, ...task, ...counts }
  const { coordinator, effects } = aTask({ confirmModelCancellation: async () => isCancelled }, {}, stored)
  // The task begun here is the stored one, turn-1, so its pending stop has to be settled first.
  await coordinator.begin(task)
  await firstAttempt()
  expect(coordinator.snapshot?.reason).toBe(reason)
  expect(effects).toEqual(reason ? [] : ['resumeAfterStop turn-1'])
})

// The stored stop belongs to turn-0 and the connection is on turn-1, so it doesn't hold the
// recovery back as it does when both are the same turn.
test('a later turn is resumed though the stop of the one that was given up is in doubt', async () => {
  const task = { threadId: 't', turnId: 'turn-0', manual: false, resumeExecution: true, cancelPending: true }
  const counts = { generation: 2, attempt: 5, startedAt: 0, deadline: 0 }
  const { coordinator, effects, breakLink } = aTask({}, {}, { id: 'r', phase: 'failed', ...task, ...counts })
  await breakLink()
  expect(coordinator.snapshot?.phase).toBe('recovered')
  expect(effects).toEqual(['resume turn-1'])
})

const streams: Overrides = { recoveringModelStreams: 1, recoverModelStreams: async () => {} }

// Only the pause with the recovery's own text is lifted, with or without parked streams. Any other
// text, such as a stop by the user, has to survive.
test.each<[string, string | null, Overrides?]>([
  ['正在恢复连接，消息已加入队列', null],
  ['正在恢复连接，消息已加入队列', null, streams],
  ['已暂停队列', '已暂停队列'],
  ['用户请求停止当前执行', '用户请求停止当前执行'],
])('a pause "%s" made during the recovery is %s after it', async (during, after, overrides) => {
  const { queue, breakLink } = aTask(overrides)
  // Not awaited yet, so the pause is set after the break has been announced and before the attempt
  // is over.
  const recovered = breakLink()
  queue.paused = during
  await recovered
  expect(queue.paused).toBe(after)
})

test('a receipt that comes after the account has changed is not used', async () => {
  const task = aTask(
    {
      // The session ends while the receipt is being fetched. A `rejected` that was used would mark
      // the message as failed and send it again.
      messageReceipt: async () => {
        task.session.isCurrent = false
        return { state: 'rejected' }
      },
    },
    inDoubt(),
  )
  await task.breakLink()
  expect(task.queue.items[0]?.status).toBe('uncertain')
  expect(task.effects).toEqual([])
})

// The default `recoverModelStreams` resolves but leaves the count at 1, which looks like a stream
// parked anew. The generation therefore goes to 2, with the attempt at 1.
test('a stream that is parked again during the attempt begins the next one', async () => {
  const { coordinator, breakLink } = aTask({ recoveringModelStreams: 1 })
  await breakLink()
  expect(coordinator.snapshot).toMatchObject({ phase: 'waiting', attempt: 1, generation: 2 })
})
