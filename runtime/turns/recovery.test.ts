/*
 * Checks what becomes of a turn when its process ends or its model request fails. A test usually
 * leaves a turn unfinished, opens the thread in a second runtime and sends turn/recover, whose
 * answer depends on the action, the stored status, the process that runs the turn and any call
 * without a result. The stored items and the last model request then show whether the work went on
 * without repeating a call or losing a message.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { RequestParams } from '../../common/runtime/index.ts'
import {
  aSession,
  call,
  hang,
  refuse,
  resultsOf,
  say,
  TestThread,
  textDelta,
  textInput,
  textsOf,
} from '../../tests/support/runtime/index.ts'
import { patiently } from '../tools/tool-calls.fixture.ts'

/**
 * The same generation may be sent repeatedly, because only one lower than the stored generation is
 * superseded.
 */
function recover(thread: TestThread, turnId: string, action: RequestParams<'turn/recover'>['action'], generation = 1) {
  return thread.client.request('turn/recover', { threadId: thread.id, turnId, generation, action })
}

test.each(['kill', 'stop'] as const)(
  'after a %s a read-only turn goes on under its id, with its model and effort, and still cannot write',
  async ending => {
    const { client, thread, model, folder, startRuntime } = await aSession()
    // The first answer hangs after one piece, so the process ends in the middle of it. The other
    // two answers serve the resumed turn.
    model.script(
      [textDelta('Let me'), hang],
      call('run_command', { command: 'echo read; touch made.txt' }),
      say('I could not.'),
    )
    // The thread is later reopened with another model and full access. The turn must keep these
    // settings all the same.
    const own = {
      model: 'own-model',
      effort: 'low',
      approvalPolicy: 'never',
      sandboxPolicy: { type: 'readOnly' },
    } as const
    const turnId = await thread.send('Look only', own)
    // Waiting for a piece makes sure that the answer has begun, and so has an item that can be cut
    // off.
    await client.next('item/agentMessage/delta')
    await client[ending]()
    expect(client.all('turn/completed')).toEqual([])

    const resumed = await thread.resumeIn(await startRuntime(), { model: 'other-model', sandbox: 'danger-full-access' })
    expect(await resumed.read()).toMatchObject({ status: { type: 'idle' }, activeTurnId: null })
    expect(await resumed.turns()).toMatchObject([{ status: 'interrupted', completedAt: null }])
    // A check only reports. The same stopped turn goes on as soon as the action is resume.
    expect(await recover(resumed, turnId, 'check')).toEqual({ state: 'stopped' })
    expect(await recover(resumed, turnId, 'resume')).toEqual({ state: 'running' })

    expect(await resumed.end()).toMatchObject({ id: turnId, status: 'completed' })
    expect(await recover(resumed, turnId, 'resume')).toEqual({ state: 'completed' })
    expect(model.lastRequest.body).toMatchObject({ model: 'own-model', reasoning: { effort: 'low' } })
    // The command did run, since its echo is there, but the write failed inside the sandbox.
    expect(resultsOf(model.lastRequest)).toEqual([expect.stringMatching(/read\n.*Read-only file system/s)])
    expect(existsSync(join(folder, 'made.txt'))).toBe(false)
    // These are the message, the answer that was cut off, the command whose write failed, and the
    // final answer.
    expect((await resumed.items()).map(item => item.status)).toEqual([
      'completed',
      'interrupted',
      'failed',
      'completed',
    ])
  },
)

test('a turn that died in a call goes on only when the user asks, and never repeats the call by itself', async () => {
  const { client, thread, model, startRuntime } = await aSession()
  // The command waits for an approval that never comes, so the kill leaves a call without a
  // result, which is what blocks a plain resume.
  model.script(call('run_command', { command: 'true', outside_sandbox: true }))
  const turnId = await thread.send('Install it')
  const approval = await client.nextRequest('item/commandExecution/requestApproval')
  await client.kill()

  const resumed = await thread.resumeIn(await startRuntime())
  expect(await recover(resumed, turnId, 'resume', 2)).toEqual({
    state: 'blocked',
    reason: 'TOOL_RESULT_OR_APPROVAL_UNCONFIRMED',
  })
  // The client still shows the command as running, and prefers what it shows to the history.
  expect(resumed.client.all('item/completed')).toMatchObject([
    { turnId, item: { id: approval.params.itemId, status: 'interrupted' } },
  ])
  // The blocked request has already noted generation 2, so 1 comes too late and 3 is accepted.
  expect(await recover(resumed, turnId, 'resumeAfterStop', 1)).toEqual({ state: 'superseded' })
  expect(await recover(resumed, turnId, 'resumeAfterStop', 3)).toEqual({ state: 'running' })
  await resumed.end()
  // The model is told of the interruption in place of a result, and the single command item shows
  // that nothing was run again.
  expect(resultsOf(model.lastRequest)).toEqual([expect.stringContaining('interrupted')])
  expect(await resumed.items('commandExecution')).toMatchObject([{ status: 'interrupted' }])
})

test('a turn of a living process is left to it, and its unheard message is heard after its death', async () => {
  const { client, thread, model, startRuntime } = await aSession()
  model.script([textDelta('Half'), hang])
  const turnId = await thread.send('Align', { clientUserMessageId: 'heard' })
  await client.next('item/agentMessage/delta')
  const threadId = thread.id
  // The model is still busy with its hanging answer, so this message stays in the inbox.
  await client.request('turn/steer', {
    threadId,
    expectedTurnId: turnId,
    clientUserMessageId: 'unheard',
    input: textInput('Use hg38'),
  })

  const other = await thread.resumeIn(await startRuntime())
  const receiptOf = (clientUserMessageId: string) =>
    other.client.request('turn/receipt', { threadId, clientUserMessageId })
  expect(await other.read()).toMatchObject({ status: { type: 'active' }, activeTurnId: turnId })
  // Both runtimes read the same stored status, inProgress. Only the one whose runner holds the
  // turn may call it running.
  expect(await recover(other, turnId, 'resume')).toEqual({ state: 'unavailable' })
  expect(await recover(thread, turnId, 'resume')).toEqual({ state: 'running' })
  await expect(other.send('Meanwhile')).rejects.toThrow('already running')
  await expect(other.client.request('turn/interrupt', { threadId, turnId })).rejects.toThrow('another process')

  await client.kill()
  // With its process dead the turn no longer counts as running, so a message still in the inbox
  // turns from accepted to pending.
  expect(await Promise.all(['heard', 'unheard', 'never-sent'].map(receiptOf))).toEqual([
    { state: 'accepted', turnId },
    { state: 'pending', turnId },
    { state: 'rejected' },
  ])
  await recover(other, turnId, 'resume')
  await other.end()
  expect(await receiptOf('unheard')).toEqual({ state: 'accepted', turnId })
  // The resumed turn tells the model of the break before it hands over the waiting message.
  expect(textsOf(model.lastRequest, 'user')).toEqual(['Align', expect.stringContaining('cut off'), 'Use hg38'])
})

test('a failed turn is taken up only by hand, and none that another has followed', async () => {
  const { thread, model } = await aSession()
  // Each refusal fails one turn. The recovery at the end gets the model's unscripted answer.
  model.script(refuse(503, {}), refuse(503, {}))
  const older = await thread.run('One')
  const latest = await thread.run('Two')

  expect(await recover(thread, 'unknown-turn', 'resume')).toEqual({ state: 'ready' })
  // Even the user's explicit wish doesn't revive a turn that another has followed, while the
  // latest failed one needs exactly that wish.
  expect(await recover(thread, older.id, 'resumeAfterStop')).toEqual({ state: 'stopped' })
  expect(await recover(thread, latest.id, 'resume')).toEqual({ state: 'stopped' })
  expect(await recover(thread, latest.id, 'resumeAfterStop')).toEqual({ state: 'running' })
  expect(await thread.end()).toMatchObject({ id: latest.id, status: 'completed', error: null })
})

test.each([
  ['an answer', [textDelta('Reading the counts'), hang], { text: 'Reading the counts' }],
  [
    'a command',
    call('run_command', { command: 'echo 1 of 9; sleep 600', wait_ms: 600_000 }),
    { aggregatedOutput: '1 of 9\n' },
  ],
])('what %s gave before it fell silent is stored while the silence lasts', async (_name, answer, soFar) => {
  const { thread, model, startRuntime } = await aSession()
  // A second runtime sees only what has been stored, not what the first still holds in memory.
  const elsewhere = new TestThread(await startRuntime(), thread.id)
  model.script(answer)
  await thread.send('Analyse')
  // No further piece arrives to prompt a save, so this passes only because sendDelta sets a timer
  // for it.
  await expect.poll(async () => (await elsewhere.items()).at(-1), patiently).toMatchObject(soFar)
})
