/*
 * Tests plans from three sides: runs that this computer starts, the plans and runs that keep a
 * project from being archived, and runs that the cloud asks for. Most go through a whole manager
 * with a scripted runtime, so they see what is sent to the agent and what is saved. The last two
 * call the authorisation check and the record's update directly, with a fixed time.
 */
import { expect, test, vi } from 'vitest'
import { type ConversationState, defaultConversationState } from '../../../common/conversation/index.ts'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import { aRuntimeItem } from '../../../tests/support/scripted-runtime/index.ts'
import { aManager } from '../session-manager.fixture.ts'
import type { LocalPlanRun } from './local-plan-runs.ts'
import { checkPlanRunAuthorization } from './plan-run-authorization.ts'
import { type RemoteTaskRecord, updateRemoteTaskRecord } from './remote-task-record.ts'

async function aPlan(given?: Parameters<typeof aManager>[0]) {
  const setting = await aManager(given)
  const { manager, runtime, projectId } = setting
  // The title and the note have blanks around them, so each run also shows that they are trimmed.
  // A test changes just the fields it is about.
  const run = (changes: Partial<LocalPlanRun> = {}) =>
    manager.runLocalPlan({ title: ' 周报 ', note: ' 汇总本周数据 ', projectId, sessionTarget: 'new', ...changes })
  // The texts of all turns started so far, in order. An empty list proves that nothing reached the
  // agent.
  const sent = () => runtime.requests('turn/start').map(({ input }) => input[0]?.type === 'text' && input[0].text)
  return { ...setting, run, sent }
}

test('a plan starts a session of its own beside the open one, and the end of its window stops it', async () => {
  const { manager, runtime, act, run, sent, savedState, projectId } = await aPlan()
  const { sessionId: open } = await act('sessionNew', {})
  const { sessionId, turnId } = await run()
  // A second run while the first is still active: it isn't refused as busy, since it gets a
  // session of its own.
  await run({ localPlan: { planId: 'P', executionId: 'E' } })
  expect(sent()).toEqual([
    '汇总本周数据',
    expect.stringMatching(/^汇总本周数据\n\n【本机计划执行上下文】计划 P，本次执行 E。/),
  ])
  expect(await manager.planSession(projectId, sessionId)).toMatchObject({ name: '周报' })
  // Neither run may take the user away from the session that was open before.
  expect((await act('snapshot', {})).sessionId).toBe(open)

  await manager.stopLocalPlan(sessionId)
  // The second stop finds no active turn, so the runtime must have seen a single interrupt.
  await manager.stopLocalPlan(sessionId)
  expect(runtime.requests('turn/interrupt')).toEqual([{ threadId: sessionId, turnId }])
  expect((await savedState()).composers[sessionId]?.paused).toBe('本地计划执行时段结束')
})

test('a plan on an existing session sends its own note, and leaves what the user has half written', async () => {
  const { act, run, sent, addSession, projectId } = await aPlan()
  const sessionId = addSession('qPCR')
  await act('sessionOpen', { id: sessionId, projectId })
  await act('draft', { sessionId, text: '还没写完' })
  expect(await run({ sessionId })).toEqual({ sessionId, projectId, turnId: expect.any(String) })
  // The turn of the first run is still active, so the session is busy and nothing more is sent.
  await expect(run({ sessionId })).rejects.toMatchObject({ code: 'SESSION_BUSY' })
  expect(sent()).toEqual(['汇总本周数据'])
  // The plan's message was sent past the user's draft: the text is still there, and no item stays
  // in the queue.
  expect(await act('snapshot', {})).toMatchObject({ draft: { text: '还没写完' }, composer: { items: [] } })
})

test('a plan that cannot run touches no session', async () => {
  const { runtime, act, run, sent, projectId } = await aPlan()
  // The cases with a `sessionId` leave the target at `new`, and still fail as a choice of an
  // existing session would.
  const cases: [Partial<LocalPlanRun>, string][] = [
    [{ note: ' ' }, 'INVALID_INPUT'],
    [{ projectId: 'gone' }, 'PROJECT_REQUIRED'],
    [{ sessionTarget: 'existing' }, 'SESSION_REQUIRED'],
    [{ sessionId: 'gone' }, 'INVALID_THREAD'],
    [{ sessionId: runtime.addThread({ projectId: 'other' }).id }, 'INVALID_THREAD'],
    [{ sessionId: runtime.addThread({ projectId, archived: true }).id }, 'INVALID_THREAD'],
  ]
  for (const [changes, code] of cases) await expect(run(changes)).rejects.toMatchObject({ code })
  expect(sent()).toEqual([])
  // No draft may be left over from the refused runs either.
  expect((await act('projectSelect', { id: projectId })).sessions).toEqual([])
})

test('a project with an active agent plan is not archived, on whichever page that stands', async () => {
  const execute = vi.fn()
  const { manager, projectId } = await aManager({ host: { localPlanAdapter: { execute } } })
  const plan = { type: 'agent', status: 'active', projectId }
  // Each differs from the blocking plan in one field, so the check must look at all three.
  const harmless = [
    { ...plan, status: 'paused' },
    { ...plan, type: 'reminder' },
    { ...plan, projectId: 'other' },
  ]
  function check(secondPage: object) {
    // The first page holds only harmless plans and points to `50`. The plan that matters can thus
    // be found only by following the cursor.
    execute.mockImplementation(async (_, { cursor }) => (cursor ? secondPage : { items: harmless, next_cursor: '50' }))
    return manager.assertProjectArchivable(projectId)
  }
  await check({ items: [] })
  expect(execute.mock.calls.map(([, query]) => query)).toEqual([{ limit: 50 }, { limit: 50, cursor: '50' }])
  await expect(check({ items: [plan] })).rejects.toMatchObject({ code: 'PROJECT_ACTIVE_PLAN' })
  // The second page names its own cursor again, which must end in an error instead of an endless
  // loop.
  await expect(check({ items: [], next_cursor: '50' })).rejects.toThrow('计划列表分页异常。')
})

const times = { started_at: 0, updated_at: 0, max_run_minutes: 1 }
const cloudRun = { id: 'run', plan_id: 'plan', operation_id: 'op', binding_revision: 1, ...times }

test('nor is one with an unfinished cloud run, a busy thread or a listing that never ends', async () => {
  const run = { ...cloudRun, session_id: 's', state: 'reconciling' } as const
  const { manager, runtime, projectId } = await aManager({
    state: id => ({ planRuns: { run: { ...run, project_id: id } } }),
  })
  // The obstacles pile up, none is removed. Each new one is reported ahead of those before it, so
  // the three messages also pin the order of the checks: the listing, then busy threads, then
  // cloud runs.
  const check = () => manager.assertProjectArchivable(projectId)
  await expect(check()).rejects.toThrow('项目计划仍在执行。')
  runtime.addThread({ projectId, status: { type: 'active', activeFlags: [] } })
  await expect(check()).rejects.toThrow('项目中仍有运行任务。')
  // Gives the same cursor for every page, so the listing would never end by itself.
  runtime.handlers['thread/list'] = () => ({ data: [], nextCursor: 'again' })
  await expect(check()).rejects.toThrow('项目状态分页异常，请重试。')
})

test('a cloud run of unknown outcome ends with its session, and no longer keeps the project from the bin', async () => {
  const run = { ...cloudRun, session_id: 'draft:old', state: 'reconciling' } as const
  // The run still names the draft it began in. Only the alias ties it to the thread, so deleting
  // `thread` must find the run by way of `draft:old`.
  const { manager, runtime, act, projectId, folder, savedState } = await aManager({
    state: id => ({ planRuns: { run: { ...run, project_id: id } }, remoteAliases: { 'draft:old': 'thread' } }),
  })
  const { id } = runtime.addThread({ id: 'thread', name: '每日汇总', projectId, cwd: folder, archived: true })
  runtime.handlers['thread/delete'] = () => ({})
  // That the thread is archived already doesn't settle the run: it blocks until the session is
  // deleted.
  await expect(manager.assertProjectArchivable(projectId)).rejects.toThrow('项目计划仍在执行。')
  await act('sessionDelete', { id, projectId })
  await manager.assertProjectArchivable(projectId)
  // The run's record is kept and marked as cancelled, also in what is saved.
  expect((await savedState()).planRuns?.run).toMatchObject({ state: 'cancelled' })
})

test.each([
  ["the cloud plan's turn takes its recommended option", 'mobile-send_op', 'submitting'],
  ["a turn of the user's in the same session waits", 'by-the-user', 'waiting'],
])('a question in %s', async (_, clientId, status) => {
  // The turn counts as the run's own when its message has the client id `mobile-send_` followed by
  // the operation's id, here `op`. The other case differs in that id alone.
  const run = { ...cloudRun, project_id: 'p', session_id: 'draft:old' }
  const { runtime, act, write, projectId, folder } = await aManager({
    state: () => ({ planRuns: { run: { ...run, state: 'running' } }, remoteAliases: { 'draft:old': 'thread' } }),
  })
  const threadId = runtime.addThread({ id: 'thread', name: '每日汇总', projectId, cwd: folder }).id
  await act('sessionOpen', { id: threadId, projectId })
  const turn = { threadId, turnId: (await write(threadId, '汇总')).state?.turnId ?? '' }
  // Brings the client id into the conversation. It must come before the question, since the policy
  // is chosen by whose turn is running.
  runtime.notify('item/completed', { ...turn, item: aRuntimeItem('userMessage', { clientId, content: [] }) })
  const questions = { purpose: 'decision', questions: [aQuestion()] }
  // Not awaited, because the answer may never come: in the second case the question stays open for
  // the user.
  void runtime.ask('item/tool/call', { ...turn, callId: 'call', tool: 'request_user_input', arguments: questions })
  const findQuestion = async () => Object.values((await act('snapshot', {})).state?.interactions?.hitl ?? {})[0]
  // Polled, as the question reaches the state some time after the runtime has asked it.
  await expect.poll(findQuestion).toMatchObject({ status: expect.stringContaining(status) })
})

test('an authorisation holds only whole and in time', () => {
  const ids = { plan_id: 'a'.repeat(32), execution_id: 'b'.repeat(32) }
  // Both numbers are at their limits: one second before the expiry at the time 100 used below, and
  // the longest run allowed.
  const context = { ...ids, binding_revision: 1, expires_at: 101, max_run_minutes: 1440, result_required: true }
  const request = { kind: 'plan.run', plan_context: context, project_id: 'p', text: '做', permission: 'workspace' }
  expect(checkPlanRunAuthorization(request, 100)).toEqual(context)

  // Each goes just past a rule: the expiry reached, one minute too few, one too many, and capital
  // letters in an id.
  const inContext = [
    { expires_at: 100 },
    { max_run_minutes: 0 },
    { max_run_minutes: 1441 },
    { plan_id: 'A'.repeat(32) },
  ]
  const flaws = [
    { text: ' ' },
    { permission: 'full' },
    ...inContext.map(it => ({ plan_context: { ...context, ...it } })),
  ]
  // Each flaw is put alone into a request that is otherwise valid, so no other field can be the
  // cause of the refusal.
  for (const flaw of flaws)
    expect(() => checkPlanRunAuthorization({ ...request, ...flaw }, 100)).toThrow('计划授权已过期')
})

const message = { id: 'turn:1', type: 'userMessage', clientId: 'mobile-send_op' }
/**
 * The same file is named twice, and the record must list it once, as `run-0`.
 */
const answer = { id: 'turn:2', type: 'agentMessage', text: '完成', deliverables: [{ path: 'a.md' }, { path: 'a.md' }] }

// Times come in as milliseconds and are kept as seconds: 9000 gives an `updated_at` of 9, and a
// turn completed at 5000 a `finished_at` of 5. Without the run's own message the record stays as
// it was, and so does one that is already settled. A reported result goes before the agent's last
// text, so `一半` wins over `完成`.
test.each<[string, string, Partial<RemoteTaskRecord>, object[], object]>([
  ['runs', 'inProgress', {}, [message], { state: 'waiting_input', turn_id: 'turn', updated_at: 9 }],
  ['has no message yet', 'inProgress', {}, [], { state: 'dispatching', updated_at: 0 }],
  ['was stopped', 'interrupted', {}, [message], { state: 'cancelled', finished_at: 5 }],
  ['answered', 'completed', {}, [message, answer], { state: 'success', summary: '完成', artifacts: [{ id: 'run-0' }] }],
  ['owes a result', 'completed', { result_required: true }, [message], { state: 'waiting_result' }],
  [
    'reported',
    'completed',
    { reported_result: { status: 'partial', summary: '一半' } },
    [message, answer],
    { state: 'partial', summary: '一半' },
  ],
  ['was settled before', 'completed', { state: 'failed' }, [message], { state: 'failed', updated_at: 0 }],
])('the record of a remote task that %s', (_, status, given, items, expected) => {
  // Starts at an `updated_at` of 0, so that a case which expects 0 shows the record wasn't
  // touched.
  const record: RemoteTaskRecord = { id: 'run', operation_id: 'op', state: 'dispatching', updated_at: 0, ...given }
  const turnTimings = { turn: { status, completedAt: 5000 } }
  const state = { ...defaultConversationState(), turnId: 'turn', items, turnTimings } as ConversationState
  updateRemoteTaskRecord(record, state, true, 9000)
  expect(record).toMatchObject(expected)
})
