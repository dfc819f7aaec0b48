/*
 * Runs the desktop's tool handling against a runtime whose model follows a script. The first test
 * wires a fake host to a client by hand, serves tool calls one at a time and then reconciles what
 * the host recorded. The second goes through a whole connection, where the test plays the user: it
 * answers the question, approves the command and waits for the turn to end. In both, the question
 * has to be answered before the later steps can be expected.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import { systemClock as clock } from '../../../lib/pure/clock.ts'
import { aSession, call, resultsOf } from '../../../tests/support/runtime/index.ts'
import { steps } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aWorkplace, untilTurnEnds } from '../connection/agent-connection.fixture.ts'
import { reconcileDeliverables, reconcileHitl } from '../reconciliation/index.ts'
import { FakeHost } from '../request-host.fixture.ts'
import { createDesktopBrowserAdapter } from '../workspace-show/desktop-browser-adapter.ts'
import { WorkspaceShowBridge } from '../workspace-show/workspace-show-bridge.ts'
import { serveToolCall } from './serve-tool-call.ts'
import { dynamicToolsFor } from './thread-tools.ts'

test('the runtime takes every definition, and its history confirms an answer and a registration', async () => {
  const dynamicTools = dynamicToolsFor({
    subagentSummary: true,
    sandbox: true,
    browser: 'all',
    cloudDrive: true,
    localPlans: true,
    webSearch: true,
  })
  const { client, thread, model } = await aSession({ thread: { dynamicTools } })
  const path = await temporaryFolder()
  await writeFile(join(path, 'report.md'), '# TPM')
  model.script(
    call('request_user_input', { purpose: 'decision', questions: [aQuestion()] }),
    call('discover_tools', { query: 'web search' }),
    call('vrd_web_search', { query: 'TPM' }, 'vrd'),
    call('report_deliverables', { paths: ['report.md'] }),
  )
  const turnId = await thread.send('Normalise')
  // The search adapter finds nothing, so the empty source list must turn up later in what the
  // model is sent.
  const host = new FakeHost({ webSearchAdapter: { execute: async () => ({ sources: [] }) } })
  host.state.threadId = thread.id
  host.state.turnId = turnId
  host.state.workspace = { path, name: 'lab', entries: [] }
  // The fake host passes its requests and replies on to the live client, so reconciliation works
  // with the runtime's own answers instead of canned ones.
  host.client.request.mockImplementation((method, params) => client.requestUnchecked(method, params))
  host.client.respond = (id, result) => client.send({ id, result })
  // Waits for the runtime's next tool call, serves it and returns `turnId:callId`, the key under
  // which the host keeps the question's record.
  async function serveNext() {
    const { id, params } = await client.nextRequest('item/tool/call')
    await serveToolCall(host, { id, method: 'item/tool/call', params })
    return `${turnId}:${params.callId}`
  }

  const key = await serveNext()
  // Serving a question resolves while it is still open, so the answer can be submitted only after
  // `serveNext` has returned its key.
  await host.hitl.action({ key, operation: 'submit', answers: ['FPKM'] })
  await serveNext()
  await serveNext()
  await thread.end()
  // Reconciliation comes after `thread.end()`, when the history holds the calls and their results.
  await reconcileHitl(host, key, host.persist)
  await reconcileDeliverables(host, turnId)

  expect(resultsOf(model.lastRequest)).toContain('{"sources":[]}')
  expect(host.records[key]).toMatchObject({ status: 'answered', answers: ['FPKM'] })
  // The model named a relative `report.md`; the deliverable carries the path joined to the
  // workspace, with the bare name beside it.
  expect(host.state.items.flatMap(item => item.deliverables ?? [])).toEqual([
    { path: join(path, 'report.md'), name: 'report.md' },
  ])
})

test('a connection takes one turn through a question, an approval, a search and a shown file', async () => {
  const { services, project, connect } = await aWorkplace()
  // The explicit type lets `push` refer to `bridge` inside the initialiser of `bridge` itself.
  const bridge: WorkspaceShowBridge = new WorkspaceShowBridge({
    isWindowVisible: () => true,
    // Replies from within the push. Spreading the request hands back its `requestId`, `taskId` and
    // `view`, without which the bridge would ignore the reply.
    push: request => bridge.acknowledge({ ...request, view_visible: true, file_status: 'previewed' }),
    clock,
  })
  const connection = await connect({
    webSearchAdapter: { execute: async () => ({ sources: [] }) },
    browserAdapter: createDesktopBrowserAdapter({
      readDirectory: async () => null,
      access: async () => ({ enabled: true, epoch: '' }),
      openBrowserTask: async () => {},
      bridge,
      clock,
    }),
  })
  // A function, so that each poll reads the current state; it gives undefined until a question is
  // recorded.
  const question = () => Object.values(connection.state.interactions?.hitl ?? {})[0]
  services.model.next(
    [steps.call('request_user_input', { purpose: 'decision', questions: [aQuestion()] })],
    [steps.call('run_command', { command: 'echo FPKM > report.md', outside_sandbox: true })],
    [steps.call('discover_tools', { query: 'vrd_web_search workspace_show' })],
    [steps.call('vrd.vrd_web_search', { query: 'FPKM' })],
    [steps.call('vrd.workspace_show', { view: 'files', path: 'report.md' })],
    [steps.say('完成。')],
  )

  await connection.start({ text: '标准化', attachments: [] })
  await expect.poll(question).toBeDefined()
  await connection.hitl.action({ key: question()?.key ?? '', operation: 'submit', answers: ['FPKM'] })
  await expect.poll(() => connection.state.approvals).toHaveLength(1)
  await connection.approve({ id: connection.state.approvals[0]?.id ?? '', decision: 'accept' })
  await untilTurnEnds(connection)

  expect(question()?.status).toBe('answered')
  expect(await readFile(join(project, 'report.md'), 'utf8')).toBe('FPKM\n')
  // Matching an array also checks its length, so the question, the command and the discovery must
  // not appear as `dynamicToolCall` items.
  expect(connection.state.items.filter(({ type }) => type === 'dynamicToolCall')).toMatchObject([
    { text: 'vrd_web_search', status: 'completed' },
    { text: 'workspace_show', status: 'completed' },
  ])
})
