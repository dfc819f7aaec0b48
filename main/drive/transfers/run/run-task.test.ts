/*
 * Uploads real files from disk to a service the test controls, and judges a run by what then lies
 * in the drive, which requests came in, and how many bytes were received or are still reserved.
 * Many tests queue a fault for a matching request, let the task run out, then press "retry" or
 * "resume" and compare again. Where something must happen in the middle of a run, start() takes
 * the place of upload(): the test holds a request, waits for it to arrive, makes its change,
 * releases the answer and waits until the runner is idle. A fault or hold has to be set before the
 * run it is meant for.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { describe, expect, test } from 'vitest'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { capabilities } from '../../../../services/drive/uploads/upload-schemas.ts'
import { faults } from '../../../../tests/support/services.ts'
import { md5, someTransfers } from '../transfers.fixture.ts'

const put = /^PUT \/objects/
const prepare = 'POST /api/v1/drive/transfers/prepare'
const preflight = 'POST /api/v1/drive/transfers/preflight'
/**
 * Cut at 8 MiB, this gives parts of 8 MiB, 8 MiB and 5 bytes, so part 3 is both the last and a
 * short one.
 */
const threeParts = randomBytes(16 * MiB + 5)
/**
 * Anchored at the end, so that part 1 does not also match part 10.
 */
const partRequest = (number: number) => new RegExp(`^POST .*/parts/${number}$`)

describe('a tree', () => {
  test('arrives whole, except for what must not be followed or named', async () => {
    // The two sizes lie on either side of the limit: one byte below 8 MiB a file is sent whole,
    // from exactly 8 MiB on it is sent in parts. That is why only b.bin appears among the
    // multipart requests below.
    const justWhole = threeParts.subarray(0, 8 * MiB - 1)
    const justInParts = threeParts.subarray(0, 8 * MiB)
    const { upload, local, inDrive, services, reservedBytes } = await someTransfers({
      '数据/空文件.txt': '',
      '数据/.hidden': 'h',
      '数据/raw/a.bin': justWhole,
      '数据/raw/b.bin': justInParts,
      '数据/back\\slash': 'x',
      'secret.txt': 'not chosen',
    })
    await symlink(local('secret.txt'), local('数据/link'))
    // Node's fs module cannot make a named pipe, so the system's own command does it.
    execFileSync('mkfifo', [local('数据/pipe')])
    // The bytes D6 D0 are not valid UTF-8, so the path has to be built as a buffer. The scan gets
    // this name with U+FFFD in it, cannot find the file by that, and refuses it as an invalid name
    // instead of a missing file.
    await writeFile(Buffer.concat([Buffer.from(local('数据/gbk-')), Buffer.from([0xd6, 0xd0])]), 'x')

    // The second source lies inside the first. Its content must not be counted or sent twice,
    // which the totals below confirm.
    const task = await upload(['数据', '数据/raw'])
    expect(inDrive()).toEqual({
      数据: 'folder',
      '数据/raw': 'folder',
      '数据/空文件.txt': md5(''),
      '数据/.hidden': md5('h'),
      '数据/raw/a.bin': md5(justWhole),
      '数据/raw/b.bin': md5(justInParts),
    })
    expect(services.requests('POST /api/v1/drive/multipart').map(sent => sent.json())).toMatchObject([
      { name: 'b.bin' },
    ])
    expect(reservedBytes()).toBe(0)
    const refused = (await task.items()).filter(({ phase }) => phase === 'failed').map(({ code }) => code)
    // The invalid names are the one with the backslash and the one that is not UTF-8; the other
    // two codes belong to the pipe and the link.
    expect(refused.sort()).toEqual(['CLOUD_NAME_INVALID', 'CLOUD_NAME_INVALID', 'CLOUD_SPECIAL_FILE', 'CLOUD_SYMLINK'])

    await task.press('retry')
    // Ten entries are two folders, four files and four refusals. The bytes are 0 + 1 + (8 MiB - 1)
    // + 8 MiB = 16 MiB, so refused files count for nothing. The numbers hold after a retry, which
    // neither repeats a finished file nor adds an entry.
    const totals = { total: 10, files: 4, folders: 2, done: 6, failed: 4, bytes: 16 * MiB, sent: 16 * MiB }
    expect(await task.summary()).toMatchObject({
      name: '数据',
      destinationName: '我的云盘',
      phase: 'partial',
      ...totals,
    })
  })

  test('waits beneath a folder that could not be made, and follows it at the retry', async () => {
    const { upload, services } = await someTransfers({ 'a/b/c.txt': 'c' })
    services.faults.next('POST /api/v1/drive/folders', faults.loseAnswer())
    const task = await upload(['a'])
    // Only the folder whose request went wrong is failed. What lies beneath it waits, at any
    // depth, so one retry of the folder is enough to set the whole branch going.
    expect(await task.phases()).toEqual({ a: 'failed', 'a/b': 'parent-waiting', 'a/b/c.txt': 'parent-waiting' })
    await task.press('retry')
    expect(await task.summary()).toMatchObject({ phase: 'completed', done: 3 })
    // Two folders, two creations: the retry must not make "a" a second time, though its first
    // answer never came.
    expect(services.effects('drive-folder.created')).toHaveLength(2)
  })

  test('that was changed in the drive since the last run is not taken for saved', async () => {
    const { upload, services, inDrive } = await someTransfers({ 'a.txt': 'a', 'b.txt': 'b' })
    const task = await upload(['a.txt', 'b.txt'])
    const { nodes, folders } = services.office.drive
    folders.recycle(
      services.trial.id,
      nodes.findNamed({ parentId: null, ownerId: services.trial.id }, 'a.txt')?.id ?? '',
    )
    // Resuming a completed task starts another pass. As the scan is already done, that pass
    // compares the finished entries with the drive and finds a.txt gone, while b.txt stays
    // completed.
    await task.press('resume')
    expect(await task.items()).toMatchObject([{ code: 'CLOUD_OPERATION_STALE' }, { phase: 'completed' }])
    // The stale entry is not sent again by itself; it takes a retry to do that.
    await task.press('retry')
    expect(inDrive()).toEqual({ 'a.txt': md5('a'), 'b.txt': md5('b') })
  })
})

test('a connection that fails while a resumed task looks at what it has sent pauses it, and fails nothing', async () => {
  const { upload, services } = await someTransfers({ 'a.txt': 'a', 'b.txt': 'b' })
  const task = await upload(['a.txt', 'b.txt'])
  // This is the check of finished entries at the start of a resumed pass. A lost connection says
  // nothing about whether the files are still there, so both must stay done and the pass as a
  // whole is paused.
  services.faults.next(/^GET .*operations/, faults.dropRequest())
  await task.press('resume')
  expect(await task.summary()).toMatchObject({ phase: 'paused', done: 2, failed: 0 })
  await task.press('resume')
  expect(await task.summary()).toMatchObject({ phase: 'completed', done: 2 })
})

describe('an interrupted upload', () => {
  // The faults are passed as functions and called inside the test, so each case gets one of its
  // own. Each case stops the upload at a different step, from its creation to its completion, with
  // either the request or only its answer lost.
  test.each([
    ['the creation is lost', 'POST /api/v1/drive/multipart', faults.dropRequest],
    ['the answer to the creation is lost', 'POST /api/v1/drive/multipart', faults.loseAnswer],
    ['the answer to a part is lost', put, faults.loseAnswer],
    ['the last part gets no address', partRequest(3), faults.dropRequest],
    ['the completion is lost', /complete$/, faults.dropRequest],
    ['the answer to the completion is lost', /complete$/, faults.loseAnswer],
  ])('goes on without sending a byte twice when %s', async (_, request, fault) => {
    const { upload, services, inDrive, bytesReceived } = await someTransfers({ 'big.bin': threeParts })
    services.faults.next(request, fault())
    const task = await upload(['big.bin'])
    // A fault in a single file does not pause the task: the pass goes to its end and leaves the
    // file failed, ready for the retry.
    expect(await task.summary()).toMatchObject({ phase: 'partial', failed: 1 })
    await task.press('retry')
    expect(await task.summary()).toMatchObject({ phase: 'completed', sent: threeParts.length })
    expect(inDrive()).toEqual({ 'big.bin': md5(threeParts) })
    // The count covers both passes together. It equals the file's size only if the retry skips the
    // parts that had arrived, including one whose answer was lost.
    expect(bytesReceived()).toBe(threeParts.length)
  })

  // Sixteen minutes are enough to outlast the address, and 25 hours outlast the upload it belongs
  // to.
  test.each([
    ['its address', 16 * 60_000],
    ['the upload itself', 25 * 3_600_000],
  ])('is sent again when %s has expired', async (_, waitedMs) => {
    const { start, runner, services, inDrive, reservedBytes } = await someTransfers({ 'a.txt': 'a' })
    const held = services.hold(prepare)
    const task = await start(['a.txt'])
    await held.arrived
    // The clock moves while the answer to the preparation is held back, so what the task receives
    // has expired before it can send the first byte.
    services.advanceClock(waitedMs)
    held.release()
    await runner.idle()
    expect(await task.items()).toMatchObject([{ phase: 'failed', code: 'CLOUD_UPLOAD_PAUSED' }])
    await task.press('retry')
    expect(inDrive()).toEqual({ 'a.txt': md5('a') })
    // The reservation of the expired attempt must be gone as well, not just that of the second.
    expect(reservedBytes()).toBe(0)
  })

  test('a slow one renews itself, and gets new tickets for the files that waited', async () => {
    const small = { 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c', 'd.txt': 'd' }
    const { upload, services, clock } = await someTransfers({ ...small, 'big.bin': threeParts })
    services.faults.always(put, work => {
      // By the service's clock each transfer takes eleven minutes, without the test having to
      // wait. The request itself is still served as usual by work().
      clock.aheadMs += 11 * 60_000
      return work().then(reply => ({ reply }))
    })
    expect(await (await upload(Object.keys(small))).summary()).toMatchObject({ phase: 'completed' })
    // A second preparation shows that files which waited too long were given new tickets instead
    // of failing with old ones.
    expect(services.requests(prepare).length).toBeGreaterThan(1)
    await upload(['big.bin'])
    // Three parts of eleven minutes make 33 minutes, in which the upload has to renew itself
    // twice.
    expect(services.requests(/renew$/)).toHaveLength(2)
  })
})

describe('a source that', () => {
  type Transfers = Awaited<ReturnType<typeof someTransfers>>

  // Each change is made between the scan and the sending of the file. The edit keeps the length at
  // one byte, so size alone would not show it, and the link can only be made once the file at its
  // path is removed.
  test.each<[string, (transfers: Transfers) => Promise<unknown>]>([
    ['is edited', ({ write }) => write('a.txt', 'A')],
    ['shrinks', ({ local }) => truncate(local('a.txt'))],
    ['vanishes', ({ local }) => rm(local('a.txt'))],
    ['turns into a link', ({ local }) => rm(local('a.txt')).then(() => symlink(local('b.txt'), local('a.txt')))],
  ])('%s on the way gives its reservation back, and can be chosen again', async (_, change) => {
    const transfers = await someTransfers({ 'a.txt': 'a', 'b.txt': 'b', 'other.txt': 'new' })
    const { start, runner, services, inDrive, local } = transfers
    const held = services.hold(prepare)
    const task = await start(['a.txt', 'b.txt'])
    await held.arrived
    await change(transfers)
    held.release()
    await runner.idle()
    // Trying again does not help a changed source: the entry keeps its state, and nothing of it
    // reaches the drive, until the user chooses a file for it.
    await task.press('retry')
    expect(await task.phases()).toEqual({ 'a.txt': 'source-changed', 'b.txt': 'completed' })
    expect(inDrive()).toEqual({ 'b.txt': md5('b') })

    // The chosen file replaces only the source. The entry keeps its place and name, so the content
    // of other.txt arrives as a.txt.
    await runner.reselect(task.taskId, await task.seqOf('a.txt'), local('other.txt'))
    await task.press('resume')
    expect(inDrive()).toEqual({ 'a.txt': md5('new'), 'b.txt': md5('b') })
  })

  test('changes while its last part is on the way is never completed', async () => {
    const { start, runner, services, write, inDrive } = await someTransfers({ 'a.txt': 'a' })
    // Held at the transfer itself, so the old content is already on its way when the file changes.
    // The source has to be looked at once more after sending, before the upload is completed.
    const held = services.hold(put)
    const task = await start(['a.txt'])
    await held.arrived
    await write('a.txt', 'longer')
    held.release()
    await runner.idle()
    expect(await task.phases()).toEqual({ 'a.txt': 'source-changed' })
    expect(inDrive()).toEqual({})
  })
})

describe('space', () => {
  test('that is short pauses the task before anything is made, until the user takes something out', async () => {
    const { upload, services, inDrive } = await someTransfers({ 'd/a.txt': 'aaaaaa', 'd/b.txt': 'bbbb' })
    // The files need 6 + 4 = 10 bytes and 7 are free, so 3 are missing. With b.txt skipped, the
    // remaining 6 fit.
    services.office.drive.quota.leaveFree(services.trial.id, 7)
    const task = await upload(['d'])
    const space = { requiredBytes: 10, availableBytes: 7, shortfallBytes: 3 }
    expect(await task.summary()).toMatchObject({ phase: 'paused', ...space })
    // Not even the folder "d" exists, because space is checked before folders are made.
    expect(inDrive()).toEqual({})
    await task.press('skip', 'd/b.txt')
    await task.press('resume')
    expect(await task.summary()).toMatchObject({ phase: 'completed', shortfallBytes: 0, skipped: 1, bytes: 6 })
  })

  test('that runs out on the way lets what was admitted finish, and begins nothing more', async () => {
    const files = Object.fromEntries(Array.from({ length: 30 }, (_, index) => [`d/${index}.txt`, 'x']))
    const { start, runner, services } = await someTransfers(files)
    const { quota } = services.office.drive
    // The answer held here was worked out while there was still room, so the check passes; the
    // space shrinks only afterwards.
    const held = services.hold(preflight)
    const task = await start(['d'])
    await held.arrived
    quota.leaveFree(services.trial.id, 5)
    held.release()
    await runner.idle()
    const message = '可用空间发生变化，尚未获准的文件已暂停。'
    // Five one-byte files fit into the five bytes left, and with the folder that makes 6 done. The
    // other 25 of the 31 entries count as failed, yet the task is paused and not partial, since
    // lack of space is the stronger reason.
    expect(await task.summary()).toMatchObject({ phase: 'paused', message, done: 6, failed: 25 })
    // Once a preparation has reported too little space, no other may follow.
    expect(services.requests(prepare)).toHaveLength(1)
    quota.leaveFree(services.trial.id, 25)
    await task.press('resume')
    expect(await task.summary()).toMatchObject({ phase: 'completed', done: 31 })
  })
})

describe('a service that answers badly', () => {
  const asksCapabilities = 'GET /api/v1/drive/transfers/capabilities'

  // Here the answer concerns the task and not one file, so the task pauses and no entry may be
  // marked failed. The messages tell a service that lacks the feature from one that speaks another
  // protocol or sends impossible numbers.
  test.each([
    [asksCapabilities, 404, {}, '当前服务尚未支持批量上传，请升级服务或恢复连接后继续。'],
    [asksCapabilities, 200, { ...capabilities, protocol_version: 1 }, '服务端上传协议不兼容，请更新后继续。'],
    [preflight, 200, {}, '当前服务尚未支持批量上传，请升级服务后继续。'],
    [preflight, 200, { groups: [{ scope: 'me', required_bytes: -1, available_bytes: 0 }] }, '空间预检数据无效。'],
  ])('to %s pauses the task (%#)', async (request, status, body, message) => {
    const { upload, services } = await someTransfers({ 'a.txt': 'a' })
    services.faults.next(request, faults.answerWith(status, body))
    expect(await (await upload(['a.txt'])).summary()).toMatchObject({ phase: 'paused', message, failed: 0 })
  })

  // The id is well formed, so that a case using this node fails for what it is about: given as the
  // answer to a completion, the status is still pending and confirms nothing.
  const node = { id: 'a'.repeat(32), status: 'pending' }
  // Far enough ahead that expiry cannot be the reason for a failure.
  const expires_at = '2999-01-01T00:00:00'
  // All of these come with status 200, so only a look at the body can tell that something is
  // wrong. The damage stays with the one file, and the task ends as partial.
  test.each([
    ['leaves the file out of its batch', 'a.txt', prepare, { items: [] }, 'CLOUD_PREPARE_FAILED'],
    ['confirms nothing', 'a.txt', /complete$/, node, 'CLOUD_RECEIPT_INVALID'],
    ['names no upload', 'big.bin', /multipart$/, { node: { id: '../x' } }, 'CLOUD_RECEIPT_INVALID'],
    [
      'cuts other parts',
      'big.bin',
      /multipart$/,
      { node, expires_at, part_size: MiB, completed: [] },
      'CLOUD_RESUME_INVALID',
    ],
    ['signs another part', 'big.bin', partRequest(1), { part_number: 2 }, 'CLOUD_RESUME_INVALID'],
  ])('and %s fails that file', async (_, name, request, body, code) => {
    const { upload, services } = await someTransfers({ [name]: name === 'big.bin' ? threeParts : 'a' })
    services.faults.next(request, faults.answerWith(200, body))
    const task = await upload([name])
    expect(await task.summary()).toMatchObject({ phase: 'partial' })
    expect(await task.items()).toMatchObject([{ phase: 'failed', code }])
  })

  test('with an address on another host gets no byte', async () => {
    const { upload, services } = await someTransfers({ 'a.txt': 'a' })
    // The genuine answer is altered in its host and nothing else, so the host must be what the
    // refusal rests on.
    services.faults.next(prepare, async work => {
      const reply = await work()
      const body = 'body' in reply ? reply.body.toString().replace('storage.localhost', 'elsewhere.localhost') : ''
      return { reply: { ...reply, body: Buffer.from(body) } }
    })
    expect(await (await upload(['a.txt'])).items()).toMatchObject([{ code: 'CLOUD_STORAGE_INVALID' }])
    expect(services.requests(put)).toEqual([])
  })
})

test('what an older save has begun is continued, not repeated', async () => {
  const transfers = await someTransfers({ 'd/a.txt': 'a', 'd/sub/big.bin': threeParts, 'alone.bin': threeParts })
  const { service, services, upload, inDrive, bytesReceived, reservedBytes } = transfers
  const save = (sourcePath: string) => service.saveLocal({ projectId: 'p', sourcePath, parentId: null })
  // Two faults are queued, one for each save, so both large files are left with their last part
  // outstanding.
  services.faults.next(partRequest(3), faults.dropRequest(), 2)
  // A folder save reports the file that failed in its result, whereas the save of a single file
  // rejects.
  expect(await save('d')).toMatchObject({ completed: 3, failures: [{ path: 'sub/big.bin' }] })
  await expect(save('alone.bin')).rejects.toThrow()

  expect(await (await upload(['d', 'alone.bin'])).summary()).toMatchObject({ phase: 'completed', name: '2 个上传来源' })
  expect(inDrive()).toMatchObject({ 'd/sub/big.bin': md5(threeParts), 'alone.bin': md5(threeParts) })
  // Each large file is received once over both the save and the task, plus the one byte of a.txt,
  // which the folder save had already sent.
  expect(bytesReceived()).toBe(2 * threeParts.length + 1)
  expect(reservedBytes()).toBe(0)
})

test('what an older save had begun and let expire starts over, still in parts', async () => {
  const { service, services, upload, inDrive } = await someTransfers({ 'big.bin': threeParts })
  services.faults.next(partRequest(3), faults.dropRequest())
  await expect(service.saveLocal({ projectId: 'p', sourcePath: 'big.bin', parentId: null })).rejects.toThrow()
  // By now the upload that was begun has expired, so its parts are of no more use.
  services.advanceClock(25 * 3_600_000)
  const sentBefore = services.requests(put).length
  await upload(['big.bin'])
  expect(inDrive()).toEqual({ 'big.bin': md5(threeParts) })
  // Counted from after the expiry: all three parts are sent again, and the file is not sent whole.
  expect(services.requests(put).length - sentBefore).toBe(3)
})
