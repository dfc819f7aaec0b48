/*
 * Checks how agent and user take turns at a task's browser: pausing, resuming, ending, and
 * permission given by chat. `aHeldBrowser` starts each test with the agent holding one tab, and
 * its `resume` runs `recover` with stages that succeed at once unless a test replaces them. Time
 * is faked, so limits pass only through `pass`. Most tests read the result from `task.lease` or
 * from the message of a rejected promise.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { newId, systemClock } from '../../../../lib/pure/clock.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { deferred } from '../../../../lib/pure/waiting/deferred.ts'
import { BrowserExecutionControl } from './browser-execution-control.ts'
import { observationFailed, type ResumeOptions, recover } from './recover.ts'

/**
 * Even with 0 ms this lets pending promise callbacks run.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const never = () => new Promise<never>(() => {})
/**
 * It handles the rejection at once, so work may fail while the clock is being advanced without
 * counting as an unhandled rejection.
 */
const outcomeOf = (work: Promise<unknown>) => work.then(() => 'done', messageOf)

/** The agent holds the tab `tab` of the task `task`. */
function aHeldBrowser() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const phases: string[] = []
  const control = new BrowserExecutionControl({
    clock: systemClock,
    newId,
    changed: ({ phase, resumePhase }) => phases.push(resumePhase ?? phase),
  })
  const task = control.of('task')
  task.claim('tab')
  // The default is read at each call, so a resume normally names the current operation. A test
  // passes an older lease to be stale.
  const resume = (options: Partial<ResumeOptions> = {}, { operationId } = task.lease) =>
    recover(task, operationId, {
      source: 'user_button',
      check: async () => {},
      observe: async () => async () => {},
      ...options,
    })
  return { control, task, phases, resume }
}

test('a pause is confirmed only when every command has settled, also one that began meanwhile', async () => {
  const { task } = aHeldBrowser()
  const first = deferred()
  const second = deferred()
  // Kept from before the pause, which makes it out of date.
  const { epoch } = task.lease
  void task.track(first.promise)
  const pausing = task.pause()
  void outcomeOf(task.track(second.promise))
  first.resolve()
  await pass()
  expect(task.lease.phase).toBe('pausing')
  expect(() => task.claim('other')).toThrow('HUMAN_CONTROL')
  expect(() => task.assert({ epoch })).toThrow('STALE_CONTROL')
  // A command that fails has settled too, so the pause can now be confirmed.
  second.reject(new Error('failed'))
  expect(await pausing).toMatchObject({ phase: 'human', tabId: 'tab', userHold: true })
})

test('a command that hangs leaves a pause, a cancel and an end unconfirmed', async () => {
  const { task } = aHeldBrowser()
  void task.track(never())
  const ending = outcomeOf(task.end('completed'))
  await pass(12_000)
  expect(await ending).toBe('PAUSE_UNCONFIRMED')
  expect(task.lease.phase).toBe('pausing')
  expect(task.lease.error).toBe('暂停尚未确认，网页保持只读。请重试暂停。')
  const { operationId } = task.lease
  const cancelling = outcomeOf(task.cancel(operationId, () => {}))
  // An unconfirmed cancel still gives the browser to the user, unlike the unconfirmed end above.
  // The operation is over with that, so repeating the cancel with the same id is stale.
  await pass(6000)
  expect(await cancelling).toBe('CANCEL_UNCONFIRMED')
  expect(task.lease.phase).toBe('human')
  await expect(task.cancel(operationId, () => {})).rejects.toThrow('STALE_CONTROL')
})

test('a resume passes its stages once, however often it is asked for', async () => {
  const { task, phases, resume } = aHeldBrowser()
  await task.pause()
  // Drops the phases of the pause, so that the list below holds only those of the resume.
  phases.length = 0
  const first = resume({ notify: async () => {} })
  expect(() => task.claim()).toThrow('FRESH_OBSERVATION_REQUIRED')
  const stale = outcomeOf(resume({}, { ...task.lease, operationId: 'older' }))
  // The very same promise comes back, so a second request joins the running resume. The stale one
  // before it fails without disturbing that.
  expect(resume()).toBe(first)
  await first
  expect(phases).toEqual(['resuming', 'waiting_dispatch', 'observing', 'notifying', 'observing', 'agent'])
  expect(await stale).toBe('STALE_CONTROL')
  expect(task.resumeRevision).toBe(1)
  expect(task.lease.userHold).toBe(false)
})

// `observe` yields a function that is awaited in turn, so the second row hangs in that later step.
// A message shaped like a code is kept, as `AUTH_REQUIRED` is, while a plain sentence becomes
// `RESUME_FAILED`.
test.for<[Partial<ResumeOptions>, code: string, reason: string]>([
  [{ ready: never }, 'RESUME_DISPATCH_TIMEOUT', 'recovery'],
  [{ observe: async () => never }, 'OBSERVATION_TIMEOUT', 'recovery'],
  [{ observe: () => Promise.reject(new Error('AUTH_REQUIRED')) }, 'AUTH_REQUIRED', 'auth_required'],
  [{ notify: () => Promise.reject(new Error('a sentence')) }, 'RESUME_FAILED', 'recovery'],
])('a resume whose stage fails (%#) leaves the browser with the user', async ([options, code, reason]) => {
  const { task, resume } = aHeldBrowser()
  await task.pause()
  const resuming = outcomeOf(resume(options))
  // Two minutes are enough for the stages that hang to reach their limits.
  await pass(120_000)
  expect(await resuming).not.toBe('done')
  expect(task.lease).toMatchObject({ phase: 'human', reason, error: `网页恢复未完成：${code}` })
})

test('a resume that another step has overtaken changes nothing', async () => {
  const { task, resume } = aHeldBrowser()
  const ready = deferred()
  await task.pause()
  const resuming = outcomeOf(resume({ ready: () => ready.promise }))
  await pass()
  // Takes over while the resume still waits for `ready`. The text isn't a code, so the lease
  // reports `PAGE_UNAVAILABLE`.
  await observationFailed(task, task.lease.epoch, 'no code')
  const { lease } = task
  ready.resolve()
  expect(await resuming).toBe('STALE_CONTROL')
  expect(task.lease).toEqual(lease)
  expect(lease.error).toBe('重新观察未完成：PAGE_UNAVAILABLE。请继续人工处理后重试。')
})

test('the agent resumes by itself only after its own hand-off, and never past an open approval', async () => {
  const { control, task, resume } = aHeldBrowser()
  const alone = () => outcomeOf(resume({ source: 'agent_autonomous' }))
  await task.pause('agent_handoff')
  task.approval(true)
  expect(await alone()).toBe('APPROVAL_PENDING')
  expect(control.resumeStatus('task').blocker).toBe('APPROVAL_PENDING')
  task.approval(false)
  expect(await alone()).toBe('done')
  await task.pause('agent_handoff')
  // The user's pause on top of the agent's own hand-off turns it into a hold that only the user
  // can lift.
  await task.pause('user_pause')
  expect(await alone()).toBe('USER_RESUME_REQUIRED')
  expect(control.resumeStatus('task').blocker).toBe('USER_HOLD')
})

test('only the turn that holds the browser gives it up, by its end, its stop or the closing of its tab', async () => {
  const { control, task } = aHeldBrowser()
  task.setExecution('child', 'turn')
  // Neither this end, which names no execution, nor the stop of another turn releases the lease
  // held by `child` in `turn`.
  await task.end('completed')
  await task.stopped({ executionTaskId: 'child', turnId: 'earlier' })
  expect(task.lease.phase).toBe('agent')
  task.retireTab('tab')
  await pass()
  expect(control.all()).toEqual([])
  expect(task.lease.executionTaskId).toBeUndefined()

  task.claim('tab')
  // An interrupted turn leaves the tab with the user, and the later stop frees it.
  await task.end('interrupted')
  expect(task.lease).toMatchObject({ phase: 'human', detail: '本轮执行已停止，请确认后继续。' })
  await task.stopped()
  expect(task.lease.phase).toBe('idle')
})

test('a chat message counts for the hand-over during which it was written, and for two minutes', async () => {
  const { control, task, resume } = aHeldBrowser()
  const authorization = () => control.resumeStatus('task').authorization
  // Prepared while the agent still holds the tab, so its acceptance after the hand-over doesn't
  // count.
  control.prepareMessage('task', 'early')
  // The wish to stay paused is recognised despite the space and the punctuation, and itself brings
  // about the hand-over.
  control.grantMessage('task', 'hold', ' 保持暂停！')
  await pass()
  control.acceptMessage('task', 'early', '验证好了，可以继续')
  // Says that the verification is done but not that the agent may go on, so permission is still
  // missing.
  control.grantMessage('task', 'vague', '验证好了')
  expect(task.lease.phase).toBe('human')
  expect(authorization()).toBe('missing')

  control.prepareMessage('task', 'clear')
  control.acceptMessage('task', 'clear', '验证好了，可以继续')
  expect(authorization()).toBe('accepted')
  expect(control.resumeIntent('task')?.messageId).toBe('clear')
  // Exactly 120 s after acceptance the permission has already expired.
  await pass(120_000)
  expect(authorization()).toBe('expired')
  expect(control.resumeIntent('task')).toBeUndefined()
  await resume()
  // A new hand-over begins, and the permission given during the last one doesn't carry over.
  await task.pause()
  expect(authorization()).toBe('stale_handoff')
})
