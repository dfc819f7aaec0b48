/*
 * Exercises the host with real files and real worker threads, from granting a token to the reply
 * or the refusal. Tests of content use the built worker, and tests of limits use a small one that
 * hangs, fills its memory or tells its thread number. That number shows whether a worker was kept
 * or replaced. Several tests start a request without awaiting it and then change something while
 * it waits, so the order of their lines matters.
 */
import { mkdir, rename, symlink, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { bundleProgram } from '../../../tests/support/machine/programs.ts'
import { dnaPacket, featuresPacket, makeFasta, makeSnapgene } from '../../../tests/support/samples/sequence-files.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { withEntry } from '../guarded-path.ts'
import { SequencePreviewHost } from './sequence-preview-host.ts'

let builtWorker: string
beforeAll(async () => {
  builtWorker = await bundleProgram('workers/sequence-preview-worker.ts')
})

/** Answers with its thread's number, but never finishes a search, and runs out of memory on a source page. */
const oddWorker = `import { parentPort, threadId } from 'node:worker_threads'
  parentPort.on('message', ({ kind }) => {
    while (kind === 'search');
    for (const kept = []; kind === 'source'; ) kept.push(Array(1000).fill(0))
    parentPort.postMessage({ value: { threadId } })
  })`
const endless = { kind: 'search', query: 'A' }

async function aHost({ name = 'a.fna', content = '>a\nACGT' as string | Buffer, worker = '' } = {}) {
  const folder = await temporaryFolder()
  const path = join(folder, name)
  const workerPath = worker ? join(folder, 'worker.mjs') : builtWorker
  await writeFile(path, content)
  if (worker) await writeFile(workerPath, worker)
  const account = { generation: 1 }
  // The function reads the account at each call, so a test changes the sign-in by raising the
  // number.
  const host = new SequencePreviewHost({ workerPath, generation: () => account.generation })
  onTestFinished(() => host.clear())
  async function open() {
    const token = (await host.grant(name, path, 'shown'))?.sequence?.token
    // Fields of `request` replace the defaults, so a test can send a bad id. Failures come back as
    // text, which lets a request run unawaited without an unhandled rejection.
    return (request: object = { kind: 'index' }) =>
      host.action({ token, requestId: 'r', ...request }).catch(error => `${error.code} ${error.message}`)
  }
  return { host, folder, path, account, open }
}

/** The time limit of a request is set when it goes to its worker. */
function watchBudgets() {
  // Only the timers are faked. `setImmediate` stays real, so files and workers go on while the
  // loop below waits for the count.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  return async (count: number) => {
    while (vi.getTimerCount() < count) await new Promise(setImmediate)
  }
}

test('a granted file is read by its token, until it changes', async () => {
  const { host, folder, path, open } = await aHost()
  await symlink(path, join(folder, 'link.fa'))
  await symlink(folder, join(folder, 'linked'))
  expect(await host.grant('a.txt', path, '')).toBeUndefined()
  // A link as the last name is refused, whereas the linked folder in the next step is resolved to
  // the real one.
  await expect(host.grant('link.fa', join(folder, 'link.fa'), '')).rejects.toMatchObject({ code: 'INVALID_PATH' })
  const granted = await host.grant('a.fna', join(folder, 'linked/a.fna'), 'shown')
  // The seven bytes are `>a`, the line break and `ACGT`.
  expect(granted).toMatchObject({ path: 'shown', kind: 'sequence', size: 7 })
  expect(JSON.stringify(granted)).not.toContain(folder)

  const ask = await open()
  expect(await ask({ kind: 'record', recordId: 'record-0' })).toMatchObject({
    requestId: 'r',
    recordId: 'record-0',
    version: granted?.sequence?.version,
    record: { sequence: 'ACGT' },
  })
  expect(await ask({ kind: 'record' })).toBe('SEQUENCE_PARSE 记录不存在，请重新选择。')
  // Only the times change and not the content, yet that is enough to make it another version.
  await utimes(path, 1, 1)
  expect(await ask()).toMatch('FILE_CHANGED')
})

test('a folder that becomes a link after the guard does not lead the grant outside', async () => {
  const { host, folder: outside } = await aHost()
  const docs = join(await temporaryFolder(), 'docs')
  await mkdir(docs)
  await writeFile(join(docs, 'a.fna'), '>inside\nAC')
  // The folder is swapped after `withEntry` has pinned the path and before the grant looks at it.
  // The link leads to a folder with an `a.fna` of its own, whose record is called `a`, so the name
  // `inside` below proves which file was read.
  const granted = await withEntry({ path: join(docs, 'a.fna') }, async pinnedPath => {
    await rename(docs, `${docs}.moved`)
    await symlink(outside, docs)
    return host.grant('a.fna', pinnedPath, '')
  })
  const { index } = await host.action({ kind: 'index', token: granted?.sequence?.token, requestId: 'r' })
  expect(index?.records).toMatchObject([{ name: 'inside' }])
})

test.each([
  [{ kind: 'write' }, '无效序列预览请求。'],
  [{ kind: 'cancel', requestId: 'r'.repeat(129) }, '无效序列预览请求。'],
  [{ kind: 'record', recordId: 'record-a' }, '无效记录。'],
  [{ kind: 'record', offset: 1.5 }, '无效区间。'],
  [{ kind: 'record', offset: null }, '无效区间。'],
  [{ kind: 'search', query: 'A.*' }, '请输入最多 4096 个序列字符。'],
  [{ kind: 'selection', start: -1, end: 2 }, '无效选区。'],
])('%j is refused', async (request, message) => {
  const ask = await (await aHost()).open()
  expect(await ask(request)).toBe(`INVALID_INPUT ${message}`)
})

test('the index of many large records fits into a worker', async () => {
  // 1300 records of 65,000 bases are 84.5 million, more than the 64 MB that a worker's old
  // generation may take.
  const ask = await (
    await aHost({ content: makeFasta('a_long_name and more', 'A'.repeat(65_000)).repeat(1300) })
  ).open()
  expect(await ask()).toMatchObject({ index: { records: { length: 1300 } } })
})

test('the largest packet of features fits into a worker', async () => {
  const feature = '<Feature name="bla" type="CDS"><Segment range="1-2"/><Q name="gene"><V text="bla"/></Q></Feature>'
  // One feature is 97 bytes long, so 21,000 of them make about 2 MB of XML.
  const content = makeSnapgene(dnaPacket('ACGT'), featuresPacket(feature.repeat(21_000)))
  const ask = await (await aHost({ name: 'a.dna', content })).open()
  expect(await ask({ kind: 'record', recordId: 'record-0' })).toMatchObject({ record: { annotationCount: 21_000 } })
})

test('a cancel, the time limit and the memory limit each end the worker and leave the grant', async () => {
  const ask = await (await aHost({ worker: oddWorker })).open()
  const untilRunning = watchBudgets()
  // This request is still waiting for the file's status when the cancel arrives. No worker exists
  // yet, so it is the changed epoch that makes it give up.
  const early = ask(endless)
  await ask({ kind: 'cancel' })
  expect(await early).toMatch('CANCELLED')

  const running = ask(endless)
  // A pending timer means that the request has reached its worker, where the endless loop can only
  // be ended from outside.
  await untilRunning(1)
  expect(await ask()).toBe('SEQUENCE_BUSY 正在读取序列。')
  // A release ends the worker just as a cancel does and keeps the grant, so the same token can be
  // used again below.
  await ask({ kind: 'release' })
  expect(await running).toMatch('CANCELLED')

  const slow = ask(endless)
  await untilRunning(1)
  vi.advanceTimersByTime(30_000)
  expect(await slow).toMatch('SEQUENCE_TIMEOUT')
  // Running out of memory ends the worker by itself, and the host reports that with the same code
  // as a cancel.
  expect(await ask({ kind: 'source' })).toMatch('CANCELLED')
  // The same token still answers, now from a new worker.
  expect(await ask()).toHaveProperty('threadId')
})

test('a third file takes the worker that was idle longest, and none that is busy', async () => {
  const { open } = await aHost({ worker: oddWorker })
  const first = await open()
  const second = await open()
  const third = await open()
  const firstThread = await first()
  const secondThread = await second()
  // Using the first file again leaves the second as the one idle longest, so the third takes the
  // second's worker and the first keeps its thread.
  await first()
  await third()
  expect(await first()).toEqual(firstThread)
  expect(await second()).not.toEqual(secondThread)

  const untilRunning = watchBudgets()
  for (const ask of [first, second]) void ask(endless)
  // Both workers must be running before the third asks, or it could still get one of them.
  await untilRunning(2)
  expect(await third()).toMatch('两个序列解析任务正在执行')
})

test('a file that grows while it is shown leaves the others their grants', async () => {
  const { host, folder, path, open } = await aHost({ worker: oddWorker })
  const other = join(folder, 'b.fna')
  await writeFile(other, '>b')
  const token = (await host.grant('b.fna', other, ''))?.sequence?.token
  // Each new time makes a new version of the same file. If its 129 grants piled up, the older one
  // for `b.fna` would be pushed out; instead, each new grant drops the outdated one before it.
  for (let time = 1; time < 130; time++) {
    await utimes(path, time, time)
    await open()
  }
  expect(await host.action({ token, requestId: 'r', kind: 'index' })).toHaveProperty('threadId')
})

test('a grant ends with the 129th after it, and with its account', async () => {
  const { open, account } = await aHost({ worker: oddWorker })
  const used = await open()
  const unused = await open()
  // A request moves its grant to the end of the order, which leaves `unused` as the oldest.
  await used()
  // These 127 make 129 with the first two, one more than the host holds. The file stays the same,
  // so none is dropped as outdated.
  for (let count = 2; count < 129; count++) await open()
  expect(await unused()).toMatch('预览已失效')

  const overtaken = used()
  // The request has passed its first account check and is waiting for the file's status, so a
  // later check has to notice the change. The next request already fails at the first, with
  // another message.
  account.generation++
  expect(await overtaken).toBe('SESSION_CHANGED 账户已变化。')
  expect(await used()).toMatch('预览已失效')
})
