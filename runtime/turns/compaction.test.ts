/*
 * Runs threads against a scripted model to check how a conversation is cut down when it nears or
 * passes the context window. A high reported usage brings on compaction before the next request, a
 * refusal brings it on after one. The request for a summary draws on the same queue of answers as
 * the turn itself, so a script must hold the summary at the point where it is asked for. The
 * assertions then read the recorded requests by position to see what the model was still shown.
 */
import { expect, test } from 'vitest'
import {
  aSession,
  call,
  refuse,
  resultsOf,
  say,
  TestThread,
  textsOf,
  toolNamesOf,
  usage,
} from '../../tests/support/runtime/index.ts'

const catalogEntry = { context_window: 10_000 }
const tooLong = refuse(400, { error: { code: 'context_length_exceeded' } })
const plan = [
  { step: 'Trim the adapters', status: 'completed' },
  { step: 'Align to GRCh38', status: 'in_progress' },
  { step: 'Count per gene', status: 'pending' },
]
/**
 * Must match describePlan to the letter: one line per step, with the status in brackets before the
 * text.
 */
const planText = '- [completed] Trim the adapters\n- [in_progress] Align to GRCh38\n- [pending] Count per gene'
/**
 * A deferred tool is offered only once a discovery entry holds its key, so seeing it in a later
 * request proves that the entry outlived compaction.
 */
const search = { type: 'function', name: 'vrd_web_search', inputSchema: {}, deferLoading: true } as const

test('a thread that outgrows the window twice goes on with its task, its plan whole and the tools it found', async () => {
  const { client, thread, model } = await aSession({
    catalogEntry,
    thread: { dynamicTools: [{ type: 'namespace', name: 'vrd', tools: [search] }] },
  })
  // In order: the first answer, its summary, the rest of the first turn, and the summary that
  // opens the second. The last request has no scripted answer.
  model.script(
    [call('update_plan', { plan }), call('discover_tools', { query: 'vrd_web_search' }), usage(9000)],
    say('A summary that forgets the plan.'),
    [say('Aligned.'), usage(9000)],
    say('A second summary.'),
  )
  const first = await thread.run('Analyse the run')
  await thread.run('Now count')

  const [, summarising, afterFirst] = model.requests
  expect(summarising && textsOf(summarising, 'user')).toEqual(['Analyse the run', 'Write the hand-off summary.'])
  expect(summarising?.body).not.toHaveProperty('tools')
  expect(afterFirst && resultsOf(afterFirst)).toEqual([])
  const [task, summary, next] = textsOf(model.lastRequest, 'user')
  expect(task).toBe('Analyse the run')
  expect(next).toBe('Now count')
  // The model's summary never mentions the plan. It is there because restartFrom appends it and
  // also puts the plan entry back, so that the second compaction finds it again.
  expect(summary).toContain(`A second summary.\n\nThe plan as it stands:\n${planText}`)
  expect(toolNamesOf(model.lastRequest)).toContain('vrd.vrd_web_search')
  expect((await thread.items()).map(item => item.type)).toEqual([
    ...['userMessage', 'contextCompaction', 'agentMessage'],
    ...['userMessage', 'contextCompaction', 'agentMessage'],
  ])

  // The copy ends with the first turn and inherits its high usage, so its own first request is a
  // summary, made from the earlier summary.
  const copy = await client.request('thread/fork', { threadId: thread.id, operationId: 'copy', lastTurnId: first.id })
  model.script(say("The copy's summary."))
  await new TestThread(client, copy.thread.id).run('Go another way')
  expect(JSON.stringify(model.requests.at(-2)?.body)).toContain('A summary that forgets the plan.')
})

test('when the model finds a request too long after all, the thread is compacted, with less and less if need be', async () => {
  const { thread, model } = await aSession({ catalogEntry })
  const printing = (letter: string) => call('run_command', { command: `printf '${letter}%.0s' $(seq 4000)` })
  // Request 1 is the turn's own and is refused, 2 is the first try at a summary, and 3 is the try
  // cut to 70 per cent.
  model.script([printing('a'), printing('b')], tooLong, tooLong, say('Summary.'), say('Finished.'))

  expect(await thread.run('Print')).toMatchObject({ status: 'completed' })
  const shortened = model.requests[3]
  // Each output is about half of the conversation, so emptying the older one already saves the 30
  // per cent and the newer one stays whole.
  expect(shortened && resultsOf(shortened)).toEqual(['[Left out.]', expect.stringContaining('bbbb')])
  expect(textsOf(model.lastRequest, 'user')).toEqual(['Print', expect.stringContaining('Summary.')])
})

test('a compaction that gives no summary fails the turn and takes nothing away', async () => {
  const { thread, model } = await aSession({ catalogEntry })
  // The empty answer yields a blank summary, on which compact throws before it remembers anything.
  model.script([say('The control is sample B.'), usage(9000)], [], say('Summary.'))
  await thread.run('Which is the control?')

  expect(await thread.run('Go on')).toMatchObject({ error: { divurErrorInfo: 'contextWindowExceeded' } })
  expect(await thread.items('contextCompaction')).toMatchObject([{ status: 'failed' }])
  await thread.run('Once more')
  expect(JSON.stringify(model.requests[2]?.body)).toContain('The control is sample B.')
  expect(textsOf(model.lastRequest, 'user').slice(-2)).toEqual(['Go on', 'Once more'])
})

test('a message that no window can hold fails, and does not spoil the thread for later ones', async () => {
  const { thread, model } = await aSession({ catalogEntry })
  // The sequence below has 48,000 characters, so a request that contains it is refused, whether it
  // asks for an answer or a summary.
  model.otherwise = ({ body }) => (JSON.stringify(body.input).length > 45_000 ? tooLong : say('Fine.'))
  await thread.run('Hello')
  expect(await thread.run('ACGT'.repeat(12_000))).toMatchObject({ error: { divurErrorInfo: 'contextWindowExceeded' } })
  // The long message is no longer the newest entry, so latestMessages drops it for want of room.
  expect(await thread.run('Never mind that sequence')).toMatchObject({ status: 'completed' })
})
