/*
 * Drives `serveToolCall` with a fake host and checks the answers that the runtime would receive.
 * Shared rules for adapter tools come first, then what is special to searches, sandbox jobs,
 * questions, browser actions, summaries and deliverables. Many tests start a call without awaiting
 * it, change the host while it is open, and only then look at the answer. The deliverables tests
 * use real temporary files, because links and system codes are what they are about.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import type { DynamicToolResult } from '../../../common/runtime/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { setObservationSink } from '../../core/index.ts'
import { FakeHost, ofTurn, settled } from '../request-host.fixture.ts'
import { dynamicToolSuccess } from './browser/browser-result.ts'
import { serveToolCall } from './serve-tool-call.ts'
import type { BrowserAdapter } from './tool-ports.ts'
import { firstText } from './tool-result.ts'

/** Returns the payload of the last answer, with its `success`. */
async function call(host: FakeHost, tool: string, args: unknown = {}, params: object = {}) {
  await serveToolCall(host, {
    id: 1,
    method: 'item/tool/call',
    params: { ...ofTurn, callId: 'call', tool, arguments: args, ...params },
  })
  const result = host.responses.at(-1)?.result as DynamicToolResult | undefined
  // Stays undefined when no answer was sent, which the question tests rely on.
  return result && { success: result.success, ...JSON.parse(firstText(result) ?? '') }
}

/**
 * One adapter stands behind all four families, so the same test body can run for each of them.
 */
function aHostThatRuns(execute: () => Promise<unknown>) {
  const adapter = { execute, releaseRun() {}, settings: async () => ({ enabled: true }) }
  return new FakeHost({
    webSearchAdapter: adapter,
    cloudDriveAdapter: adapter,
    localPlanAdapter: adapter,
    sandboxAdapter: adapter,
  })
}

describe.each([
  ['vrd_cloud_drive_list', 'CLOUD_DRIVE', 'cloudDriveRegistered'],
  ['vrd_local_plan_get', 'LOCAL_PLAN', 'localPlanRegistered'],
  ['vrd_web_search', 'WEB_SEARCH', 'webSearchRegistered'],
  ['vrd_sandbox_submit_job', 'SANDBOX', 'sandboxRegistered'],
] as const)('%s', (tool, family, flag) => {
  test('runs once, though the runtime repeats the request', async () => {
    const execute = vi.fn(async () => ({ done: true }))
    const host = aHostThatRuns(execute)
    // Both calls carry the request ID 1, as a repeated request from the runtime does. The second
    // must neither execute nor answer.
    const [answer] = await Promise.all([call(host, tool), call(host, tool)])
    expect(answer).toEqual({ success: true, done: true })
    expect(execute.mock.calls.length).toBe(1)
    expect(host.responses.length).toBe(1)
    expect(host.pending.size).toBe(0)
  })

  test('is refused for another turn, another namespace and a thread that lacks it', async () => {
    const host = aHostThatRuns(async () => ({}))
    const refusal = { success: false, code: `${family}_COMPATIBILITY` }
    expect(await call(host, tool, {}, { turnId: 't0' })).toMatchObject(refusal)
    expect(await call(host, tool, {}, { namespace: 'other' })).toMatchObject(refusal)
    // Clears only the flag of the family under test; the adapter is still there, so the refusal
    // comes from the thread's registration.
    host.registered[flag] = false
    expect(await call(host, tool)).toMatchObject(refusal)
  })

  test('drops a result that comes after a stop, and names its own failures', async () => {
    // The epoch moves while the adapter is running, which breaks the fence before the result
    // returns. The type of `host` is written out because its own initializer refers to it.
    const host: FakeHost = aHostThatRuns(async () => ({ epoch: host.epoch++ }))
    expect(await call(host, tool)).toMatchObject({ success: false, code: 'CANCELLED' })
    expect(
      await call(
        aHostThatRuns(() => Promise.reject(new Error('broken'))),
        tool,
      ),
    ).toMatchObject({ code: `${family}_FAILED` })
  })
})

test('a result over 60,000 characters is replaced, but still a success', async () => {
  // The JSON around the text, `{"a":""}`, takes 8 characters, so `length` is the size of the whole
  // serialized result.
  const resultOfLength = (length: number) =>
    call(
      aHostThatRuns(async () => ({ a: 'x'.repeat(length - 8) })),
      'vrd_cloud_drive_read',
    )
  expect(await resultOfLength(60_000)).toHaveProperty('a')
  // One character over the limit. It stays a success because the tool did run; only the display of
  // its result was too large.
  expect(await resultOfLength(60_001)).toMatchObject({ success: true, code: 'RESULT_TOO_LARGE' })
})

test('a search waits for the message that allows it, and is not made for another account', async () => {
  const execute = vi.fn(async () => ({}))
  const host = aHostThatRuns(execute)
  const dispatch = deferred()
  // Holds the search back until the test resolves this promise, which leaves room to switch the
  // account.
  host.userMessageDispatch = dispatch.promise
  const answer = call(host, 'vrd_web_search', {}, { namespace: 'vrd' })
  await settled()
  host.signedIn = 'boris'
  dispatch.resolve()
  expect(await answer).toMatchObject({ code: 'SESSION_CHANGED' })
  // The code alone would not show it: the request must not have gone out under the new account.
  expect(execute).not.toHaveBeenCalled()
})

test('a sandbox job asks the user, is declined when the turn ends, and is unavailable behind the gateway', async () => {
  const host = new FakeHost({
    sandboxAdapter: {
      settings: async () => ({ enabled: true }),
      // Returns what `approve` resolved to, so the user's decision can be read from the answer.
      execute: async (_, __, { approve }) => ({ approved: await approve('提交？') }),
    },
  })
  const answer = call(host, 'vrd_sandbox_submit_job')
  await settled()
  // Full control does not settle a sandbox question, unlike a browser approval: the entry is still
  // open afterwards.
  host.setPermission('full_control')
  expect(host.state.approvals).toMatchObject([{ id: 'sandbox:1', detail: '提交？' }])
  // Without this the call would wait on, since nobody in the test decides.
  host.approvals.declineWaiting()
  expect(await answer).toMatchObject({ approved: false })

  host.serverRouted = true
  expect(await call(host, 'vrd_sandbox_submit_job')).toMatchObject({ code: 'SANDBOX_MAINTENANCE' })
})

describe('a question', () => {
  const decision = { purpose: 'decision', questions: [aQuestion()] }

  test('stays pending until the user answers', async () => {
    const host = new FakeHost()
    // Undefined means that no response exists yet, although serving the call has finished.
    expect(await call(host, 'request_user_input', decision)).toBeUndefined()
    // The key joins the turn and the call ID, and it is how the broker finds the open question.
    await host.hitl.action({ key: 't1:call', operation: 'submit', answers: ['TPM'] })
    expect(host.responses).toMatchObject([{ id: 1, result: { success: true } }])
  })

  test('that is malformed, or comes from a sub-agent, is refused', async () => {
    const host = new FakeHost()
    // The default arguments `{}` contain no questions. The `HITL_INVALID_` code is one that the
    // model gets to see.
    expect(await call(host, 'request_user_input')).toMatchObject({
      code: 'HITL_UNAVAILABLE',
      message: 'HITL_INVALID_QUESTIONS',
    })
    host.parentThreadId = 'root'
    expect(await call(host, 'request_user_input', decision)).toMatchObject({
      code: 'PARENT_INTERACTION_REQUIRED',
      parentThreadId: 'root',
    })
    // Neither refusal may leave a question behind in the saved records.
    expect(host.records).toEqual({})
  })

  test('that cannot be saved stops the turn, unanswered', async () => {
    const host = new FakeHost()
    // The message has no `HITL_` code, so the failure counts as one that the model cannot repair.
    host.persist.mockRejectedValueOnce(new Error('disk full'))
    // No answer may be sent: the agent could take it as leave to continue without the decision.
    expect(await call(host, 'request_user_input', decision)).toBeUndefined()
    expect(host.failTurn).toHaveBeenCalledOnce()
  })
})

describe('a browser action', () => {
  const click = { action: 'click' }
  // Puts the outcome of the approval into its result, so each test can read how the question
  // ended.
  const asking: BrowserAdapter = {
    execute: async (tool, _, { approve }) => dynamicToolSuccess(tool, await approve('点击？')),
  }

  async function anOpenApproval() {
    // Only these two timers are faked. Waiting that uses other means still proceeds, while the
    // approval's timeout is under the test's control.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    const host = new FakeHost({ browserAdapter: asking })
    const answer = call(host, 'browser_act', click)
    // Lets the call run until its approval is open; acting earlier would find nothing to decide.
    await settled()
    return { host, answer }
  }

  // Each row gives the way an approval ends, the act that brings it about, and the part of the
  // answer that shows it. Two minutes, 120,000 ms, are enough for an untouched approval to time
  // out.
  test.each<[string, (host: FakeHost) => unknown, object]>([
    [
      'accepted',
      host => host.approvals.decide({ id: 'browser:1', decision: 'accept' }),
      { data: { status: 'approved' } },
    ],
    ['left alone', () => vi.advanceTimersByTime(120_000), { data: { status: 'timed_out' } }],
    [
      'overtaken by another permission',
      host => host.setPermission('full'),
      { error: { code: 'BROWSER_PERMISSION_CHANGED' } },
    ],
  ])('whose approval is %s', async (_, act, expected) => {
    const { host, answer } = await anOpenApproval()
    act(host)
    expect(await answer).toMatchObject({ schema: 'dynamic-tool-result/v1', ...expected })
    // However it ended, the question must not remain on the user's screen.
    expect(host.state.approvals).toEqual([])
    // A decision by the user leaves no audit entry; the next test shows the case that does.
    expect(host.browserCalls.audit).toEqual([])
  })

  test('is approved, and audited, when the user grants full control meanwhile', async () => {
    const { host, answer } = await anOpenApproval()
    // `full` in the table above cancels the open approval, whereas `full_control` grants it.
    host.setPermission('full_control')
    expect(await answer).toMatchObject({ ok: true, data: { status: 'approved' } })
    // Nobody confirmed this click by itself, so the entry records under which permission revision
    // it went through.
    expect(host.browserCalls.audit).toMatchObject([{ tool: 'browser_act', action: 'click', permissionRevision: 1 }])
  })

  // Each row changes one thing on an otherwise working host, so the code can only come from that
  // change.
  test.each<[string, string, Partial<FakeHost>]>([
    ['BROWSER_TOOL_RETIRED', 'browser_act', { hasTaskBrowser: true }],
    ['HUMAN_DECISION_PENDING', 'browser_resume', { waitingHitl: true }],
    ['BROWSER_COMPATIBILITY', 'browser_act', { ports: {} }],
    [
      'BROWSER_TOOLS_DISABLED',
      'browser_act',
      { ports: { browserAdapter: { ...asking, access: async () => ({ enabled: false, epoch: '' }) } } },
    ],
  ])('is stopped early with %s, which is recorded', async (code, tool, fields) => {
    const recorded = vi.fn()
    // The sink is shared by the whole module, so it is removed again when the test finishes, even
    // after a failed assertion.
    setObservationSink(event => recorded(event.error_code))
    onTestFinished(() => setObservationSink(undefined))
    const host = Object.assign(new FakeHost({ browserAdapter: asking }), fields)
    expect(await call(host, tool, click)).toMatchObject({ success: false, error: { code } })
    // Two events are expected: one without an error code, then one with the code that the model
    // was given.
    expect(recorded.mock.calls).toEqual([[undefined], [code]])
  })

  test('keeps its picture, and a result in the name of another tool is not passed on', async () => {
    const capture = dynamicToolSuccess('browser_capture', {})
    // The picture travels beside the text item and has to survive on its way to the runtime.
    capture.contentItems.push({ type: 'inputImage', imageUrl: 'data:,' })
    const host = new FakeHost({ browserAdapter: { execute: async () => capture } })
    await call(host, 'browser_capture')
    expect(host.responses[0]?.result).toMatchObject({ contentItems: [{}, { type: 'inputImage' }] })
    expect(host.keepScreenshot).toHaveBeenCalledWith('thread', 't1:call', capture)
    // The adapter still returns a result labelled `browser_capture`, which does not belong to a
    // `browser_wait` call.
    expect(await call(host, 'browser_wait')).toMatchObject({ error: { code: 'RESULT_CONTRACT_INVALID' } })
  })
})

test('a summary is only for the root, and a failure without a code of its own is "unavailable"', async () => {
  const host = new FakeHost()
  const query = vi.fn(async () => ({ data: [] }))
  host.subagentSummary = { query, registrationReview: async () => [] }
  expect(await call(host, 'get_subagent_summary')).toEqual({ success: true, data: [] })
  // A message that is no code of its own must not reach the model as one; it is replaced by the
  // general code.
  query.mockRejectedValueOnce(new Error('Unexpected token'))
  expect(await call(host, 'get_subagent_summary')).toMatchObject({ code: 'SUMMARY_UNAVAILABLE' })
  // A parent thread makes the host a sub-agent, which may not ask for the summary.
  host.parentThreadId = 'root'
  expect(await call(host, 'get_subagent_summary')).toMatchObject({ code: 'SUMMARY_ROOT_ONLY' })
})

describe('report_deliverables', () => {
  // Builds a project folder with a file beside it that lies outside the allowed directory. The
  // links cover three cases: `alias` stays inside, `leak` leads out, and `loop` points to itself.
  async function aProject() {
    const outside = await temporaryFolder()
    const path = join(outside, 'project')
    await mkdir(join(path, 'plots'), { recursive: true })
    await Promise.all([writeFile(join(path, 'report.md'), ''), writeFile(join(outside, 'secret'), 'x')])
    await Promise.all([
      symlink('report.md', join(path, 'alias')),
      symlink('../secret', join(path, 'leak')),
      symlink('loop', join(path, 'loop')),
    ])
    const host = new FakeHost()
    host.state.workspace = { path, name: 'project', entries: [] }
    return { host, path, report: (...paths: unknown[]) => call(host, 'report_deliverables', { paths }) }
  }

  test('registers each real file once, and an empty list clears', async () => {
    const { path, report } = await aProject()
    const files = [{ path: join(path, 'report.md'), name: 'report.md' }]
    // The link and the absolute path lead to the same file, hence one entry. `report.md` is empty,
    // so this also shows that an empty file is accepted.
    expect(await report('alias', join(path, 'report.md'))).toEqual({ success: true, files })
    expect(await report()).toEqual({ success: true, files: [] })
  })

  test('names every flaw of a list, and registers nothing of it', async () => {
    const { report } = await aProject()
    const flaws = {
      '~/report.md': 'INVALID_PATH',
      'https://example.org/a': 'INVALID_PATH',
      plots: 'NOT_A_FILE',
      'missing.md': 'FILE_NOT_FOUND',
      'report.md/a': 'NOT_A_DIRECTORY',
      leak: 'OUTSIDE_ALLOWED_ROOT',
      '../secret': 'OUTSIDE_ALLOWED_ROOT',
      loop: 'SYMLINK_LOOP',
    }
    // The valid `report.md` is sent first and takes position 0, so the first flaw is reported at 1
    // and the last of the eight at 8.
    const errors = Object.entries(flaws).map(([inputPath, code], index) => ({ index: index + 1, inputPath, code }))
    expect(await report('report.md', ...Object.keys(flaws))).toMatchObject({ success: false, errors })
    // A number is no path, so the argument is refused as a whole and no single entry is inspected.
    expect(await report(7)).toMatchObject({ errors: [{ code: 'INVALID_ARGUMENTS' }] })
  })

  test('is stale once the turn has ended', async () => {
    const { host, report } = await aProject()
    const answer = report('report.md')
    // The call has started but is not awaited, so the turn ends under it and a later check must
    // notice.
    host.state.turnId = null
    expect(await answer).toMatchObject({ success: false, errors: [{ code: 'STALE_CALL' }] })
  })

  test('with files needs the review of the sub-agents', async () => {
    const { host, report } = await aProject()
    // Refuses just when a review is required, which shows whether the caller asked for one.
    const registrationReview = async (_: string, required: boolean) =>
      required ? Promise.reject(new Error('SUMMARY_REVIEW_REQUIRED')) : []
    host.subagentSummary = { query: async () => ({}), registrationReview }
    expect(await report('report.md')).toMatchObject({ success: false, code: 'SUMMARY_REVIEW_REQUIRED' })
    // An empty list asks for no review, and what the review returned is passed on with the files.
    expect(await report()).toEqual({ success: true, files: [], subagentReview: [] })
  })
})
