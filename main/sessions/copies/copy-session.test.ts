/*
 * Tests that a copy cut off at any point can be asked for again and still yields exactly one
 * thread. The world holds what survives a crash, namely the disk, the receipts and the threads,
 * while each copy call works on its own clone of the records. Every effect passes two numbered
 * moments at which a test can make it fail. The later tests cover other operation ids, receipts
 * that don't fit, refusals and names.
 */
import { expect, test } from 'vitest'
import type { ForkReceipt } from '../../../common/runtime/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { copyName } from './copy-name.ts'
import { type CopyPorts, copySession } from './copy-session.ts'
import { type ForkRecord, isIncompleteFork } from './fork-records.ts'

const request = { operationId: newId(), sourceSessionId: 'source', projectId: 'cells' }

/** A runtime that forks as often as it is asked, and a disk. Each `copy` starts from what the disk holds. */
function aWorld() {
  const world = {
    disk: {} as CopyPorts['records'],
    receipts: new Map<string, Partial<ForkReceipt>>(),
    threads: [] as string[],
    finished: new Set<string>(),
    calls: 0,
  }
  const methods = {
    'thread/forkReceipt/read': (operationId: string) => ({
      operationId,
      ...(world.receipts.get(operationId) ?? { status: 'notFound' }),
    }),
    'thread/fork'(operationId: string) {
      // The id counts the forks, so a second fork would show up as copy-2.
      const id = `copy-${world.threads.length + 1}`
      world.threads.push(id)
      // The receipt is written in the same step as the thread, so a fork whose answer is lost can
      // still be found by its operation id.
      world.receipts.set(operationId, { status: 'completed', threadId: id, sourceThreadId: 'source' })
      return { thread: { id } }
    },
  }

  /** `fails` is asked with the number of each moment before and after an effect. */
  function copy(asked = request, fails: (moment: number) => boolean = () => false) {
    // Changes to the clone are lost unless persist runs, just as memory is lost in a crash.
    const records = structuredClone(world.disk)
    const pass = () => {
      // The count belongs to the world and goes on across its copy calls.
      if (fails(++world.calls)) throw new Error('cut off')
    }
    async function effect<T>(work: () => T): Promise<T> {
      // A failure here means that the effect never happened. One at the second pass means that it
      // happened but its answer was lost.
      pass()
      const result = work()
      pass()
      return result
    }
    const rpc = (method: keyof typeof methods, { operationId }: typeof request) =>
      effect(() => methods[method](operationId))
    return copySession(asked, {
      records,
      rpc: rpc as unknown as CopyPorts['rpc'],
      check() {},
      report() {},
      persist: () => effect(() => void Object.assign(world.disk, structuredClone(records))),
      prepare: () =>
        effect(() => ({ ...asked, status: 'prepared', params: asked, assets: {} }) as unknown as ForkRecord),
      finish: (_, copyId) => effect(() => void world.finished.add(copyId)),
    })
  }
  return Object.assign(world, { copy })
}

// In a crash every later effect fails too, so not even the status can be saved. With one failure
// the code can still write down how far it got.
test.each([
  ['a crash', (moment: number, at: number) => moment >= at],
  ['one failure', (moment: number, at: number) => moment === at],
])('after %s at any moment, asking again finishes the one copy', async (_, fails) => {
  // An undisturbed run counts the moments: nine effects with two each make 18, and the loop cuts
  // at each of them in turn.
  const undisturbed = aWorld()
  await undisturbed.copy()
  for (let at = 1; at <= undisturbed.calls; at++) {
    const world = aWorld()
    await world.copy(request, moment => fails(moment, at)).catch(() => {})
    const isHidden = isIncompleteFork({ sessionForks: world.disk }, { id: 'copy-1', forkedFromId: 'source' })
    // A thread that exists but isn't finished must be recognisable from the disk alone, or it
    // would show as a session of its own.
    if (world.threads.length > world.finished.size) expect(isHidden, `at ${at}`).toBe(true)

    expect(await world.copy(), `at ${at}`).toMatchObject({
      status: 'completed',
      sessionId: 'copy-1',
      message: undefined,
    })
    expect(world.threads, `at ${at}`).toEqual(['copy-1'])
    expect([...world.finished], `at ${at}`).toEqual(['copy-1'])
  }
})

test('another operation id continues the unfinished copy, and starts a new one afterwards', async () => {
  const world = aWorld()
  // Moment 10 comes right after the fork: reading the receipt, preparing, saving the record and
  // saving the uncertain status take 8, and the fork takes 9 and 10. The thread exists, but its id
  // didn't come back, so it is only reserved.
  const lost = await world.copy(request, moment => world.threads.length > 0 && moment === 10)
  expect(lost).toMatchObject({ status: 'uncertain', reservedThreadId: 'copy-1' })
  expect(isIncompleteFork({ sessionForks: world.disk }, { id: 'other', forkedFromId: 'source' })).toBe(false)

  const another = { ...request, operationId: newId() }
  // The first call returns the record of the old operation and completes it. The second finds
  // nothing unfinished and makes copy-2.
  expect(await world.copy(another)).toMatchObject({ operationId: request.operationId, sessionId: 'copy-1' })
  expect(await world.copy(another)).toMatchObject({ operationId: another.operationId, sessionId: 'copy-2' })
  await expect(world.copy({ ...request, sourceSessionId: 'other' })).rejects.toThrow('复制操作与源会话不匹配。')
})

test.each<[Partial<ForkReceipt>, string]>([
  [{ status: 'failed', sourceThreadId: 'source' }, 'failed'],
  [{ status: 'completed', sourceThreadId: 'stranger', threadId: 'theirs' }, 'uncertain'],
  [{ status: 'completed', sourceThreadId: 'source', threadId: null }, 'uncertain'],
])('the receipt %j leaves a copy %s, and nothing is forked', async (receipt, status) => {
  const world = aWorld()
  // This fails as soon as the record is on the disk, which is before any fork, so the receipt set
  // next is all that the second call has to go by.
  await world.copy(request, () => request.operationId in world.disk).catch(() => {})
  world.receipts.set(request.operationId, receipt)
  expect((await world.copy()).status).toBe(status)
  expect(world.threads).toEqual([])
  expect(world.disk[request.operationId]?.reservedThreadId).toBeUndefined()
})

test('a copy that is refused leaves no record', async () => {
  const world = aWorld()
  await expect(world.copy({ ...request, operationId: '__proto__' })).rejects.toThrow('复制操作标识无效。')
  // The very first effect, reading the receipt, fails here, so no record has been made yet.
  await expect(world.copy(request, () => true)).rejects.toMatchObject({ code: 'FORK_UNAVAILABLE' })
  // A receipt without a record of ours means that the operation id is taken.
  world.receipts.set(request.operationId, { status: 'completed' })
  await expect(world.copy()).rejects.toThrow('复制操作已存在')
  expect(world.disk).toEqual({})
})

// Each 🧬 takes two units of length, so the 195 that are left hold 97 whole ones, or 194 units, and
// none is cut in half.
test.each([
  [' ', [], '未命名会话 · 副本'],
  ['qPCR', ['qPCR · 副本', 'qPCR · 副本 2'], 'qPCR · 副本 3'],
  ['长'.repeat(200), [`${'长'.repeat(195)} · 副本`], `${'长'.repeat(193)} · 副本 2`],
  ['🧬'.repeat(100), [], `${'🧬'.repeat(97)} · 副本`],
])('copy name %#', (source, taken, name) => {
  expect(copyName(source, new Set(taken))).toBe(name)
})
