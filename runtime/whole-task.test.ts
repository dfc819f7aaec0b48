import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  aSession,
  call,
  delegationConfig,
  hang,
  query,
  readRollout,
  say,
  TestThread,
  textDelta,
  toolNamesOf,
} from '../tests/support/runtime/index.ts'
import { aSleeper } from './commands/sleeper.fixture.ts'

const patch = '*** Begin Patch\n*** Add File: report.md\n+Two sequences.\n*** End Patch'
const options = ['short', 'long'].map(id => ({ id, label: id }))
const question = {
  purpose: 'decision',
  questions: [{ id: 'length', title: 'How long?', options, recommendedOptionId: 'short' }],
}

test('one task from its first command to a copy, as the databases and the rollout show it afterwards', async () => {
  const { client, thread, model, home, folder, startRuntime } = await aSession({
    thread: { config: delegationConfig(1) },
  })
  const approval = () => client.nextRequest('item/commandExecution/requestApproval')
  writeFileSync(join(folder, 'genes.fasta'), '>a\nACGT\n>b\nTTGA\n')

  model.script(
    call('run_command', { command: 'grep -c ">" genes.fasta' }),
    call('run_command', { command: 'touch refused', outside_sandbox: true }),
    call('run_command', { command: 'touch granted', outside_sandbox: true }),
    call('request_user_input', question),
    call('apply_patch', { patch }),
    say('The report is in report.md.'),
  )
  await thread.send('Count the sequences and write a report')
  ;(await approval()).answer({ decision: 'decline' })
  ;(await approval()).answer({ decision: 'accept' })
  ;(await client.nextRequest('item/tool/call')).answer({
    success: true,
    contentItems: [{ type: 'inputText', text: 'short' }],
  })
  await thread.end()
  expect(readFileSync(join(folder, 'report.md'), 'utf8')).toBe('Two sequences.\n')
  expect(['refused', 'granted'].filter(name => existsSync(join(folder, name)))).toEqual(['granted'])

  const sleeper = aSleeper()
  model.script(call('run_command', { command: sleeper.command, wait_ms: 60_000 }))
  const turnId = await thread.send('Run the long analysis')
  await expect.poll(sleeper.count, { timeout: 20_000 }).toBe(1)
  await client.request('turn/interrupt', { threadId: thread.id, turnId })
  await expect.poll(sleeper.count, { timeout: 20_000 }).toBe(0)

  model.script([textDelta('I will delegate'), hang])
  const killedTurnId = await thread.send('Have a sub-agent check it')
  await client.next('item/agentMessage/delta', delta => delta.turnId === killedTurnId)
  await client.kill()

  const spawn = call(
    'spawn_agent',
    { task_name: 'check', display_name: 'Check', message: 'Check report.md' },
    'collaboration',
  )
  model.script([spawn, call('wait', {}, 'collaboration')])
  model.otherwise = request =>
    say(toolNamesOf(request).includes('collaboration.spawn_agent') ? 'Checked.' : 'It is right.')
  const resumed = await thread.resumeIn(await startRuntime())
  await resumed.client.request('turn/recover', {
    threadId: thread.id,
    turnId: killedTurnId,
    generation: 1,
    action: 'resume',
  })
  await resumed.end()
  const { thread: copy } = await resumed.client.request('thread/fork', { threadId: thread.id, operationId: 'copy' })
  const source = await resumed.read()
  const histories = [await resumed.items(), await new TestThread(resumed.client, copy.id).items()]
  await resumed.client.stop()

  expect(query(home, 'state', 'SELECT first_user_message AS text FROM threads ORDER BY text')).toEqual(
    ['Check report.md', 'Count the sequences and write a report'].flatMap(text => [{ text }, { text }]),
  )
  for (const [index, { id, path }] of [source, copy].entries()) {
    const column = (table: string, value: string) =>
      query(home, 'history', `SELECT ${value} FROM ${table} WHERE thread_id = ? ORDER BY ordinal`, id).flatMap(row =>
        Object.values(Object(row)),
      )
    expect(column('thread_turns', 'status')).toEqual(['completed', 'interrupted', 'completed'])
    expect(column('thread_items', `(item ->> 'type') || ' ' || status`)).toEqual([
      ...[
        'userMessage completed',
        'commandExecution completed',
        'commandExecution declined',
        'commandExecution completed',
      ],
      ...['dynamicToolCall completed', 'fileChange completed', 'agentMessage completed'],
      ...['userMessage completed', 'commandExecution interrupted'],
      ...[
        'userMessage completed',
        'agentMessage interrupted',
        'collabAgentToolCall completed',
        'subAgentActivity completed',
      ],
      ...['collabAgentToolCall completed', 'subAgentActivity completed', 'agentMessage completed'],
    ])
    const [meta, ...lines] = readRollout(path)
    expect(meta).toMatchObject({ type: 'session_meta', payload: { id } })
    expect(new Set(lines.flatMap(line => line.payload.item ?? []))).toEqual(new Set(histories[index]))
  }
})
