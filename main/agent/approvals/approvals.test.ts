/*
 * Feeds requests to the approvals of a fake host and reads back two things: what the user is
 * shown, in `host.state.approvals`, and what the runtime is sent, in `host.responses`. The first
 * tests cover commands, refusals, file changes and questions. The last group covers the task
 * browser, whose answers come through promises, so `settled()` has to be awaited before they can
 * be read.
 */
import { describe, expect, test, vi } from 'vitest'
import { anItem } from '../../../common/conversation/conversation.fixture.ts'
import type { ServerRequest } from '../../../common/runtime/index.ts'
import { FakeHost, ofTurn, settled } from '../request-host.fixture.ts'

const command = 'item/commandExecution/requestApproval'

/**
 * The given params are spread last, so a test can replace the current turn, as `turnId: 't0'`
 * does. With the default id, two calls stand for one request that is repeated.
 */
function receive(host: FakeHost, method: string, params: object, id = 1): void {
  host.approvals.receive({ id, method, params: { ...ofTurn, itemId: 'item', ...params } } as ServerRequest)
}

test('a command is shown once and decided once, by a decision that was offered', () => {
  const host = new FakeHost()
  const params = {
    command: 'pip install x',
    cwd: '/p',
    reason: null,
    availableDecisions: ['accept', 'always', 'decline'],
  }
  receive(host, command, params)
  // The same id replaces the entry instead of adding a second. 'always' is missing below because
  // it isn't among the decisions that the desktop knows.
  receive(host, command, params)
  expect(host.state.approvals).toMatchObject([
    { content: { command: 'pip install x' }, decisions: ['accept', 'decline'] },
  ])

  // The desktop knows 'cancel', but this request didn't offer it. The refusal leaves the approval
  // open for the next decision.
  expect(() => host.approvals.decide({ id: 1, decision: 'cancel' })).toThrow('审批已失效')
  host.approvals.decide({ id: 1, decision: 'accept' })
  expect(() => host.approvals.decide({ id: 1, decision: 'accept' })).toThrow('审批已失效')
  expect(host.responses).toEqual([{ id: 1, result: { decision: 'accept' } }])
  expect(host.state.approvals).toEqual([])
  expect(host.pending.size).toBe(0)
})

// The first two fail the check of method and turn. The sub-agent's request passes that check and
// is refused for its `parentThreadId`, hence the other code.
test.each([
  ['another turn', command, { turnId: 't0' }, undefined, -32601],
  ['an unknown method', 'item/permissions/requestApproval', {}, undefined, -32601],
  ['a sub-agent', command, {}, 'root', -32000],
])('a request of %s is refused and never shown', (_, method, params, parentThreadId, code) => {
  const host = Object.assign(new FakeHost(), { parentThreadId })
  receive(host, method, params)
  expect(host.responses).toMatchObject([{ error: { code } }])
  expect(host.state.approvals).toEqual([])
})

test('a file change shows its diff, and says when that is cut', () => {
  const host = new FakeHost()
  const changes = [{ path: 'a.py', kind: { type: 'update' as const, move_path: 'b.py' }, diff: '+x' }]
  // The id joins turn and item in the way `receive()` looks it up. Under another id the diff
  // wouldn't be found.
  host.state.items = [anItem({ id: 't1:item', fileChange: { changes, truncated: true } })]
  receive(host, 'item/fileChange/requestApproval', {})
  expect(host.state.approvals[0]?.content?.fileChange).toBe('重命名 a.py → b.py\n+x\n内容达到显示上限，差异不完整。')
})

test('questions of the runtime stay open until all are answered', () => {
  const host = new FakeHost()
  receive(host, 'item/tool/requestUserInput', { questions: [{ id: 'a' }, { id: 'b' }] })
  // A single space has length 1 and passes the length check, but nothing is left of it after
  // trimming. The error comes before any response, so the same approval can be answered below.
  expect(() => host.approvals.decide({ id: 1, decision: 'answer', answers: { a: '是', b: ' ' } })).toThrow(
    '请回答全部问题。',
  )
  host.approvals.decide({ id: 1, decision: 'answer', answers: { a: '是', b: '否' } })
  expect(host.responses[0]?.result).toEqual({ answers: { a: { answers: ['是'] }, b: { answers: ['否'] } } })
})

describe('a call to the task browser', () => {
  // Announces one call, 't1:call', with the arguments `{ ref: 'a' }`. Each `elicit()` then puts
  // the runtime's question about that same call, and `actions()` lists the answers in order.
  function aStartedCall(tool: string) {
    const link = { authorize: vi.fn(async () => {}), started: vi.fn(), finished: vi.fn() }
    const host = Object.assign(new FakeHost(), { playwright: link })
    host.approvals.taskBrowser.callStarted('t1:call', tool, { ref: 'a' })
    async function elicit(args: object = { ref: 'a' }) {
      const _meta = { divur_approval_kind: 'mcp_tool_call', tool_name: tool, tool_params: args, tool_call_id: 'call' }
      receive(host, 'mcpServer/elicitation/request', { serverName: 'vrd_browser', _meta })
      await settled()
    }
    return {
      host,
      link,
      elicit,
      actions: () => host.responses.map(({ result }) => (result as { action: string }).action),
    }
  }

  test.each([
    ['browser_snapshot', 'workspace'],
    ['browser_click', 'full_control'],
  ] as const)('%s under %s passes unasked, once, and only with the announced arguments', async (tool, permission) => {
    const { host, link, elicit, actions } = aStartedCall(tool)
    host.permission = permission
    // Other arguments are turned away without claiming the call, so the second question still
    // passes. The third finds the call claimed.
    await elicit({ ref: 'other' })
    await elicit()
    await elicit()
    expect(actions()).toEqual(['cancel', 'accept', 'cancel'])
    expect(link.started).toHaveBeenCalledOnce()
  })

  test.each<[string, string, (call: ReturnType<typeof aStartedCall>) => unknown]>([
    ['nothing', 'accept', () => {}],
    ['the account', 'cancel', ({ host }) => Object.assign(host, { signedIn: 'boris' })],
    ['the permission', 'cancel', ({ host }) => host.browserPermissionRevision++],
    ['the setting', 'cancel', ({ link }) => link.authorize.mockRejectedValue(new Error('BROWSER_TOOLS_DISABLED'))],
  ])('when %s changes before the user accepts, the answer is %s', async (_, action, change) => {
    const call = aStartedCall('browser_click')
    await call.elicit()
    change(call)
    // The id is built from request id 1. The change was made after the question was shown, so only
    // the checks that follow the user's answer can notice it.
    call.host.approvals.decide({ id: 'playwright:1', decision: 'accept' })
    await settled()
    expect(call.actions()).toEqual([action])
  })
})
