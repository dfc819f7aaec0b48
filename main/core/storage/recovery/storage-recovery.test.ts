/*
 * Runs the recovery loop on real folders with a fake shell, playing the user by queueing or giving
 * button labels as answers. A test puts a fault in place, starts the run without awaiting it,
 * waits for the box, and may mend the fault before it answers. The outcome is then checked
 * together with the boxes shown, the progress records and the status file.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { deferred } from '../../../../lib/pure/waiting/deferred.ts'
import { FakeShell } from '../../../../shell/fake-shell.fixture.ts'
import { folderContents } from '../../../../tests/support/folder-contents.ts'
import { smallDisk } from '../../../../tests/support/machine/small-disk.ts'
import { legacyBytes } from '../legacy/legacy-secrets.fixture.ts'
import { aProfile, keyFile } from '../profile.fixture.ts'
import { runStorageRecovery } from './storage-recovery.ts'

const statusFile = 'local-storage-migration-status.json'

async function aRecovery(folder?: string) {
  const profile = await aProfile(folder)
  const shell = new FakeShell()
  const state = { quitting: false }
  const boxes = shell.dialogs.messageBoxes
  const run = () =>
    runStorageRecovery({
      storage: profile.newProcess(),
      shell,
      clock: { now: () => 0 },
      version: '1.2.3',
      // Read through a function, so a test can begin to quit while the box is already open.
      isQuitting: () => state.quitting,
      reportProgress: profile.report,
    })
  // Counts the boxes shown since the shell was made, not those open now, and the count must match
  // exactly.
  const boxShown = (count = 1) => vi.waitUntil(() => boxes.shown.length === count, { timeout: 20_000, interval: 5 })
  return { ...profile, shell, state, boxes, run, boxShown }
}

afterEach(() => void vi.useRealTimers())

test('a damaged key is told, the status can be copied, and a retry after the repair opens the storage', async () => {
  const { put, get, root, shell, boxes, progress, run, boxShown } = await aRecovery()
  await put(keyFile, 'damaged')
  // Queued before the run, so it answers the first box. Copying brings the question back, and the
  // second box stays open for the checks below.
  boxes.answer('复制诊断信息')

  const outcome = run()
  await boxShown(2)

  expect(boxes.shown[1]).toMatchObject({
    message: '本地数据暂时无法恢复，原数据和备份已保留。请退出并联系支持，或修复后重试。',
    buttons: ['重试', '退出', '复制诊断信息'],
  })
  expect(progress.at(-1)).toEqual({ phase: 'failed', failure: 'data', completed: 0, total: null })
  expect(shell.clipboardText).toBe(
    '{"phase":"blocked","code":"LOCAL_STORAGE_UNAVAILABLE","time":"1970-01-01T00:00:00.000Z","version":"1.2.3",' +
      '"platform":"linux","completed":0,"total":null}',
  )
  expect(String(await get(statusFile))).toBe(shell.clipboardText)

  // The key check compares the length with `keyBytes`, so 32 bytes pass where the 7 of `damaged`
  // did not.
  await put(keyFile, Buffer.alloc(32))
  boxes.answer('重试')
  expect(await outcome).toBe('open')
  expect(progress.at(-1)?.phase).toBe('ready')
  // The recovery answers `open` without waiting for the removal of the status file, so the test
  // has to wait for it.
  await vi.waitFor(async () => expect(await folderContents(root)).not.toHaveProperty([statusFile]))
})

// The third row shows that quitting outweighs the button: restart is pressed, yet the outcome is
// `exit`.
test.each([
  ['重新打开并恢复', false, 'restart'],
  ['退出', false, 'exit'],
  ['重新打开并恢复', true, 'exit'],
])('when the secret store refuses, %s (quitting: %s) means %s', async (button, quitting, expected) => {
  const { put, get, secrets, state, boxes, run, boxShown } = await aRecovery()
  await put('account.encrypted', legacyBytes('token'))
  // This ends as SECURE_STORAGE_UNAVAILABLE, whose description asks for a restart, and that is why
  // the first button reads 重新打开并恢复 and not 重试.
  secrets.decrypt.mockResolvedValue({ failure: 'unavailable' })

  const outcome = run()
  await boxShown()
  // Set only once the box is up. Any earlier, the recovery would leave before it asked, as the
  // next test shows.
  state.quitting = quitting
  boxes.answer(button)

  expect(await outcome).toBe(expected)
  expect(JSON.parse(String(await get(statusFile)))).toMatchObject({ code: 'SECURE_STORAGE_UNAVAILABLE', total: 1 })
})

test('an application that is quitting asks nothing', async () => {
  const { put, state, boxes, run } = await aRecovery()
  await put(keyFile, 'damaged')
  state.quitting = true

  expect(await run()).toBe('exit')
  expect(boxes.shown).toEqual([])
})

test('the question about a slow secret store goes away by itself when the answer comes', async () => {
  const { put, secrets, boxes, run, boxShown } = await aRecovery()
  await put('account.encrypted', legacyBytes('token'))
  // One promise tells the test that the read has begun, the other holds the read open until the
  // test lets it end.
  const asked = deferred()
  const answer = deferred<{ text: string }>()
  secrets.decrypt.mockImplementation(() => {
    asked.resolve()
    return answer.promise
  })
  // Only these two are faked, so that the file work of the run goes on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

  const outcome = run()
  // The clock may be moved only after the read has begun, or the 30 seconds could pass before its
  // time limit is running.
  await asked.promise
  vi.advanceTimersByTime(30_000)
  await boxShown()
  answer.resolve({ text: 'token' })

  // No button was pressed: the end of the read aborts the box, the dialog returns `retry`, and the
  // next opening succeeds.
  expect(await outcome).toBe('open')
  expect(boxes.shown.map(box => box.buttons?.[0])).toEqual(['继续等待'])
  expect(boxes.isOpen).toBe(false)
})

test.for([
  ['fill', '磁盘空间不足，请清理出一些空间后重试。'],
  ['makeReadOnly', '磁盘或文件夹为只读，请恢复写入权限后重试。'],
] as const)('after %s the user is told what to do, and nothing is lost', async ([trouble, advice], context) => {
  const disk = await smallDisk(context)
  const { put, get, root, start, boxes, run, boxShown } = await aRecovery(disk.folder)
  await start()
  await put('account.encrypted', legacyBytes('token'))
  await disk[trouble]()
  const before = await folderContents(root)

  const outcome = run()
  await boxShown()

  expect(boxes.shown[0]?.detail).toContain(advice)
  // Equality also covers the status file: writing it fails on this disk, the failure is ignored,
  // and no part of it may stay behind.
  expect(await folderContents(root)).toEqual(before)
  await disk.repair()
  boxes.answer('重试')
  expect(await outcome).toBe('open')
  // A new process reads the file back, which shows that the old token was sealed under a key that
  // outlives the run.
  expect(await (await start()).sealer.decrypt(await get('account.encrypted'))).toBe('token')
})
