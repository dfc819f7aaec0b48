/*
 * Runs the task store against real SQLite files in temporary folders, to pin down what outlives a
 * process, a damaged file or a failed batch. `aStore` hands out `open`, which makes a further
 * store on the same folder while the first is still open, so comparing the two shows what was
 * really written. Totals and paging are checked against known sets of entries.
 */
import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import type { CloudTransferEntry, EntryPatch } from './task-records.ts'
import { TransferTaskStore } from './task-store.ts'

/**
 * `given` is spread last and so wins over the defaults; the 10 bytes are what the sums below rely
 * on.
 */
function anEntry(seq: number, given: EntryPatch = {}): CloudTransferEntry {
  const source = { root: 0, relative: `${seq}`, name: `${seq}`, parent: null, size: 10, stamp: '', scanned: false }
  return { seq, kind: 'file', phase: 'queued', operationId: '', sent: 0, ...source, ...given }
}

async function aStore() {
  const root = await temporaryFolder()
  async function open(accountKey = 'anna') {
    const store = await TransferTaskStore.open(root, accountKey, { now: () => 1 })
    onTestFinished(() => store.close())
    return store
  }
  const store = await open()
  return { root, store, open, addTask: () => store.create({ name: 'data', roots: [], parentId: null }).id }
}

test('a new process finds running tasks paused and all else as it was, in a private file', async () => {
  const { root, store, open, addTask } = await aStore()
  const running = addTask()
  const cancelled = addTask()
  store.append(running, [anEntry(0, { phase: 'uploading', message: 'earlier' })])
  // JSON leaves out an undefined member, so `message` is gone on reopening; toStrictEqual would
  // tell a key set to undefined from a missing one.
  store.update(running, 0, { sent: 4, message: undefined })
  store.patchTask(cancelled, { phase: 'cancelled', cleanupPending: true })

  const reopened = await open()
  expect(reopened.readTask(running)).toMatchObject({ phase: 'paused', message: '上次传输已暂停，可以继续。' })
  expect(reopened.readEntry(running, 0)).toStrictEqual(anEntry(0, { phase: 'uploading', sent: 4 }))
  expect(reopened.readTask(cancelled)).toMatchObject({ phase: 'cancelled', cleanupPending: true })
  const modeOf = async (name: string) => (await stat(join(root, sha256Hex('anna'), name))).mode & 0o777
  expect(await Promise.all(['.', 'tasks.sqlite', 'tasks.sqlite-wal'].map(modeOf))).toEqual([0o700, 0o600, 0o600])
})

// From byte 0 the SQLite header is lost too; from 4096, SQLite's default page size, the schema
// page survives and the damage lies in later pages.
test.each([0, 4096])('a file that is damaged from byte %i is put aside, so that uploads go on', async start => {
  const { root, open } = await aStore()
  const folder = join(root, sha256Hex('bert'))
  await mkdir(folder)
  const path = join(folder, 'tasks.sqlite')
  const sqlite = new DatabaseSync(path)
  sqlite.exec('CREATE TABLE tasks (id TEXT PRIMARY KEY, created INTEGER NOT NULL, data TEXT NOT NULL)')
  sqlite.close()
  await writeFile(path, (await readFile(path)).fill(0xff, start))

  const { id } = (await open('bert')).create({ name: 'data', roots: [], parentId: null })
  // Opened once more, the replacement still holds the task and isn't put aside in its turn.
  expect((await open('bert')).list()).toMatchObject([{ id }])
  expect((await readdir(folder)).filter(name => name.endsWith('.unreadable'))).toHaveLength(1)
})

test('a summary follows every write, and leaves what is skipped out of the bytes', async () => {
  const { store, open, addTask } = await aStore()
  const id = addTask()
  expect(store.list()).toMatchObject([{ total: 0, bytes: 0, sent: 0, failed: 0 }])
  store.append(id, [
    anEntry(0, { kind: 'folder', size: 0 }),
    anEntry(1, { sent: 3 }),
    anEntry(2, { phase: 'quota', sent: 1 }),
  ])
  // Two files of 10 bytes, with 3 + 1 sent; skipping entry 1 then takes its 10 and 3 out again.
  expect(store.list()).toMatchObject([{ total: 3, files: 2, folders: 1, bytes: 20, sent: 4, failed: 1 }])
  store.update(id, 1, { phase: 'skipped' })
  expect(store.list()).toMatchObject([{ total: 3, files: 2, bytes: 10, sent: 1, skipped: 1 }])
  store.update(id, 0, { phase: 'completed' })
  const reopened = await open()
  // One store has tallied each write, the other counts by SQL: they agree only if both count
  // alike.
  expect(store.list()).toEqual(reopened.list())
  store.clearScan(id)
  expect(store.list()).toMatchObject([{ total: 0 }])
})

test('a batch that fails leaves nothing behind', async () => {
  const { store, addTask } = await aStore()
  const id = addTask()
  expect(() => store.append(id, [anEntry(0), anEntry(1), anEntry(1)])).toThrow()
  expect(store.page(id)).toEqual([])
  expect(store.list()).toMatchObject([{ total: 0 }])
})

test('the window gets tasks by 30 and entries by 50, counted under its filter', async () => {
  const { store, addTask } = await aStore()
  const ids = Array.from({ length: 31 }, addTask)
  // The clock stands at 1, so descending ids decide the order and the smallest is 31st.
  const [id = ''] = ids.sort()
  expect(store.list(30)).toMatchObject([{ id }])
  store.append(
    id,
    Array.from({ length: 120 }, (_, seq) => anEntry(seq, { phase: seq % 2 ? 'conflict' : 'completed' })),
  )
  const { entries, total } = store.uiPage(id, 50, true)
  expect(total).toBe(60)
  expect(entries.length).toBe(10)
  // Conflicts have the odd seqs, so the one after the first 50 is 2 × 50 + 1 = 101.
  expect(entries[0]?.seq).toBe(101)
  expect(store.uiPage(id).entries).toHaveLength(50)
})
