/*
 * Tests the memory from outside, through runtimes that share one home folder and a scripted model.
 * One runtime acts as the control that switches, resets and reports on the memory, while others
 * run conversations that learn from it or use it. Time passes by starting a runtime with its clock
 * moved forward. The tests then look at three things: the instructions the model was sent, the
 * results of the memory tools and the files left in the home folder.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { MemoryOperation } from '../../common/runtime/index.ts'
import { folderContents } from '../../tests/support/folder-contents.ts'
import { aWorkplace, say, TestThread, textsOf, toolNamesOf } from '../../tests/support/runtime/index.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { callTool, patiently, readOnly } from '../tools/tool-calls.fixture.ts'

/**
 * The model names let the scripted model tell background requests from a conversation's own. The
 * six idle hours are the boundary that the first test approaches from both sides.
 */
const memoryLines = [
  'features.memories=true',
  'memories.version="v2"',
  'memories.dual_write=false',
  'memories.generate_memories=true',
  'memories.use_memories=true',
  'memories.dedicated_tools=true',
  'memories.extract_model="extract"',
  'memories.consolidation_model="consolidate"',
  'memories.consolidation_reasoning_effort="low"',
  'memories.consolidation_sandbox="memory_only"',
  'memories.min_rollout_idle_hours=6',
  'memories.max_rollouts_per_startup=2',
]

/**
 * Marks text that came out of the learning requests, so a search of the files can tell learned
 * memory from the conversation, which holds the same fact without the mark.
 */
const learned = 'LEARNED: '

/** As in the desktop, a runtime without memory lines switches the memory, and others use it. */
async function aRememberingHome() {
  const workplace = await aWorkplace()
  const { model, home, folder, startRuntime } = workplace
  const catalogue = await startRuntime({ lines: ['features.memories=false', 'thread_unload_delay_secs=0'] })
  // Any model but the conversation's echoes the user texts of its request behind the mark. A fact
  // thus passes through extraction and consolidation unchanged, and can be looked for at the end.
  model.otherwise = request =>
    say(request.body.model === 'test-model' ? 'Done.' : learned + textsOf(request, 'user').join())

  return {
    ...workplace,
    catalogue,
    // The action id defaults to the operation's name. A second call of the same operation in one
    // test therefore needs an id of its own, or it counts as a repeat and changes nothing.
    control: async (operation: MemoryOperation, clientActionId: string = operation) =>
      (await catalogue.request('memory/control', { operation, clientActionId })).state,
    isReady: async () => (await catalogue.request('memory/status', { minConsolidatedThreads: 1 })).v2Ready,
    // Reads the latest request of any runtime, so a test has to run a turn first to see the
    // instructions that are current.
    instructions: () => textsOf(model.lastRequest, 'developer').join(),

    async openSession({ hoursLater = 0 } = {}) {
      const clock = join(await temporaryFolder(), 'clock.cjs')
      // Loaded into the new runtime before its own code. The clock is shifted, not frozen: with
      // hoursLater 6, Date.now() runs on 21,600,000 ms ahead. The test and the other runtimes keep
      // the real time.
      await writeFile(clock, `const { now } = Date; Date.now = () => now() + ${hoursLater * 3_600_000}`)
      const client = await startRuntime({ lines: memoryLines, env: { NODE_OPTIONS: `--require ${clock}` } })
      return { model, client, thread: await TestThread.start(client, { cwd: folder }) }
    },

    // Gives the paths in the home folder whose content includes the text; an empty list shows that
    // no trace is left.
    async filesHolding(text: string) {
      const files = Object.entries(await folderContents(home))
      return files.flatMap(([path, content]) => (content.includes(text) ? path : []))
    },
  }
}

test('a fact told in one thread is known in a new one six hours later, and is gone after a reset', async () => {
  const home = await aRememberingHome()
  const fact = 'strain BY4741'
  await home.control('enable')
  const first = await home.openSession()
  await first.thread.run(`Our control is ${fact}.`)
  await first.client.stop()

  // 5.9 hours is just short of the six that a conversation must have been idle, so nothing may
  // have been learned yet.
  const early = await home.openSession({ hoursLater: 5.9 })
  expect(await callTool(early, 'search_memory', { query: 'control' })).toBe('No note matches.')
  expect(await home.isReady()).toBe(false)
  await early.client.stop()

  const later = await home.openSession({ hoursLater: 6 })
  // Learning goes on in the background after the start, hence the polling.
  await expect.poll(home.isReady, patiently).toBe(true)
  // Must be checked before the next turn, whose request would take the place of the consolidation
  // as the last one.
  expect(home.model.lastRequest.body).toMatchObject({ model: 'consolidate', reasoning: { effort: 'low' } })
  await later.thread.run('Which is our control?')
  expect(home.instructions()).toContain(fact)
  // The mark is found in the database alone, so that is the one file a reset has to clean of
  // learned text.
  expect(await home.filesHolding(learned)).toEqual(['memory_1.sqlite'])

  await home.control('reset')
  // The same thread goes on after the reset: its instructions have to be built anew for the turn,
  // not kept from the one before.
  await later.thread.run('And now?')
  expect(home.instructions()).not.toContain(fact)
  expect(await home.isReady()).toBe(false)
  expect(await home.filesHolding(learned)).toEqual([])

  // The conversation itself is kept by a reset. It is the last place that holds the fact, and isn't learned again.
  const last = await home.openSession({ hoursLater: 7 })
  // By now the first conversation has been idle long enough, so only the reset keeps it from being
  // learned again.
  expect(await callTool(last, 'search_memory', { query: 'control' })).toBe('No note matches.')
  await home.catalogue.request('thread/delete', { threadId: first.thread.id })
  expect(await home.filesHolding(fact)).toEqual([])
})

test('a saved note is known at once in another runtime, hidden while memory is off and back afterwards', async () => {
  const home = await aRememberingHome()
  await home.control('enable')
  const one = await home.openSession()
  // Started before the note is saved, so finding it shows that notes are read from the shared
  // store and not from a copy made at the start.
  const other = await home.openSession()
  expect(await callTool(one, 'save_memory', { text: '图表一律用色盲友好的配色。' })).toBe('Saved.')
  expect(await callTool(other, 'search_memory', { query: '配色' })).toContain('色盲友好')
  const memoryTools = () => toolNamesOf(home.model.lastRequest).filter(name => name.endsWith('_memory'))

  await home.control('disable')
  await other.thread.run('Plot it.')
  expect(home.instructions().includes('色盲')).toBe(false)
  expect(memoryTools()).toEqual([])

  // The id 'enable' was used up by the first switch, so this one needs another to take effect.
  await home.control('enable', 'again')
  await other.thread.run('Plot it.', readOnly)
  expect(home.instructions().includes('色盲')).toBe(true)
  // A read-only turn can still search, but isn't offered the tool that writes.
  expect(memoryTools()).toEqual(['search_memory'])
})

test('every change raises the epoch, and a repeated action changes nothing, in whichever runtime', async () => {
  const home = await aRememberingHome()
  // The whole state is compared, so an unexpected change in any field fails the test.
  const access = (epoch: number, enabled: boolean) => ({
    protocolVersion: 1,
    epoch,
    enabled,
    readable: enabled,
    pendingActionId: null,
  })
  expect(await home.catalogue.request('memory/access/read', {})).toEqual(access(0, false))
  expect(await home.control('enable', 'settings-1-0-on')).toEqual(access(1, true))
  expect(await home.control('reset')).toEqual(access(2, true))
  // Three different actions have taken the epoch from 0 to 3, one step each.
  expect(await home.control('disable')).toEqual(access(3, false))

  const other = await home.startRuntime()
  // Both ids were used in the first runtime. The answer is the present state, epoch 3 and off,
  // even to the repeated 'enable': a late retry can't switch the memory back on.
  for (const repeated of [
    { operation: 'enable', clientActionId: 'settings-1-0-on' },
    { operation: 'reset', clientActionId: 'reset' },
  ] as const) {
    expect(await other.request('memory/control', repeated)).toEqual({ state: access(3, false) })
  }
})

// The first case replaces the whole file with 1400 characters of text. The second leaves the first
// 4096 bytes, and with them the SQLite header, and overwrites the next 4096, so the file still
// looks like a database at its beginning.
test.each([
  ['is no database', () => 'not a database'.repeat(100)],
  ['has lost a page', (file: Buffer) => file.fill(0xff, 4096, 8192)],
])('a memory that %s begins anew, and a reset deletes what was put aside', async (_, damage) => {
  const home = await aRememberingHome()
  await home.control('enable')
  // The runtime has to let go of the file first, or it could write over the damage.
  await home.catalogue.stop()
  const path = join(home.home, 'memory_1.sqlite')
  await writeFile(path, damage(await readFile(path)))
  // The dot at the end of the prefix leaves out the database itself and SQLite's companions, whose
  // names go on with a hyphen.
  const putAside = async () => (await readdir(home.home)).filter(name => name.startsWith('memory_1.sqlite.'))

  const next = await home.startRuntime()
  // The switch was stored in the damaged file, so the new memory starts off and at epoch 0.
  expect(await next.request('memory/access/read', {})).toMatchObject({ epoch: 0, enabled: false })
  expect(await putAside()).toHaveLength(1)
  expect((await (await home.openSession()).thread.run('Hello.')).status).toBe('completed')
  await next.request('memory/control', { operation: 'reset', clientActionId: 'reset' })
  expect(await putAside()).toEqual([])
})
