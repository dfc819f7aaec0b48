/*
 * Runs whole sessions of the runtime against a scripted model and checks how a root thread and its
 * sub-agents work together. `aTree` opens a session, deals the model's answers from one script for
 * the root and one for the children, and adds helpers for controlling an agent and reading
 * receipts. The tests then drive the tree from both sides, through the model's collaboration tools
 * and through the client's requests. Deferred promises and awaited notifications fix the order
 * wherever two agents run at once.
 */
import { expect, test } from 'vitest'
import type { RequestParams } from '../../common/runtime/index.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import {
  aSession,
  call,
  delegationConfig,
  hang,
  type ModelRequest,
  resultsOf,
  type Step,
  say,
  TestThread,
  textDelta,
  textInput,
  textsOf,
  toolNamesOf,
} from '../../tests/support/runtime/index.ts'

/**
 * One entry answers one model request; an inner array gives several steps within the same answer.
 */
type Script = (Step | Step[])[]

const collaborate = (name: string, input: object = {}) => call(name, input, 'collaboration')
const spawn = (name: string) =>
  collaborate('spawn_agent', { task_name: name, display_name: '质控', message: `Do ${name}` })
/**
 * Only the root is offered `spawn_agent`, so its presence in the tool list tells whose request
 * this is.
 */
const isOfRoot = (request: ModelRequest) => toolNamesOf(request).includes('collaboration.spawn_agent')
/**
 * Puts an agent visibly to work on a turn that won't end by itself.
 */
const speakAndHang = [textDelta('Working'), hang]

/** Root and sub-agents ask the model in no fixed order, so each side has a script of its own. */
async function aTree(scripts: { root: Script; children: Script }, maxChildren = 2) {
  // One tool that sub-agents inherit from the root and one that is withheld from them.
  const dynamicTools = ['report_deliverables', 'get_subagent_summary'].map(
    name => ({ type: 'function', name, inputSchema: {} }) as const,
  )
  const session = await aSession({
    thread: { config: delegationConfig(maxChildren), dynamicTools, developerInstructions: 'For the root.' },
  })
  const { client, model, thread } = session
  // `shift` uses each script up in order. Once it is empty, every further request gets `Done.`, so
  // a script needs to list only the answers that matter.
  model.otherwise = request => (isOfRoot(request) ? scripts.root : scripts.children).shift() ?? say('Done.')
  const lastOf = (wantsRoot: boolean) =>
    model.requests.findLast(request => isOfRoot(request) === wantsRoot) ?? model.lastRequest
  return {
    ...session,
    rootRequest: () => lastOf(true),
    childRequest: () => lastOf(false),
    async nextChild() {
      // The root announces itself with the same notification, so its own id is skipped.
      const { threadId } = await client.next('thread/started', started => started.threadId !== thread.id)
      return new TestThread(client, threadId)
    },
    async control(
      target: TestThread,
      params: Pick<RequestParams<'agent/control'>, 'operation' | 'clientActionId'> & { expectedTurnId?: string },
    ) {
      // The action id doubles as the message text, which lets a test recognise the action `hint`
      // later as the user message `hint`. An interrupt carries no input.
      const input = params.operation === 'interrupt' ? [] : textInput(params.clientActionId)
      const control = { rootThreadId: thread.id, targetThreadId: target.id, input, ...params }
      return (await client.request('agent/control', control)).receipt.status
    },
    // `asked` can be another client, for reading a receipt after the runtime was restarted.
    async statusOf(clientActionId: string, asked = client) {
      return (await asked.request('agent/control/read', { rootThreadId: thread.id, clientActionId })).receipt?.status
    },
  }
}

test('a sub-agent is a thread that the desktop accepts as a child, and its answer reaches the waiting root', async () => {
  // Holds back the child's answer until the root is waiting, so that the report has to wake the
  // root rather than be found already there.
  const rootWaits = deferred()
  const tree = await aTree({
    root: [[spawn('qc'), collaborate('wait')]],
    children: [[() => rootWaits.promise, say('Q30 is 94%.')]],
  })
  const { client, thread, folder } = tree
  const rootTurnId = await thread.send('Delegate', { model: 'chosen-model' })
  const child = await tree.nextChild()
  await client.next('item/started', ({ item }) => item.type === 'collabAgentToolCall' && item.tool === 'wait')
  rootWaits.resolve()
  await thread.end()

  const asChild = {
    id: child.id,
    name: '质控',
    cwd: folder,
    parentThreadId: thread.id,
    sessionId: thread.id,
    ephemeral: false,
    source: { subAgent: { thread_spawn: { parent_thread_id: thread.id, depth: 1, agent_path: '/root/qc' } } },
  }
  expect(client.all('thread/started').at(-1)?.thread).toMatchObject(asChild)
  expect((await client.request('thread/list', { ancestorThreadId: thread.id })).data).toMatchObject([asChild])
  // Without an ancestor given, the list shows the root alone; the sub-agent is left out.
  expect((await client.request('thread/list', {})).data).toMatchObject([{ id: thread.id }])
  expect(await child.turns()).toMatchObject([{ status: 'completed', rootTurnId }])
  expect(await child.items()).toMatchObject([{ content: textInput('Do qc') }, { phase: 'final_answer' }])
  // The slice drops the user's message at the start and the root's closing answer at the end.
  expect((await thread.items()).slice(1, -1)).toMatchObject([
    { tool: 'spawnAgent', prompt: 'Do qc', receiverThreadIds: [child.id], result: { threadId: child.id } },
    { type: 'subAgentActivity', kind: 'started', agentThreadId: child.id, agentPath: '/root/qc' },
    { tool: 'wait', agentsStates: { [child.id]: { status: 'completed', message: 'Q30 is 94%.' } } },
    { type: 'subAgentActivity', kind: 'completed' },
  ])
  // The report comes to the root's model as user text, not only as the result of a tool.
  expect(textsOf(tree.rootRequest(), 'user').at(-1)).toContain('Q30 is 94%.')
  expect(textsOf(tree.rootRequest(), 'developer')).toContain('Delegate only when asked.')

  expect(tree.childRequest().body).toMatchObject({
    model: 'chosen-model',
    instructions: tree.rootRequest().body.instructions,
  })
  expect(textsOf(tree.childRequest(), 'developer')).not.toContain('For the root.')
  // The pattern picks out the tools in question. The summary tool, asking the user and spawning
  // must be missing, while the inherited report tool and the two ways to talk to the parent
  // remain.
  expect(toolNamesOf(tree.childRequest()).filter(name => /report|summary|user_input|collaboration/.test(name))).toEqual(
    ['report_deliverables', 'collaboration.send_message', 'collaboration.wait'],
  )
  // A client can't start a turn on a sub-agent itself; the error points it to `agent/control`.
  await expect(child.send('Directly')).rejects.toThrow('agent/control')
})

// The two scripts interlock: the refused command makes the child write to the root and wait, the
// message wakes the root, and the root's reply wakes the child, which then finishes.
test('a sub-agent that may not ask the user reports to its parent and gets its answer', async () => {
  const tree = await aTree({
    root: [
      [spawn('qc'), collaborate('wait')],
      [collaborate('send_message', { target: 'qc', message: 'Skip it.' }), collaborate('wait')],
    ],
    children: [
      call('run_command', { command: 'true', outside_sandbox: true }),
      [collaborate('send_message', { message: 'I need the network.' }), collaborate('wait')],
    ],
  })
  await tree.thread.send('Delegate')
  const child = await tree.nextChild()
  const approval = await tree.client.nextRequest('item/commandExecution/requestApproval')
  // The message inside this JSON is what the child's model must get to read as the result of its
  // command.
  approval.refuse(-32000, JSON.stringify({ code: 'PARENT_INTERACTION_REQUIRED', message: 'Report to your parent.' }))
  await tree.thread.end()

  expect(approval.params.threadId).toBe(child.id)
  expect(resultsOf(tree.childRequest())[0]).toContain('Report to your parent.')
  // The parent's words arrive bare, whereas a message to the root is headed by the path of its
  // sender.
  expect(textsOf(tree.childRequest(), 'user')).toEqual(['Do qc', 'Skip it.'])
  expect(textsOf(tree.rootRequest(), 'user')[1]).toContain('/root/qc:\nI need the network.')
})

test('the root is held to its limit and to distinct, plain names, and a stopped agent frees its place', async () => {
  // With a limit of 1, the second `a` breaks two rules at once. The expected `already is` shows
  // that the name is checked before the limit.
  const calls = [spawn('a'), spawn('a'), spawn('b/c'), spawn('b'), collaborate('interrupt_agent', { target: 'a' })]
  const tree = await aTree({ root: [[...calls, spawn('b'), collaborate('list_agents')]], children: [hang, hang] }, 1)
  await tree.thread.run('Delegate')

  // One pattern per call, in order. The last one finds `a` interrupted and `b` running in a single
  // list.
  expect(resultsOf(tree.rootRequest())).toEqual(
    ['/root/a', 'already is', 'lower-case', 'At most 1', 'stopped', '/root/b', /interrupted.*running/].map(text =>
      expect.stringMatching(text),
    ),
  )
})

test('a later task belongs to the root turn that gave it, and has only the rights of that turn', async () => {
  const tree = await aTree({ root: [[spawn('qc'), collaborate('wait')]], children: [] })
  // The first turn has full access, so a child that kept its earlier rights would manage to write
  // the file below.
  await tree.thread.run('Delegate', { approvalPolicy: 'never', sandboxPolicy: { type: 'dangerFullAccess' } })
  const child = await tree.nextChild()
  // Takes the end of the first task, so that the later `end` waits for the second.
  await child.end()

  const root: Script = [collaborate('followup_task', { target: '/root/qc', message: 'Write it down' })]
  const children: Script = [call('run_command', { command: 'touch made.txt' })]
  // Replaces the scripts given to `aTree`, since the follow-up needs new answers on both sides.
  tree.model.otherwise = request => (isOfRoot(request) ? root : children).shift() ?? say('Done.')
  const second = await tree.thread.run('Again', { sandboxPolicy: { type: 'readOnly' } })

  expect(await child.end()).toMatchObject({ rootTurnId: second.id })
  expect(resultsOf(tree.childRequest())).toEqual([expect.stringContaining('Read-only file system')])
})

test("the client's actions on a sub-agent are carried out once, and their receipts follow them", async () => {
  const firstTask = deferred()
  // The child's first turn stays open until `firstTask` resolves, then answers the hint with
  // `Heard.`. The third entry serves the task `second`, which hangs until it is interrupted.
  const tree = await aTree({
    root: [spawn('qc')],
    children: [[textDelta('.'), () => firstTask.promise], say('Heard.'), speakAndHang],
  })
  const { client, thread, control, statusOf } = tree
  expect(await client.request('agent/capabilities/read', {})).toEqual({
    protocolVersion: 1,
    observesChildren: true,
    controlOperations: ['message', 'followup', 'interrupt'],
  })
  await thread.run('Delegate')
  const child = await tree.nextChild()
  // Waits until the child is speaking, so that the actions below surely meet a turn at work.
  await client.next('item/agentMessage/delta', ({ threadId }) => threadId === child.id)

  expect(await control(child, { operation: 'message', clientActionId: 'hint' })).toBe('submitted')
  // The same action id again gives the same receipt. That it was carried out once shows further
  // down, where `hint` appears a single time among the messages.
  expect(await control(child, { operation: 'message', clientActionId: 'hint' })).toBe('submitted')
  expect(await control(child, { operation: 'followup', clientActionId: 'second' })).toBe('queued')
  expect(await control(child, { operation: 'followup', clientActionId: 'third' })).toBe('queued')
  firstTask.resolve()
  const first = await child.end()
  // The end of the first turn begins only the oldest waiting task, so `third` is still queued
  // behind `second`.
  expect(await statusOf('second')).toBe('submitted')
  expect(await statusOf('third')).toBe('queued')
  expect(await statusOf('unknown')).toBeUndefined()

  // The turn named here has ended and another is running, so a late interrupt must not hit the
  // wrong turn.
  expect(await control(child, { operation: 'interrupt', clientActionId: 'late', expectedTurnId: first.id })).toBe(
    'failed',
  )
  expect(await control(child, { operation: 'interrupt', clientActionId: 'stop' })).toBe('stopped')
  // Stopping the child also gives up what waits for it, instead of letting `third` begin next.
  expect(await statusOf('third')).toBe('cancelled')
  expect(await control(child, { operation: 'message', clientActionId: 'to-nobody' })).toBe('failed')
  expect((await child.turns()).map(turn => turn.status)).toEqual(['completed', 'interrupted'])
  // Neither `third`, cancelled while waiting, nor `to-nobody`, sent when no turn was running, has
  // become a message.
  expect((await child.items('userMessage')).map(item => item.content)).toEqual(
    ['Do qc', 'hint', 'second'].map(textInput),
  )

  const stranger = await TestThread.start(client, {})
  await expect(control(stranger, { operation: 'interrupt', clientActionId: 'x' })).rejects.toThrow('AGENT_NOT_IN_TREE')
  // The root can be interrupted through the same request, as the next test does, but it takes no
  // messages this way.
  await expect(control(thread, { operation: 'message', clientActionId: 'y' })).rejects.toThrow('AGENT_NOT_IN_TREE')
})

test('stopping the root stops the whole tree before it is answered', async () => {
  const tree = await aTree({ root: [[spawn('a'), spawn('b'), collaborate('wait')]], children: [hang, hang] })
  const expectedTurnId = await tree.thread.send('Delegate')
  // Once the root waits, both spawns have been carried out and there are three turns to stop.
  await tree.client.next('item/started', ({ item }) => item.type === 'collabAgentToolCall' && item.tool === 'wait')

  expect(await tree.control(tree.thread, { operation: 'interrupt', clientActionId: 'stop', expectedTurnId })).toBe(
    'stopped',
  )
  // Reads what has already come in, without waiting: the root and both children must have ended by
  // the time the interrupt was answered.
  expect(tree.client.all('turn/completed').map(({ turn }) => turn.status)).toEqual(Array(3).fill('interrupted'))
})

test('after a kill the sub-agent and its waiting task have ended, and a copy has sub-agents of its own', async () => {
  const tree = await aTree({ root: [spawn('qc')], children: [speakAndHang] })
  const { thread } = tree
  await thread.run('Delegate')
  const child = await tree.nextChild()
  // The child hangs, so this task is still queued when the runtime is killed.
  await tree.control(child, { operation: 'followup', clientActionId: 'waiting' })
  await tree.client.kill()

  const client = await tree.startRuntime()
  expect(await tree.statusOf('waiting', client)).toBe('cancelled')
  const copyId = (await client.request('thread/fork', { threadId: thread.id, operationId: 'copy' })).thread.id
  // Deleting the original takes its sub-agent along. What is checked afterwards can therefore rest
  // only on the copy's own threads.
  await client.request('thread/delete', { threadId: thread.id })
  await expect(new TestThread(client, child.id).read()).rejects.toThrow('thread not found')

  const [copied] = (await client.request('thread/list', { ancestorThreadId: copyId })).data
  const copy = new TestThread(client, copyId)
  expect(copied).toMatchObject({ sessionId: copyId, name: '质控', forkedFromId: null })
  // The copied items must name the copy's threads as sender and receiver, not those they were
  // copied from.
  expect(await copy.items('collabAgentToolCall')).toMatchObject([
    { senderThreadId: copyId, receiverThreadIds: [copied?.id] },
  ])
  // The killed turn counts as interrupted, and it belongs to the copied root turn rather than to
  // the original one.
  expect(await new TestThread(client, copied?.id ?? '').turns()).toMatchObject([
    { status: 'interrupted', rootTurnId: (await copy.turns())[0]?.id },
  ])
})

test("in a copy, the client's summary and the model's own results name the copied sub-agent", async () => {
  const tree = await aTree({
    root: [[spawn('qc'), collaborate('wait')], call('get_subagent_summary', {})],
    children: [],
  })
  const { client, thread } = tree
  await thread.send('Delegate')
  const child = await tree.nextChild()
  const summaryOf = (threadId: string | undefined) => [
    { type: 'inputText', text: JSON.stringify({ data: [{ threadId }] }) },
  ]
  // The summary tool is answered by the client, so the child's id ends up inside JSON text, where
  // a copy has to replace it too.
  const request = await client.nextRequest('item/tool/call')
  request.answer({ success: true, contentItems: summaryOf(child.id) })
  await thread.end()

  const copyId = (await client.request('thread/fork', { threadId: thread.id, operationId: 'copy' })).thread.id
  const [copied] = (await client.request('thread/list', { ancestorThreadId: copyId })).data
  const copy = new TestThread(client, copyId)
  expect(await copy.items('dynamicToolCall')).toMatchObject([{ contentItems: summaryOf(copied?.id) }])
  // A new turn sends the copied history to the model, which shows whether the old id survives in
  // any earlier tool result.
  await copy.run('Go on')
  expect(resultsOf(tree.rootRequest()).join()).not.toContain(child.id)
})
