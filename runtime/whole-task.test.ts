/*
 * One long task is walked through once, and then its traces are compared with each other: the
 * files in the folder, the processes left over, the state and history databases, and each thread's
 * rollout. The histories are read through the client while it runs. The databases and rollouts are
 * read after it has stopped, so they show what was really written down.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aWorkplace, query, readRollout, TestThread } from '../tests/support/runtime/index.ts'
import { walkWholeTask } from '../tests/support/runtime/whole-task.ts'
import { aSleeper } from './commands/sleeper.fixture.ts'

test('one task from its first command to a copy, as the databases and the rollout show it afterwards', async () => {
  const workplace = await aWorkplace()
  const { home, folder } = workplace
  const sleeper = aSleeper()
  const { client, threads } = await walkWholeTask(workplace, `${sleeper.command} & echo started; wait`)
  const histories = await Promise.all(threads.map(({ id }) => new TestThread(client, id).items()))
  await client.stop()

  expect(readFileSync(join(folder, 'report.md'), 'utf8')).toBe('Two sequences.\n')
  // The command that was declined must leave no file, and the one that was allowed must leave its
  // own.
  expect(['refused', 'granted'].filter(name => existsSync(join(folder, name)))).toEqual(['granted'])
  // The interrupted command had put a sleeper in the background. It must be gone too, and polling
  // gives it up to 20 seconds to go.
  await expect.poll(sleeper.count, { timeout: 20_000 }).toBe(0)
  // Each text is expected twice in a row, so there are four threads, two for each first message.
  expect(query(home, 'state', 'SELECT first_user_message AS text FROM threads ORDER BY text')).toEqual(
    ['Check report.md', 'Count the sequences and write a report'].flatMap(text => [{ text }, { text }]),
  )
  for (const [index, { id, path }] of threads.entries()) {
    // Each row has one column, so taking the values of all rows gives a plain list in the order of
    // `ordinal`.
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
    // Lines without an item drop out, and the sets ignore order and repeats. What counts is that
    // the rollout and the history know the same items.
    expect(new Set(lines.flatMap(line => line.payload.item ?? []))).toEqual(new Set(histories[index]))
  }
})
