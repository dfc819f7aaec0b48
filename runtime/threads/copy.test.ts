/*
 * Drives thread copying from the client's side: each test opens a session with a scripted model,
 * sends thread/fork, and then checks the receipt, the thread list and the copied history. The
 * three tests cover the ends that an operation can have: completed, failed for good, and broken
 * off but repeatable. The operation id ties a fork to its receipt, so both requests carry the same
 * one.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import {
  aSession,
  hang,
  picturesOf,
  readRollout,
  say,
  TestThread,
  textInput,
  textsOf,
  toolNamesOf,
} from '../../tests/support/runtime/index.ts'

const dynamicTools = [{ type: 'function', name: 'report_deliverables', inputSchema: {} } as const]

test('a copy ends at the chosen turn, is made once, and goes on by itself when its source is gone', async () => {
  const { client, thread, model, folder, startRuntime } = await aSession({ thread: { dynamicTools } })
  const path = join(folder, 'plot.png')
  await sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } }).toFile(path)
  model.script(say('A red square.'))
  const first = await thread.run('', { input: [...textInput('First'), { type: 'localImage', path }] })
  await thread.run('Second')
  const sourceItems = await thread.items()
  // The copy is made in a second runtime and resumed in the first, so it has to pass through what
  // is stored and not through one runtime's memory.
  const catalogue = await startRuntime({ lines: ['thread_unload_delay_secs=0'] })
  const operationId = 'operation-1'
  const readReceipt = () => catalogue.request('thread/forkReceipt/read', { operationId })
  expect(await readReceipt()).toMatchObject({ operationId, status: 'notFound' })

  const fork = {
    threadId: thread.id,
    operationId,
    lastTurnId: first.id,
    excludeTurns: true,
    config: { model_reasoning_effort: 'low' },
  }
  const { thread: record } = await catalogue.request('thread/fork', fork)
  // The repeat has to give back the first copy's id, not make a second copy.
  expect((await catalogue.request('thread/fork', fork)).thread.id).toBe(record.id)
  // The operation id is bound to its source, so using it for another thread is refused, and the
  // completed receipt read below stays as it was.
  await expect(catalogue.request('thread/fork', { ...fork, threadId: record.id })).rejects.toThrow('another thread')
  expect(await readReceipt()).toEqual({
    operationId,
    status: 'completed',
    threadId: record.id,
    sourceThreadId: thread.id,
  })
  expect(record).toMatchObject({
    forkedFromId: thread.id,
    parentThreadId: null,
    preview: 'First',
    reasoningEffort: 'low',
  })
  expect(await catalogue.request('thread/unsubscribe', { threadId: record.id })).toEqual({ status: 'unsubscribed' })
  // With the source deleted, the copy can show its history only if it owns its rows and pictures.
  await catalogue.request('thread/delete', { threadId: thread.id })

  const copy = await new TestThread(client, record.id).resumeIn(client)
  // The first turn has two items, the user's message and the answer, so the slice leaves out all
  // of Second.
  expect(await copy.items()).toEqual(sourceItems.slice(0, 2))
  await copy.run('Third')
  expect(textsOf(model.lastRequest, 'user')).toEqual([expect.stringContaining('First'), 'Third'])
  expect(textsOf(model.lastRequest, 'assistant')).toEqual(['A red square.'])
  expect(picturesOf(model.lastRequest)).toHaveLength(1)
  expect(toolNamesOf(model.lastRequest)).toContain('report_deliverables')
  const rollout = readRollout(record.path)
  expect(rollout[0]?.payload).toEqual({ id: record.id, dynamic_tools: [{ name: 'report_deliverables' }] })
  expect(rollout.flatMap(line => line.payload.item ?? [])).toEqual(await copy.items())
})

test('a copy that is refused has a failed receipt and leaves no thread', async () => {
  const { client, thread, model } = await aSession()
  model.script(hang)
  const runningTurnId = await thread.send('Work')
  // The second case shows that the turn is looked up before the check for running turns: Work
  // still runs, yet the refusal is about the missing turn.
  for (const [lastTurnId, text] of [
    [runningTurnId, 'still running'],
    ['unknown-turn', 'turn not found'],
  ] as const) {
    const operationId = `copy-${lastTurnId}`
    await expect(client.request('thread/fork', { threadId: thread.id, operationId, lastTurnId })).rejects.toThrow(text)
    expect(await client.request('thread/forkReceipt/read', { operationId })).toMatchObject({
      status: 'failed',
      threadId: null,
    })
  }
  expect((await client.request('thread/list', {})).data).toHaveLength(1)
})

test('a copy that broke off is finished under the id that its receipt reserved', async () => {
  const { client, thread } = await aSession()
  await thread.run('Hello')
  const pictures = join(dirname((await thread.read()).path), 'pictures')
  const fork = { threadId: thread.id, operationId: 'operation-1' }
  // A pipe in the place of a picture can't be copied.
  mkdirSync(pictures)
  execFileSync('mkfifo', [join(pictures, 'pipe')])
  // The code -32603 is JSON-RPC's internal error. A failure of this kind leaves the receipt
  // prepared, with its thread id kept for the retry.
  await expect(client.request('thread/fork', fork)).rejects.toMatchObject({ code: -32603 })
  const receipt = await client.request('thread/forkReceipt/read', fork)
  expect(receipt.status).toBe('prepared')
  // Rows are written only after the pictures, so the list still has just the source.
  expect((await client.request('thread/list', {})).data).toHaveLength(1)

  rmSync(pictures, { recursive: true })
  expect((await client.request('thread/fork', fork)).thread).toMatchObject({
    id: receipt.threadId,
    turns: [{ status: 'completed' }],
  })
})
