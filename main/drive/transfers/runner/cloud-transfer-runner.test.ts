/*
 * Drives tasks through the runner as a user would, with pause, resume, cancel and decisions about
 * conflicts, and checks the summary, the drive and the reserved bytes afterwards. aTaskWaitingAt()
 * stops a task at a chosen request, so the same action can be tried at many points of a run. The
 * conflict tests start from a drive that already has a folder of the same name, and go on to the
 * files in it once the folder is merged. Some tests replace a method on a prototype, which affects
 * every instance, to break off a scan, count saves or imitate a full disk.
 */
import { randomBytes } from 'node:crypto'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { faults } from '../../../../tests/support/services.ts'
import { failureOf } from '../../../account/account.fixture.ts'
import { TaskDatabase } from '../tasks/task-database.ts'
import { TransferTaskStore } from '../tasks/task-store.ts'
import { TransferTask } from '../tasks/transfer-task.ts'
import { md5, someTransfers } from '../transfers.fixture.ts'

const put = /^PUT \/objects/
/**
 * One byte over 8 MiB gives two parts, so there is a part 2 to wait at. With the folders "d" and
 * "d/sub" the tree makes five entries, hence "done: 5" below.
 */
const tree = { 'd/a.txt': 'a', 'd/b.txt': 'b', 'd/sub/big.bin': randomBytes(8 * MiB + 1) }
/**
 * One request from each step of a run, from the first question about capabilities to the
 * completion.
 */
const waits = [/capabilities$/, /preflight$/, /folders$/, /prepare$/, /multipart$/, /parts\/2$/, put, /complete$/]

/** A task whose first matching request has been served, and hasn't had its answer. */
async function aTaskWaitingAt(request: RegExp) {
  const transfers = await someTransfers(tree)
  const held = transfers.services.hold(request)
  const task = await transfers.start(['d'])
  await held.arrived
  return { ...transfers, task, held }
}

describe('a pause', () => {
  test.each(waits)('at %s fails no entry, and the task goes on from there', async request => {
    const { task, inDrive, reservedBytes } = await aTaskWaitingAt(request)
    // The answer is not released in this test, so the pause must get by without it.
    await task.press('pause')
    expect(await task.summary()).toMatchObject({ phase: 'paused', failed: 0, message: '传输已暂停，可以继续。' })
    await task.press('resume')
    expect(await task.summary()).toMatchObject({ phase: 'completed', done: 5 })
    expect(inDrive()['d/sub/big.bin']).toBe(md5(tree['d/sub/big.bin']))
    expect(reservedBytes()).toBe(0)
  })

  test('during the scan, however often, brings nothing back that was taken out then', async () => {
    const { runner, start, inDrive } = await someTransfers({ 'private/a.txt': 'a', 'shared/b.txt': 'b' })
    // "void" makes the replaced nextDirectory() return undefined, which tells the scan that no
    // folder is left. The scan ends early, and as the task has been paused it is not recorded as
    // finished.
    const pause = () => void runner.pauseAll()
    vi.spyOn(TransferTaskStore.prototype, 'nextDirectory').mockImplementationOnce(pause).mockImplementationOnce(pause)
    const task = await start(['private', 'shared'])
    await runner.idle()
    await task.press('skip', 'private')
    await task.press('resume')
    // The second pass has cleared the entries and made the two roots anew, and was then broken off
    // like the first. That "private" is still skipped shows that the choice outlives the entry it
    // was made on.
    expect(await task.summary()).toMatchObject({ phase: 'paused', total: 2, skipped: 1 })
    await task.press('resume')
    expect(await task.summary()).toMatchObject({ phase: 'completed', done: 2, skipped: 1 })
    expect(inDrive()).toEqual({ shared: 'folder', 'shared/b.txt': md5('b') })
  })

  test('takes a waiting task out of the queue, in which one runs at a time', async () => {
    const { task, held, start, runner, write } = await aTaskWaitingAt(/folders$/)
    await Promise.all([write('second.txt', '2'), write('third.txt', '3')])
    const second = await start(['second.txt'])
    const third = await start(['third.txt'])
    await runner.control({ taskId: second.taskId, action: 'pause' })
    // A task that is running cannot be retried; it has to be paused first.
    expect(await failureOf(task.press('retry'))).toBe('BUSY 请先暂停任务，再处理未完成项目。')
    // No entries yet: a task is scanned only when its turn comes, and the first one still holds
    // the queue.
    expect(await third.items()).toEqual([])
    held.release()
    await runner.idle()
    // The first task has finished by now, and a pause must leave it completed.
    await task.press('pause')
    const summaries = await Promise.all([task, second, third].map(each => each.summary()))
    expect(summaries.map(({ phase }) => phase)).toEqual(['completed', 'paused', 'completed'])
  })
})

describe('a cancel', () => {
  test.each([/prepare$/, /parts\/2$/, /complete$/])('at %s releases every reservation', async request => {
    const { task, runner, inDrive, reservedBytes } = await aTaskWaitingAt(request)
    await runner.control({ taskId: task.taskId, action: 'cancel' })
    // A second cancel on top of the first must do no harm, and it is what finishes the cleanup.
    await task.press('cancel')
    const summary = await task.summary()
    expect(summary).toMatchObject({ phase: 'cancelled', cleanupPending: false, failed: 0 })
    // When the cancel comes during a completion, a file may already have arrived. Whatever is in
    // the drive must then count as done, and nothing else may.
    expect(Object.keys(inDrive()).length).toBe(summary.done)
    expect(reservedBytes()).toBe(0)
    // Pausing must not bring a cancelled task back into a state from which it could go on.
    await task.press('pause')
    expect(await failureOf(task.press('resume'))).toBe('CLOUD_TASK_CANCELLED 已取消的任务不能继续，请重新选择。')
  })

  test('that an outage or a quit has stopped is finished by the next', async () => {
    const { task, runner, services, reservedBytes } = await aTaskWaitingAt(/prepare$/)
    await runner.control({ taskId: task.taskId, action: 'cancel' })
    // Stops the cleanup that the cancel has started, as quitting would, before the service goes
    // away.
    await runner.pauseAll()
    await services.stop()
    await task.press('cancel')
    const message = '部分预占尚未释放；联网后再次点击取消可继续清理。'
    expect(await task.summary()).toMatchObject({ phase: 'cancelled', cleanupPending: true, message })
    await services.resume()
    // The reservations of a.txt and b.txt, one byte each, have outlived the outage.
    expect(reservedBytes()).toBe(2)
    await task.press('cancel')
    expect((await task.summary()).cleanupPending).toBe(false)
    expect(reservedBytes()).toBe(0)
  })
})

test.each(waits)('another account at %s sees and sends nothing of the task', async request => {
  const { task, runner, services, signInDesk, account } = await aTaskWaitingAt(request)
  const { phone, password } = services.addAccount()
  await account.logout()
  const changed = vi.fn()
  runner.events.on('change', changed)
  await signInDesk.login({ phone, password })
  // Counted only after the other account has signed in, so that what the first one sent does not
  // blur the comparison.
  const sentSoFar = services.requests(/drive|objects/).length
  await runner.idle()
  expect(await runner.list()).toEqual({ tasks: [] })
  expect(await failureOf(runner.control({ taskId: task.taskId, action: 'resume' }))).toMatch(/^CLOUD_TASK_NOT_FOUND/)
  expect(services.requests(/drive|objects/).length).toBe(sentSoFar)
  // Not even a change event may reach the other account, as it would reveal that a task exists.
  expect(changed.mock.calls).toEqual([])

  await account.logout()
  await signInDesk.login({ phone: services.trial.phone, password: services.trial.password })
  // Signing out has stopped the task without loss: its owner finds it paused with no failed entry.
  expect(await task.summary()).toMatchObject({ phase: 'paused', failed: 0 })
})

describe('a name that is taken', () => {
  async function aConflict() {
    const transfers = await someTransfers({ 'd/a.txt': 'new a', 'd/b.txt': 'new b', 'd/sub/c.txt': 'c' })
    const folderId = transfers.addFolder('d')
    const fileId = transfers.addFile('a.txt', 'old a', folderId)
    transfers.addFile('b.txt', 'old b', folderId)
    return { ...transfers, fileId, task: await transfers.upload(['d']) }
  }

  async function conflictingFiles() {
    const conflict = await aConflict()
    // The files' own conflicts come up only once the folder is merged and the task goes on, so
    // this needs a second pass.
    await conflict.task.press('merge', 'd')
    await conflict.task.press('resume')
    return conflict
  }

  test('is merged into, followed by a version, or skipped', async () => {
    const { task, inDrive } = await conflictingFiles()
    // A retry decides nothing: both files are still in conflict afterwards and still offer a new
    // version.
    await task.press('retry')
    expect((await task.items()).filter(({ canVersion }) => canVersion)).toHaveLength(2)
    expect(await failureOf(task.press('merge', 'd/a.txt'))).toBe('INVALID_INPUT 只能显式合并同名文件夹。')
    await task.press('version', 'd/a.txt')
    await task.press('skip', 'd/b.txt')
    await task.press('resume')
    // The second resume goes over the finished entries again and must find the merged folder and
    // the new version in order.
    await task.press('resume')
    // Done are "d", a.txt, "sub" and c.txt; b.txt is the skipped one.
    expect(await task.summary()).toMatchObject({ phase: 'completed', done: 4, skipped: 1 })
    expect(inDrive()).toMatchObject({ 'd/a.txt': md5('new a'), 'd/b.txt': md5('old b'), 'd/sub/c.txt': md5('c') })
  })

  test('is kept beside the old one, for all conflicts at once', async () => {
    const { task, inDrive } = await conflictingFiles()
    // Without an entry or "all" there is nothing the decision could apply to, so it is refused
    // instead of being taken for all.
    expect(await failureOf(task.press('keep-both'))).toBe('INVALID_INPUT 请选择待处理项目。')
    await task.press('keep-both', { all: true })
    await task.press('resume')
    // A copy carries eight hexadecimal digits in brackets before its extension, as in "a
    // (0123abcd).txt".
    const copies = Object.entries(inDrive()).filter(([path]) => /^d\/[ab] \([0-9a-f]{8}\)\.txt$/.test(path))
    expect(copies.map(([, digest]) => digest).sort()).toEqual([md5('new a'), md5('new b')].sort())
  })

  test('is decided before the task goes on', async () => {
    const { task, runner, services } = await conflictingFiles()
    const { taskId } = task
    const held = services.hold(/operations/)
    const order: string[] = []
    const deciding = runner.control({ taskId, action: 'keep-both', all: true }).then(() => order.push('decided'))
    await held.arrived
    const resuming = runner.control({ taskId, action: 'resume' }).then(() => order.push('resumed'))
    // A further call to the runner gives the resume the chance to overtake the decision, if it
    // could.
    await runner.items({ taskId })
    held.release()
    await Promise.all([deciding, resuming])
    await runner.idle()
    // Had the resume gone first, the pass would have met the conflicts still undecided.
    expect(order).toEqual(['decided', 'resumed'])
    expect(await task.summary()).toMatchObject({ phase: 'completed', done: 5 })
  })

  test('is skipped with all that lies beneath it', async () => {
    const { task } = await aConflict()
    await task.press('skip', { all: true })
    await task.press('resume')
    // Only the folder is in conflict, but skipping it takes along its two files, "sub" and c.txt,
    // five entries in all.
    expect(await task.summary()).toMatchObject({ phase: 'completed', skipped: 5, bytes: 0 })
  })

  test('waits for the disk, but not once more for each file beneath it', async () => {
    const files = Object.fromEntries(Array.from({ length: 30 }, (_, index) => [`d/${index}.txt`, 'x']))
    const transfers = await someTransfers(files)
    transfers.addFolder('d')
    const synced = vi.spyOn(TransferTask.prototype, 'save')
    const task = await transfers.upload(['d'])
    await task.press('retry')
    await task.press('skip', 'd')
    expect(await task.summary()).toMatchObject({ skipped: 31 })
    // The folder and its 30 files make 31 entries. Fewer than ten saves for the whole test means
    // that the files are not saved one at a time.
    expect(synced.mock.calls.length).toBeLessThan(10)
  })

  test('by a folder that is only readable is not merged into', async () => {
    const { task, services } = await aConflict()
    // The merge asks for the folder afresh, and this answer grants reading only. The refusal must
    // leave the conflict open for another decision.
    services.faults.next(/^GET .*nodes/, faults.answerWith(200, { kind: 'folder', effective_permission: 'read' }))
    expect(await failureOf(task.press('merge', 'd'))).toBe('CLOUD_PERMISSION_DENIED 目标文件夹不可写。')
    expect(await task.phases()).toMatchObject({ d: 'conflict' })
  })

  test("and whose new version failed never replaces a colleague's newer one", async () => {
    const { task, services, write, upload, fileId, inDrive } = await conflictingFiles()
    await task.press('version', 'd/a.txt')
    services.faults.next(/versions$/, faults.dropRequest())
    await task.press('resume')
    const newer = randomBytes(8 * MiB)
    await write('newer.txt', newer)
    // Stands for the colleague: another task puts a newer version on the same file while the first
    // one's attempt has failed.
    await upload(['newer.txt'], null, { versionNodeId: fileId })
    await task.press('retry')
    // The retry still goes by the version that was current when the user decided. As that is no
    // longer the latest, it ends in a conflict and does not overwrite the newer content.
    expect(await task.items()).toContainEqual(expect.objectContaining({ code: 'CLOUD_VERSION_CONFLICT' }))
    expect(inDrive()['d/a.txt']).toBe(md5(newer))
  })
})

test('a task that a full disk has stopped shows as paused, and goes on once there is room', async () => {
  const { task, held, runner } = await aTaskWaitingAt(put)
  // Every write to the task database now fails, so the pause itself cannot be stored either and
  // still has to show in the summary.
  const write = vi.spyOn(TaskDatabase.prototype, 'run').mockImplementation(() => {
    throw new Error('database or disk is full')
  })
  // Restores the method even if an expectation fails first; otherwise later tests would inherit
  // the full disk.
  onTestFinished(() => write.mockRestore())
  held.release()
  await runner.idle()
  expect(await task.summary()).toMatchObject({ phase: 'paused', message: expect.stringContaining('磁盘') })
  write.mockRestore()
  await task.press('resume')
  expect(await task.summary()).toMatchObject({ phase: 'completed', done: 5 })
})

test('what makes no task is refused', async () => {
  const { runner, local } = await someTransfers(tree)
  const file = [local('d/a.txt')]
  // In order: no source, a relative path, a target that is not an id, a name that means the parent
  // folder, and a folder offered as a new version. The first four share one message, the last has
  // its own.
  const refusals = await Promise.all(
    [
      runner.create([], null),
      runner.create(['d/a.txt'], null),
      runner.create(file, '../x'),
      runner.create(file, null, { name: '..' }),
      runner.create([local('d')], null, { versionNodeId: 'a'.repeat(32) }),
    ].map(failureOf),
  )
  expect(refusals).toEqual([
    ...Array(4).fill('INVALID_INPUT 请选择有效来源和云盘目标。'),
    'CLOUD_VERSION_DIRECTORY_UNSUPPORTED 新版本只支持一个普通文件。',
  ])
  // A refusal must leave no trace, not even an empty task in the list.
  expect(await runner.list()).toEqual({ tasks: [] })
})
