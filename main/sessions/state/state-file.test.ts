/*
 * Tests how the state file saves, retries and closes, and how a restart repairs what was under
 * way. The first three tests write through a real StateFile in a temporary folder, with a sealer
 * that leaves the text readable, so a save can be compared with the state's plain JSON. The last
 * one needs no file and calls repairAfterRestart on a state made by hand.
 */
import type { FileHandle } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { emptyInteractions } from '../../../common/conversation/index.ts'
import { aHitlRecord } from '../../../common/questions/questions.fixture.ts'
import { aSessionRow } from '../../../common/workbench/workbench.fixture.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { emptyDesktopState, setReceipt, updateLocalSession } from './desktop-state.ts'
import { repairAfterRestart } from './restart-repair.ts'
import { readDesktopState, StateFile } from './state-file.ts'

async function aStateFile() {
  const home = await temporaryFolder()
  const data = emptyDesktopState()
  const onError = vi.fn()
  const saved: string[] = []
  const sealer = {
    encrypt: async (text: string) => Buffer.from(text),
    decrypt: async (bytes: Uint8Array) => Buffer.from(bytes).toString(),
    encryptInto: vi.fn(async (file: FileHandle, pieces: Iterable<string | Uint8Array>) => {
      const text = Buffer.concat([...pieces].map(piece => Buffer.from(piece)))
      // Recorded before the write, in the order in which the saves reach the sealer.
      saved.push(text.toString())
      await file.writeFile(text)
    }),
  }
  const file = new StateFile({ home, sealer, data, onError })
  onTestFinished(() => file.close())
  return { file, data, sealer, saved, onError, read: () => readDesktopState(home, sealer) }
}

test('every save is the whole text as it was at the call, though old sessions are not written anew', async () => {
  const { file, data, saved } = await aStateFile()
  const toJSON = vi.fn(() => ({}))
  const messages = { first: { text: '一"\n', attachments: [] } }
  // The order matters. The messages are cached under 'draft:1', then lent, changed in place and
  // moved to 'thread', which would show stale bytes if lending didn't bypass the cache. Receipt
  // 'b' is the same object as 'a', so bytes cached with one key must not serve the other. The last
  // name takes 3 MiB in UTF-8, more than one piece of the write.
  const changes = [
    () => Object.assign(data.userMessages, { old: { toJSON }, 'draft:1': messages }),
    () => file.lend(messages),
    () => Object.assign(messages.first, { text: '改' }),
    () => Object.assign(data.userMessages, { thread: messages, 'draft:1': undefined }),
    () => setReceipt(data, 'a', { freshness: 'stale', version: 1 }),
    () => setReceipt(data, 'b', data.sessionExecutions?.a ?? { freshness: 'stale', version: 0 }),
    () => setReceipt(data, 'a', { freshness: 'confirmed', version: 2 }),
    () => delete data.sessionExecutions?.a,
    () => data.locals.push(aSessionRow({ id: 'a' }), aSessionRow({ id: 'b' })),
    () => updateLocalSession(data, 'a', { name: '改' }),
    () => updateLocalSession(data, 'b', { name: '长'.repeat(MiB) }),
  ]
  const expected = changes.map(change => {
    change()
    // The state is encoded before save first waits, so the text taken on the next line describes
    // the same moment, though the writes themselves are still queued.
    file.saveInBackground()
    return JSON.stringify(data)
  })
  await file.idle()
  expect(saved).toEqual(expected)
  // There are 11 changes, and each JSON.stringify above calls toJSON once. The encoder adds a
  // single call, at the first save, and reuses those bytes for the other ten: 12 in all.
  expect(toJSON).toHaveBeenCalledTimes(changes.length + 1)
})

test('a burst of small changes is one save, and one that failed is made up for at the close', async () => {
  const { file, data, sealer, onError, read } = await aStateFile()
  // Only the timeouts are faked, so the real file operations still finish.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  sealer.encryptInto.mockRejectedValueOnce(new Error('Disk full'))
  // The first call sets the timer for 400 ms, and those at 150 and 300 ms leave it alone. It fires
  // within the third wait, when all three pins are set.
  for (const id of ['a', 'b', 'c']) {
    data.pins[id] = true
    file.saveSoon()
    await vi.advanceTimersByTimeAsync(150)
  }
  await vi.advanceTimersByTimeAsync(1000)
  await file.idle()
  // About a second has passed since the failure, and the retry waits for ten, so the close has to
  // make the second attempt.
  expect(sealer.encryptInto.mock.calls.length).toBe(1)
  expect(onError.mock.calls.length).toBe(1)
  await file.close()
  expect((await read()).pins).toEqual({ a: true, b: true, c: true })
})

test('a save that failed is made up for once the disk has room, though nothing changes any more', async () => {
  const { file, data, sealer, read } = await aStateFile()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const full = new Error('Disk full')
  sealer.encryptInto.mockRejectedValueOnce(full).mockRejectedValueOnce(full)
  data.pins.a = true
  await expect(file.save()).rejects.toBe(full)
  // The first retry fails too and sets the next one; the second succeeds. Waiting for idle lets
  // each write end before the clock moves on.
  for (let retry = 0; retry < 2; retry++) {
    await vi.advanceTimersByTimeAsync(10_000)
    await file.idle()
  }
  expect((await read()).pins).toEqual({ a: true })
  await vi.advanceTimersByTimeAsync(60_000)
  // One save and two retries. A further minute adds none, since the success left nothing unsaved.
  expect(sealer.encryptInto).toHaveBeenCalledTimes(3)
})

test('what was on its way at the last save comes back in doubt', () => {
  const data = emptyDesktopState()
  const running = { freshness: 'confirmed', version: 1, phase: 'running' } as const
  data.sessionExecutions = {
    running,
    starting: { freshness: 'confirmed', version: 1, phase: 'starting', requestId: 'r' },
    stopping: { ...running, cancelRequest: { id: 's', requestedAt: 0, status: 'pending' } },
  }
  // Three open questions and a closed one. Only the one that was being submitted becomes
  // uncertain, as its answer may have arrived; the answered one must stay as it is.
  data.interactions.a = {
    ...emptyInteractions(),
    answers: { item: { answers: [], status: 'sending' } },
    hitl: {
      waiting: aHitlRecord({ status: 'waiting_timed', deadline: 1 }),
      unsaved: aHitlRecord({ status: 'waiting_manual', error: '答复未能保存，请重试。' }),
      sent: aHitlRecord({ status: 'submitting', submissionId: 's' }),
      done: aHitlRecord({ status: 'answered' }),
    },
  }
  repairAfterRestart(data)
  expect(data.sessionExecutions).toMatchObject({
    running: { freshness: 'stale' },
    starting: { freshness: 'stale', phase: 'interrupted' },
    stopping: { freshness: 'uncertain', cancelRequest: { status: 'uncertain' } },
  })
  expect(data.interactions.a).toMatchObject({
    answers: { item: { status: 'uncertain' } },
    hitl: { waiting: { status: 'interrupted' }, sent: { status: 'uncertain' }, done: { status: 'answered' } },
  })
  expect(data.interactions.a.hitl?.waiting).not.toHaveProperty('deadline')
  expect(data.interactions.a.hitl?.unsaved).not.toHaveProperty('error')
})
