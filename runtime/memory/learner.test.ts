/*
 * Runs the learner against a real store in a temporary folder, with a clock, threads and a model
 * that the tests control. Each `startUp` builds a new `Learner` over the same store, as a
 * restarted runtime would, so what one start leaves for the next has to come from the store. Time
 * moves when a test passes hours or says something, and the returned transcripts show what the
 * model was asked to read.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { RuntimeItem } from '../../common/runtime/index.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import type { ModelQuestion } from '../extension.ts'
import { timeOrderedId } from '../time-ordered-id.ts'
import { Learner } from './learner.ts'
import { MemoryStore } from './memory-store.ts'

const hourMs = 3_600_000

const settings = {
  generate_memories: true,
  use_memories: true,
  dedicated_tools: true,
  extract_model: 'extract',
  consolidation_model: 'consolidate',
  min_rollout_idle_hours: 6,
  max_rollouts_per_startup: 2,
}

type Model = (question: ModelQuestion) => string | Promise<string>
/**
 * Answers with its own input, so that the words of a conversation can be found again in the notes
 * and the summary.
 */
const echo: Model = ({ text }) => text

async function aMemory() {
  let nowMs = Date.UTC(2026, 0, 1)
  const clock = { now: () => nowMs }
  const store = new MemoryStore(join(await temporaryFolder(), 'memory.sqlite'), clock)
  onTestFinished(() => store.close())
  store.control('enable', 'first')
  const threads = new Map<string, { updatedAtMs: number; items: RuntimeItem[] }>()

  function add(threadId: string, items: RuntimeItem[]) {
    // Adding items also makes the thread as recent as the clock, which starts its rest anew.
    threads.set(threadId, { updatedAtMs: nowMs, items: [...(threads.get(threadId)?.items ?? []), ...items] })
  }

  return {
    store,
    pass: (hours: number) => {
      nowMs += hours * hourMs
    },
    say(threadId: string, text: string) {
      // The clock moves on by a millisecond first, so no two messages share a time and a message
      // is later than a `control` before it.
      const id = timeOrderedId(++nowMs)
      add(threadId, [
        { id, type: 'userMessage', status: 'completed', clientId: null, content: [{ type: 'text', text }] },
      ])
    },
    // The items keep their old ids while the new thread gets the current time. The thread
    // therefore looks fresh though its talk is old.
    copy: (from: string, to: string) => add(to, threads.get(from)?.items ?? []),
    /** Returns the transcripts that the extraction model was shown. */
    async startUp(model = echo) {
      const read: string[] = []
      await new Learner(store, settings, {
        clock,
        log: () => {},
        async askModel(question) {
          // Consolidation questions are left out, and the speaker's label is removed to keep the
          // expectations short.
          if (question.model === 'extract') read.push(question.text.replaceAll('Scientist: ', ''))
          return model(question)
        },
        pastThreads: () =>
          [...threads]
            .map(([id, { updatedAtMs }]) => ({ id, cwd: '/p', updatedAtMs }))
            .sort((a, b) => b.updatedAtMs - a.updatedAtMs),
        itemsOf: id => threads.get(id)?.items ?? [],
      }).run(new AbortController().signal)
      return read
    },
  }
}

test('threads are read once they have rested, two at a start, and each sentence once', async () => {
  const memory = await aMemory()
  for (const name of ['a', 'b', 'c']) memory.say(name, `fact ${name}`)
  memory.pass(5.99)
  expect(await memory.startUp()).toEqual([])
  // Now the last thread, c, has rested exactly six hours, which is enough because the learner
  // compares with `<=`.
  memory.pass(0.01)
  // Newest first, and the limit of two leaves a for the next start.
  expect(await memory.startUp()).toEqual(['fact c', 'fact b'])
  expect(await memory.startUp()).toEqual(['fact a'])
  memory.say('b', 'later')
  memory.pass(6)
  expect(await memory.startUp()).toEqual(['later'])
  expect(await memory.startUp()).toEqual([])
  // The `s` flag lets the dots match line breaks too. The echoed summary keeps the order in which
  // the notes were learned.
  expect(memory.store.state().summary).toMatch(/fact c.*fact b.*fact a.*later/s)
})

test('what was said before a reset, or while memory was off, is never learned', async () => {
  const memory = await aMemory()
  memory.say('a', 'before the reset')
  memory.store.control('reset', 'second')
  memory.store.control('disable', 'third')
  memory.say('b', 'while off')
  memory.pass(6)
  expect(await memory.startUp()).toEqual([])
  // Enabling moves `learnFromMs` to this moment. Thread a then has one old and one new sentence,
  // and the copy has a new time but only old talk, so just one transcript is left to read.
  memory.store.control('enable', 'fourth')
  memory.say('a', 'afterwards')
  memory.copy('b', 'copy')
  memory.pass(6)
  expect(await memory.startUp()).toEqual(['afterwards'])
})

test.each(['extract', 'consolidate'])('a reset while the model is asked to %s wins', async step => {
  const memory = await aMemory()
  memory.say('a', 'fact')
  memory.pass(6)
  await memory.startUp(({ model, text }) => {
    // The reset raises the epoch while the answer is on its way. During extraction the note is
    // then refused; during consolidation the stored note is deleted and the late summary is
    // refused.
    if (model === step) memory.store.control('reset', 'second')
    return text
  })
  expect(memory.store.notes()).toEqual([])
  expect(memory.store.state().summary).toBe('')
})

test.each<[string, Model]>([
  ['fails', () => Promise.reject(new Error('quota'))],
  ['answers no text', () => ' '],
  ['fails only to consolidate', ({ model, text }) => (model === 'extract' ? text : Promise.reject(new Error('quota')))],
])('when the model %s, the next start makes up for it', async (_, model) => {
  const memory = await aMemory()
  memory.say('a', 'fact')
  memory.pass(6)
  await memory.startUp(model)
  expect(memory.store.state().summary).toBe('')
  await memory.startUp()
  // A single note in all three cases: a failed extraction stored none, and after a failed
  // consolidation the stored one is summarized without reading the thread again.
  expect(memory.store.notes()).toHaveLength(1)
  expect(memory.store.state().summary).toContain('fact')
})

test('small talk leaves no note and is not read again', async () => {
  const memory = await aMemory()
  memory.say('a', 'hello')
  memory.pass(6)
  // The full stop is dropped before the comparison. The thread is still marked as learned, so the
  // next start, with the echoing model, has nothing to read.
  await memory.startUp(() => 'NOTHING.')
  expect(memory.store.notes()).toEqual([])
  expect(await memory.startUp()).toEqual([])
})

test.each([
  ['that has been gone for long', 1],
  ['the clock is set back', -1],
])('a second runtime leaves the learning to the first, until %s', async (_, hours) => {
  const memory = await aMemory()
  memory.say('a', 'fact')
  // Seven hours and not six, so that the thread has still rested long enough when the clock goes
  // back by one.
  memory.pass(7)
  // Not awaited, since it never ends. It runs up to the model's question before returning, so the
  // claim is already held when the next line starts a second learner.
  void memory.startUp(() => new Promise(() => {}))
  expect(await memory.startUp()).toEqual([])
  // The claim lasts 15 minutes. An hour later it has run out; an hour earlier it would end 75
  // minutes ahead, further than a claim can reach, so it doesn't count either.
  memory.pass(hours)
  expect(await memory.startUp()).toEqual(['fact'])
})
