/*
 * Drives hand-over requests through a real task controller and browser fixture, with a stubbed
 * session manager, and follows the phase of the lease. `request` reads the current entry, sends it
 * back with a kind and returns the new phase or the refusal, so a test shows stale input by
 * overriding single fields. Time is simulated, so a resume that polls moves on only when `pass` is
 * called.
 */
import { expect, test, vi } from 'vitest'
import type { BrowserBlockers } from '../../../../common/workbench/index.ts'
import { aController } from '../../task-control/browser-task-controller.fixture.ts'
import { aDrivenTab } from '../hand-over.fixture.ts'
import { createHandOverPort } from './hand-over-port.ts'
import type { HandOverRequestDependencies } from './hand-over-request.ts'

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

async function aControlledTab(observeResume?: HandOverRequestDependencies['observeResume']) {
  const driven = await aDrivenTab()
  // One shared object: `browserBlockers` returns it by reference, so a test that assigns `pending`
  // later changes what the next request reads.
  const blockers: BrowserBlockers = { pending: [] }
  const metadata = { taskTitle: '任务', projectId: null, projectName: '', executionName: '主智能体' }
  const sessionManager = {
    checkBrowserTask: async () => undefined,
    browserTaskMetadata: async () => metadata,
    browserBlockers: async () => blockers,
    browserResumeReady: vi.fn(async () => true),
    cancelBrowserTask: vi.fn(async () => {}),
    continueBrowser: vi.fn(async () => {}),
    endBrowserQuestion: vi.fn(async () => {}),
  }
  const researchBrowser = driven.browser
  const handOver = createHandOverPort({ researchBrowser, sessionManager, observeResume })
  const { ask, act, shell, reportReady } = await aController({ researchBrowser, handOver })
  async function entry() {
    const result = await ask({ kind: 'state' })
    return result.ok ? result.value.browsers[0] : undefined
  }
  /** On the entry as it is now, unless the fields say otherwise. Returns the phase afterwards, or the refusal. */
  async function request(kind: string, fields: object = {}) {
    // The fields come last, so they win over the entry. With no entry left, the spread adds
    // nothing and the fields stand alone.
    const result = await act({ ...(await entry()), kind, ...fields })
    return result.ok ? driven.control.lease.phase : result.message
  }
  return { ...driven, shell, blockers, sessionManager, entry, request, reportReady }
}

test('the user pauses, resumes and cancels the state that they saw, and no other', async () => {
  const { entry, request, sessionManager } = await aControlledTab(async () => async () => {})
  const before = await entry()
  expect(await request('pause', { ownerEpoch: 'earlier' })).toBe('OWNER_MISMATCH')
  expect(await request('pause', { executionTaskId: 'child' })).toBe('STALE_CONTROL')
  expect(await request('pause')).toBe('human')
  // `before` carries the epoch from ahead of the pause, which has since moved on.
  expect(await request('resume', before)).toBe('STALE_CONTROL')
  expect(await request('cancelResume')).toBe('STALE_CONTROL')

  sessionManager.browserResumeReady.mockResolvedValue(false)
  // Left unawaited: readiness is false, so it keeps polling until `cancelResume` takes the lease
  // out of `resuming`. The next poll, within 200 ms, then finds the phase changed and refuses.
  const calledOff = request('resume')
  await pass(1000)
  expect(await request('cancelResume')).toBe('human')
  await pass(200)
  expect(await calledOff).toBe('STALE_CONTROL')

  sessionManager.browserResumeReady.mockResolvedValue(true)
  expect(await request('resume')).toBe('agent')
  expect(await request('cancel')).toBe('idle')
  expect(await entry()).toBeUndefined()
  expect(sessionManager.continueBrowser).toHaveBeenCalledOnce()
  expect(sessionManager.cancelBrowserTask).toHaveBeenCalledOnce()
})

test('sleep hands the tab over, and without an observer it is never given back', async () => {
  const { shell, request, control } = await aControlledTab()
  shell.power.emit('suspend')
  await pass()
  expect(control.lease.detail).toBe('设备已休眠，请确认后继续。')
  // While the device sleeps the refusal comes ahead of the observer check, hence a different code
  // from the one after waking.
  expect(await request('resume')).toBe('STALE_CONTROL')
  shell.power.emit('resume')
  expect(await request('resume')).toBe('RESUME_OBSERVER_UNAVAILABLE')
})

test('when the tab has been closed the user chooses another, and ends the agent’s question in it', async () => {
  const { entry, request, act, open, state, tabId, blockers, reportReady, shell } = await aControlledTab()
  await request('pause')
  await act({ kind: 'close', tabId })
  expect(await entry()).toMatchObject({ title: '执行网页已关闭', tabId: '', blockers: { code: 'TAB_NOT_FOUND' } })
  // The tab left active is the start page, which cannot take over a hand-over.
  expect(await request('selectTab', { selectedTabId: (await state()).activeId })).toBe('START_PAGE')
  expect(await request('selectTab', { selectedTabId: (await open()).tabId })).toBe('human')

  blockers.pending = [
    { key: 'q', revision: 2, purpose: 'human_action', status: 'waiting_manual', executionTaskId: 'task' },
  ]
  // The question stands at revision 2, so an answer to revision 1 is refused.
  expect(await request('endQuestion', { questionKey: 'q', questionRevision: 1 })).toBe('HITL_STALE')
  // Not awaited yet, because the ready report has to arrive while the request is running.
  const ending = request('endQuestion', { questionKey: 'q', questionRevision: 2, requestId: 'r' })
  await pass()
  await reportReady()
  expect(await ending).toBe('human')
  expect(shell.messages.pushed('vrd:browser-open-task')).toEqual([['task', 'web']])
})
