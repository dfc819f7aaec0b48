/*
 * Puts the runtime through kills, shared use, damaged files and a full disk, and checks what is
 * left of its data. The two trials look for faults under random timing; the other tests set up one
 * exact state on the disk, mostly by stopping or killing the runtime and changing its files before
 * the next start. Each test has a home of its own.
 */
import { appendFileSync, rmSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { expect, test } from 'vitest'
import { folderContents } from '../../tests/support/folder-contents.ts'
import { smallDisk } from '../../tests/support/machine/small-disk.ts'
import { aSession, aWorkplace, hang, readRollout, TestThread, textDelta } from '../../tests/support/runtime/index.ts'
import { runKillTrial } from '../../tests/support/runtime/kill-trial.ts'
import { runSharedHomeTrial } from '../../tests/support/runtime/shared-home-trial.ts'
import { isAlive, ownerOf } from './owner.ts'

// `npm run bench runtime` runs both trials at full length: 300 kills, and a minute on one home.

test('killed at random moments, it loses nothing it told, repeats nothing and leaves no command behind', async () => {
  const { home, folder } = await aWorkplace()
  const { faults, cutCommands } = await runKillTrial({ home, cwd: folder, kills: 24, lanes: 4 })
  expect(faults).toEqual([])
  // Without a command that was cut short, the trial would prove nothing about commands left
  // behind.
  expect(cutCommands).toBeGreaterThan(0)
})

test('two processes that start on one new home and write at once are never refused', async () => {
  const { home, folder } = await aWorkplace()
  const result = await runSharedHomeTrial({ home, cwd: folder, goesOn: rounds => rounds < 5 })
  // The rounds are checked too, since a trial that did nothing would also report no faults.
  expect(result).toMatchObject({ rounds: 30, faults: [] })
})

test('a process that has the id of a dead owner is not taken for it', () => {
  const owner = ownerOf(process.pid)
  expect(isAlive(owner)).toBe(true)
  // Only the id is exchanged, and the start time stays. Where process 1 exists, it is the
  // differing start time that gives it away.
  expect(isAlive(owner.replace(/^\d+/, '1'))).toBe(false)
})

test('half a line that a crash left in the rollout is cut off', async () => {
  const { thread } = await aSession()
  const { path } = await thread.read()
  for (const text of ['One', 'Two']) {
    // In the first round no offset is stored yet, so the file is cut after its first line; in the
    // second, the stored offset decides.
    appendFileSync(path, '{"ordinal":0,"type":"it')
    await thread.run(text)
  }
  // The first line has no ordinal. The others count on across both runs without a gap.
  expect(readRollout(path).map(line => line.ordinal)).toEqual([undefined, 0, 1, 2, 3, 4, 5, 6, 7])
})

// Filling the first 4096 bytes destroys the file's header, while half a file keeps the header but
// lacks pages that it counts on.
test.each([
  ['thread_history_1.sqlite', (file: Buffer) => file.fill(0xff, 0, 4096)],
  ['thread_history_1.sqlite', (file: Buffer) => file.subarray(0, file.length / 2)],
  ['state_5.sqlite', (file: Buffer) => file.fill(0xff, 0, 4096)],
  ['state_5.sqlite', () => Buffer.from('not a database')],
])('a damaged %s is put aside, and the agent goes on', async (name, damage) => {
  const { home, folder, client, thread, startRuntime } = await aSession()
  await thread.run('Keep this.')
  const { path } = await thread.read()
  await client.stop()
  // The log would mend what it still holds.
  const sqlite = new DatabaseSync(join(home, name))
  sqlite.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  sqlite.close()
  await writeFile(join(home, name), damage(await readFile(join(home, name))))

  const next = await startRuntime()
  // A new thread is used, since a damaged catalogue takes the old one's entry with it.
  expect((await (await TestThread.start(next, { cwd: folder })).run('Hello')).status).toBe('completed')
  // The dot keeps SQLite's own `-wal` and `-shm` files out of the count.
  expect(Object.keys(await folderContents(home)).filter(file => file.startsWith(`${name}.`))).toHaveLength(1)
  // The transcript is a plain file in the thread's folder, so it outlives either database.
  expect(Object.values(await folderContents(dirname(path))).join()).toContain('Keep this.')
})

test("a dead process's turn whose rollout is gone doesn't keep the home from opening", async () => {
  const { client, thread, model, startRuntime } = await aSession()
  model.script([textDelta('Half'), hang])
  await thread.send('Explain')
  // Waiting for the first text makes sure that the turn is running when the process dies.
  await client.next('item/agentMessage/delta')
  rmSync((await thread.read()).path)
  await client.kill()

  expect(await new TestThread(await startRuntime(), thread.id).turns()).toMatchObject([{ status: 'interrupted' }])
})

test("a dead process's turn whose catalogue was damaged doesn't keep the home from opening", async () => {
  const { home, folder, client, thread, model, startRuntime } = await aSession()
  model.script([textDelta('Half'), hang])
  await thread.send('Explain')
  await client.next('item/agentMessage/delta')
  await client.kill()
  // The history still holds a running turn, of a thread that the new catalogue doesn't know.
  const catalogue = join(home, 'state_5.sqlite')
  // The log would mend what it still holds.
  for (const end of ['-wal', '-shm']) rmSync(catalogue + end, { force: true })
  await writeFile(catalogue, 'not a database')

  const next = await TestThread.start(await startRuntime(), { cwd: folder })
  expect((await next.run('Hello')).status).toBe('completed')
})

test('on a full disk a message is neither confirmed nor half stored, and goes through later', async context => {
  const disk = await smallDisk(context, 4 * 1024 * 1024)
  const { client, thread } = await aSession({ home: disk.folder })
  // Both attempts carry the same id, so a half-stored first one would show up in the second.
  const message = { clientUserMessageId: 'message-1' }
  await disk.fill()
  await expect(thread.send('Hello', message)).rejects.toMatchObject({ code: -32080 })
  expect(await client.request('turn/receipt', { threadId: thread.id, ...message })).toEqual({ state: 'rejected' })

  await disk.repair()
  expect(await thread.run('Hello', message)).toMatchObject({ status: 'completed' })
  // Exactly one message shows that the failed attempt left no row and the later one was stored
  // once.
  expect(await thread.items('userMessage')).toHaveLength(1)
})
