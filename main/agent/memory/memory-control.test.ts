/*
 * Runs the memory control against a small simulated runtime that keeps its access state in one
 * object and logs each action it receives. The tests change the runtime's mode or the context
 * between calls and then compare the log, which shows what was sent, in which order and under
 * which id.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { MemoryAccess, RequestParams } from '../../../common/runtime/index.ts'
import { type MemoryContext, MemoryControl } from './memory-control.ts'

const reset = { operation: 'reset', accountRevision: 2, clientActionId: 'reset-0123456789' }

/** Its runtime finishes an action, leaves it pending or refuses it, as `runtime.mode` says. */
function aMemory(settings: Partial<MemoryContext> = {}, stored: object = {}) {
  const access: MemoryAccess = { protocolVersion: 1, epoch: 4, enabled: true, readable: true, pendingActionId: null }
  const runtime = { mode: 'finish', actions: [] as string[] }
  Object.assign(access, stored)

  // The log entry comes before the mode is looked at, so refused and hanging attempts are counted
  // too.
  function control({ operation, clientActionId }: RequestParams<'memory/control'>) {
    runtime.actions.push(`${operation} ${clientActionId}`)
    // A hanging action is recorded as pending and then throws as well. That record is all that
    // tells it from a refusal.
    if (runtime.mode === 'hang') {
      access.pendingActionId = clientActionId
      access.pendingOperation = operation
    }
    if (runtime.mode !== 'finish') throw new Error('refused')
    const enabled = operation === 'reset' ? access.enabled : operation === 'enable'
    // Each finished action raises the epoch by one and clears the pending id; a reset leaves the
    // enabled flag as it was.
    return { state: { ...Object.assign(access, { enabled, epoch: access.epoch + 1, pendingActionId: null }) } }
  }
  const methods = {
    'memory/access/read': () => ({ ...access }),
    'memory/control': control,
    'memory/status': () => ({ v2Ready: true }),
  }
  const rpc = (async (method: keyof typeof methods, params: never) => methods[method](params)) as MemoryContext['rpc']
  const context = { accountRevision: 2, settingsRevision: 7, enabled: true, available: true, rpc, ...settings }
  // Every read gets the same context object, so a test can change a setting between two calls.
  const memory = new MemoryControl(async () => context)
  onTestFinished(() => memory.close())
  return { memory, runtime, context }
}

test.each([
  [{}, true, [], true],
  [{}, false, ['enable settings-7-4-on'], true],
  [{ enabled: false }, true, ['disable settings-7-4-off'], false],
  [{ available: false }, true, ['disable settings-7-4-off'], false],
])('settings %j and a runtime with enabled %s lead to %j', async (settings, enabled, actions, ready) => {
  const { memory, runtime } = aMemory(settings, { enabled })
  // Two calls at once must still lead to one switch: the second waits in the queue and then finds
  // the runtime already in line.
  const [first] = await Promise.all([memory.status(), memory.status()])
  expect(runtime.actions).toEqual(actions)
  expect(first.ready).toBe(ready)
})

test('an unfinished reset is sent again under its id, before the setting is followed', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { memory, runtime, context } = aMemory()
  runtime.mode = 'hang'
  expect(await memory.reset(reset)).toMatchObject({ pending: true, ready: false })
  context.enabled = false
  // The first retry, at ten seconds, hangs again and sets another timer. The next one finishes the
  // reset, which moves the epoch from 4 to 5, and then disables memory under an id with that 5.
  await vi.advanceTimersByTimeAsync(10_000)
  runtime.mode = 'finish'
  await vi.advanceTimersByTimeAsync(60_000)
  expect(runtime.actions).toEqual([...Array(3).fill('reset reset-0123456789'), 'disable settings-7-5-off'])
})

test('a reset that the runtime refuses is a failure', async () => {
  const { memory, runtime } = aMemory()
  // Nothing is left pending here, so the original error has to come through instead of a pending
  // snapshot.
  runtime.mode = 'refuse'
  await expect(memory.reset(reset)).rejects.toThrow('refused')
})

// Each row spoils one thing in a valid request: the revision, the id's length, the operation or
// the set of keys.
test.each([{ accountRevision: 1 }, { clientActionId: 'short' }, { operation: 'enable' }, { all: true }])(
  'a reset with %j clears nothing',
  async fields => {
    const { memory, runtime } = aMemory()
    await expect(memory.reset({ ...reset, ...fields })).rejects.toThrow('清空请求已过期')
    expect(runtime.actions).toEqual([])
  },
)

test.each([
  [{ protocolVersion: 2 }, '长期记忆暂不可用。'],
  [{ pendingActionId: 'a', pendingOperation: 'export' }, '记忆更新尚未完成。'],
])('a runtime that reports %j is left alone', async (stored, message) => {
  await expect(aMemory({}, stored).memory.status()).rejects.toThrow(message)
})
