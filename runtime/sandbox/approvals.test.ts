/*
 * Checks when the user is asked before something goes beyond the turn's sandbox, and what follows
 * from each answer. A scripted client plays the user: a tool call is started but not awaited, the
 * client receives the question and answers it, and only then can the call finish. Besides the text
 * returned to the model, the tests look at the disk, since a refusal counts only if nothing was
 * done.
 */
import { existsSync } from 'node:fs'
import { readdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { aSession, textsOf } from '../../tests/support/runtime/index.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { callTool, fullAccess, patchOf, projectOnly, readOnly, runCommand } from '../tools/tool-calls.fixture.ts'

const askedForCommand = 'item/commandExecution/requestApproval'
const askedForPatch = 'item/fileChange/requestApproval'
const notGranted = 'Unsupported or inactive desktop interaction; permission not granted'
/**
 * Sent as the message of an error, this stands for a client that can't decide by itself and passes
 * the matter up to a parent.
 */
const toParent = JSON.stringify({ code: 'PARENT_INTERACTION_REQUIRED', message: 'Report this to your parent.' })

// Commands and patches share the cases below. A command has to request leave with
// `outside_sandbox`, while for a patch the path alone brings the question.
describe.each([
  {
    tool: 'run_command',
    method: askedForCommand,
    type: 'commandExecution',
    inputFor: (path: string) => ({ command: `touch ${path}`, outside_sandbox: true, wait_ms: 60_000 }),
  },
  {
    tool: 'apply_patch',
    method: askedForPatch,
    type: 'fileChange',
    inputFor: (path: string) => ({ patch: patchOf(`*** Add File: ${path}\n+x`) }),
  },
] as const)('$tool beyond the sandbox', ({ tool, method, type, inputFor }) => {
  // Only an exact "accept" lets the action through; an unknown word or an error counts as
  // declined. Only "cancel" also interrupts the turn. Where `told` is left out, the text is not
  // checked, because the empty pattern matches anything.
  test.each([
    { answer: { result: { decision: 'accept' } }, item: 'completed', turn: 'completed', told: /Exit code: 0|applied/ },
    { answer: { result: { decision: 'decline' } }, item: 'declined', turn: 'completed', told: /did not approve/ },
    { answer: { result: { decision: 'cancel' } }, item: 'declined', turn: 'interrupted' },
    { answer: { result: { decision: 'yes' } }, item: 'declined', turn: 'completed' },
    { answer: { error: { code: -32601, message: notGranted } }, item: 'declined', turn: 'completed' },
    {
      answer: { error: { code: -32000, message: toParent } },
      item: 'declined',
      turn: 'completed',
      told: /your parent/,
    },
  ])('answered with $answer', async ({ answer, item, turn, told }) => {
    const session = await aSession()
    const { client, thread } = session
    const path = join(await temporaryFolder(), 'new')
    // Not awaited: the call can't return before the question is answered below.
    const result = callTool(session, tool, inputFor(path), projectOnly)

    const { id, params } = await client.nextRequest(method)
    // The item is started before the question, so that the client already has something to attach
    // it to.
    expect(client.all('item/started').at(-1)?.item).toMatchObject({ id: params.itemId, type })
    expect((await thread.read()).status.activeFlags).toEqual(['waitingOnApproval'])
    expect(existsSync(path)).toBe(false)
    client.send({ id, ...answer })

    expect((await result) ?? '').toMatch(told ?? '')
    expect(existsSync(path)).toBe(item === 'completed')
    expect(await thread.items(type)).toMatchObject([{ status: item }])
    expect(await thread.turns()).toMatchObject([{ status: turn }])
  })

  // Under "never" the refusal comes back at once. With full access nobody here would answer a
  // question, so the call could not finish if one were asked.
  test('is refused without a question when the turn never asks, and needs none with full access', async () => {
    const session = await aSession()
    const path = join(await temporaryFolder(), 'new')
    expect(await callTool(session, tool, inputFor(path), { ...projectOnly, approvalPolicy: 'never' })).toContain(
      'Not done',
    )
    expect(existsSync(path)).toBe(false)
    await callTool(session, tool, inputFor(path), fullAccess)
    expect(existsSync(path)).toBe(true)
  })
})

test('the question shows the command, its folder and the reason', async () => {
  const session = await aSession()
  const result = callTool(session, 'run_command', {
    command: 'make',
    outside_sandbox: true,
    reason: '需要下载参考基因组。',
  })
  const request = await session.client.nextRequest(askedForCommand)
  expect(request.params).toMatchObject({
    threadId: session.thread.id,
    command: 'make',
    cwd: session.folder,
    reason: '需要下载参考基因组。',
    availableDecisions: ['accept', 'decline', 'cancel'],
  })
  request.answer({ decision: 'decline' })
  await result
})

// In both cases only the link's name lies inside the project, so the question must show where the
// file would really land. In the second, `a` is added and moved within one patch and is never
// written itself, which is why the declined patch leaves just the link behind.
test.each([
  ['a linked folder', '*** Add File: link/new\n+x'],
  ['a move', '*** Add File: a\n+x\n*** Update File: a\n*** Move to: link/new'],
])('a patch that leaves the project by %s asks with the real path', async (_, body) => {
  const session = await aSession()
  const outside = await temporaryFolder()
  await symlink(outside, join(session.folder, 'link'))
  const result = callTool(session, 'apply_patch', { patch: patchOf(body) }, projectOnly)
  const request = await session.client.nextRequest(askedForPatch)
  expect(request.params.reason).toContain(join(outside, 'new'))
  request.answer({ decision: 'decline' })
  await result
  expect(await readdir(outside)).toEqual([])
  expect(await readdir(session.folder)).toEqual(['link'])
})

// The shell was started with full access and keeps it, whatever the later turn allows. Typing into
// it would therefore escape that turn's sandbox. The read-only turn is refused outright, and the
// other has to ask, with the typed text shown as the command.
test('a shell from a freer turn takes no input without leave', async () => {
  const session = await aSession()
  const typed = { process_id: 'p1', input: 'touch escaped; exit\n', wait_ms: 60_000 }
  await callTool(session, 'run_command', { command: 'sh', tty: true, wait_ms: 0 }, fullAccess)
  expect(await callTool(session, 'continue_command', typed, readOnly)).toContain('Not done')

  const result = callTool(session, 'continue_command', typed, projectOnly)
  const request = await session.client.nextRequest(askedForCommand)
  expect(request.params.command).toContain('touch escaped')
  // Still empty, so the input refused earlier never reached the shell either.
  expect(await readdir(session.folder)).toEqual([])
  request.answer({ decision: 'accept' })
  await result
  expect(await readdir(session.folder)).toEqual(['escaped'])
})

// The launcher runs the whole runtime where no further user namespaces can be made, so it can't
// set up a sandbox of its own. Even a command that stays within the project then needs leave.
test('where the system forbids the sandbox, no command runs unasked', async () => {
  const launcher = ['bwrap', '--dev-bind', '/', '/', '--unshare-user', '--disable-userns']
  const session = await aSession({ launcher })
  expect(await runCommand(session, 'touch a', { ...projectOnly, approvalPolicy: 'never' })).toContain('Not done')
  // The model is told as well, so that it can expect the refusals.
  expect(textsOf(session.model.lastRequest, 'developer').join()).toContain('no sandbox')

  const result = runCommand(session, 'touch b', projectOnly)
  const request = await session.client.nextRequest(askedForCommand)
  expect(request.params.reason).toContain('没有可用的命令沙盒')
  request.answer({ decision: 'accept' })
  await result
  // Only `b` exists: the command refused under "never" did not run.
  expect(await readdir(session.folder)).toEqual(['b'])
})
