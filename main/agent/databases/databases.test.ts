/*
 * Checks what can be learned from the runtime's databases and rollout files by reading them
 * directly. Most tests let a real runtime write a home, then read it while that runtime still
 * runs, which is why locks and open files matter. Others stop the runtime, or damage, move or
 * remove files, to settle what an unreadable source counts as.
 */
import { copyFile, readdir, readlink, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { aWorkplace, TestThread } from '../../../tests/support/runtime/index.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { isNeverStartedThread } from './never-started.ts'
import { checkRetiredHistoryTools } from './retired-tools.ts'
import { readRolloutMetadata, rolloutHasDynamicTool } from './rollout.ts'
import { readThreadArchiveStates, readThreadCatalog } from './thread-catalog.ts'

async function aHome() {
  const { home, folder, startRuntime } = await aWorkplace()
  const client = await startRuntime()
  // Starts a thread with a single dynamic tool and adds the path of its rollout, or an empty path
  // if the runtime names none.
  async function aThread(tool = 'report_deliverables', projectId?: string) {
    const dynamicTools = [{ name: tool, inputSchema: { type: 'object' } }]
    const thread = await TestThread.start(client, { cwd: folder, dynamicTools, projectId })
    return Object.assign(thread, { path: (await thread.read()).path ?? '' })
  }
  return { home, folder, client, aThread }
}

/** A zstd frame of one stored block. */
function zstdFrame(text: string): Buffer {
  const header = Buffer.from([0x28, 0xb5, 0x2f, 0xfd, 0, 0x58, 0, 0, 0])
  // The block's size sits above three low bits, of which the lowest marks the last block. For the
  // 40,004 bytes used below that is 40,004 × 8 + 1 = 320,033, written into the last three bytes of
  // the header.
  header.writeUIntLE(Buffer.byteLength(text) * 8 + 1, 6, 3)
  return Buffer.concat([header, Buffer.from(text)])
}

test('a thread counts as never started until its first message, whether its runtime runs or not', async () => {
  const { home, folder, client, aThread } = await aHome()
  const unused = await aThread()
  const used = await aThread()
  await used.run('你好')
  const check = (id: string, workspace = folder) => isNeverStartedThread(home, id, workspace)

  expect(await check(unused.id)).toBe(true)
  expect(await check(used.id)).toBe(false)
  // The thread is unused, but belongs to another folder than the one asked about.
  expect(await check(unused.id, home)).toBe(false)
  // An id that carries SQL has to match nothing, instead of making the condition true.
  expect(await check("' OR 1 --")).toBe(false)
  await client.stop()
  expect(await check(unused.id)).toBe(true)
  expect(await check(used.id)).toBe(false)
  // The log goes first, since SQLite could still take intact pages from it in place of the damaged
  // file. It may be gone already after the stop, hence `force`.
  await rm(join(home, 'thread_history_1.sqlite-wal'), { force: true })
  await writeFile(join(home, 'thread_history_1.sqlite'), 'damaged'.repeat(100))
  // The same thread counted as never started a moment ago. With a history that can't be read, the
  // answer has to be no.
  expect(await check(unused.id)).toBe(false)
})

test('a read leaves no lock behind, for which the runtime would wait when it deletes a thread', async () => {
  const { home, aThread } = await aHome()
  await readThreadArchiveStates(home, [(await aThread()).id])
  // Another thread is written after the read, so that the log has something new to check in.
  await aThread()
  const database = new DatabaseSync(join(home, 'state_5.sqlite'))
  onTestFinished(() => database.close())
  // A truncating checkpoint has to wait for readers of the log, and reports `busy: 1` if one is
  // still in its way.
  expect(database.prepare('PRAGMA wal_checkpoint(TRUNCATE)').get()).toMatchObject({ busy: 0 })
})

test('many reads keep one connection open', async () => {
  const { home, aThread } = await aHome()
  const { id } = await aThread()
  for (let read = 0; read < 20; read++) expect((await readThreadArchiveStates(home, [id])).size).toBe(1)
  // Lists the open files of this process, which needs Linux. A descriptor may close between the
  // listing and the look at its target, and then counts as an empty name.
  const files = await Promise.all(
    (await readdir('/proc/self/fd')).map(fd => readlink(`/proc/self/fd/${fd}`).catch(() => '')),
  )
  // The whole path must match, so the `-wal` and `-shm` files beside the database don't count.
  // Twenty reads leave one handle.
  expect(files.filter(file => file === join(home, 'state_5.sqlite'))).toHaveLength(1)
})

test('a thread may be resumed unless it has a retired tool or its tools are unknown', async () => {
  const { home, folder, aThread } = await aHome()
  const sound = await aThread('get_subagent_summary')
  const retired = await aThread('vrd_skill_read')
  const unused = await aThread()
  await sound.run('你好')
  const check = ({ id, path }: { id: string; path: string }) => checkRetiredHistoryTools(home, id, path)

  expect(await check(sound)).toBeNull()
  expect(await rolloutHasDynamicTool(home, sound.id, sound.path, 'get_subagent_summary')).toBe(true)
  // The rollout does hold the tool, but it belongs to another thread, so it proves nothing for
  // this id.
  expect(await rolloutHasDynamicTool(home, unused.id, sound.path, 'get_subagent_summary')).toBe(false)
  expect(await check(retired)).toContain('已停用')

  // The copy has the right content and id. Only its place outside the home makes it unacceptable.
  const outside = join(folder, 'rollout.jsonl')
  await copyFile(sound.path, outside)
  expect(await check({ id: sound.id, path: outside })).toContain('无法核验')
  // A thread without messages may have no rollout yet, so only its removal tolerates a missing
  // file.
  await Promise.all([rm(sound.path), rm(unused.path, { force: true })])
  // With both rollouts gone, the thread that has run can't be verified and is refused, while the
  // one never started has no history to check and may be resumed.
  expect(await check(sound)).toContain('无法核验')
  expect(await check(unused)).toBeNull()
})

test('a rollout is still read after it was compressed, but not with an endless first line', async () => {
  const home = await temporaryFolder()
  const path = join(home, 'rollout.jsonl')
  const line = JSON.stringify({
    type: 'session_meta',
    payload: { id: 't', dynamic_tools: [{ name: 'vrd_skill_read' }] },
  })
  // Only the compressed file exists, yet the caller goes on passing the plain path. The spaces
  // that pad the first line to 40,000 characters don't change its JSON.
  await writeFile(`${path}.zst`, zstdFrame(`${line.padEnd(40_000)}\n{}\n`))
  expect(await checkRetiredHistoryTools(home, 't', path)).toContain('已停用')

  // The record itself is intact and would parse. Its padding to 1,048,576 characters is what makes
  // the reader give up.
  await writeFile(path, `${line.padEnd(1024 * 1024)}\n`)
  await expect(readRolloutMetadata(home, 't', path)).rejects.toThrow('Missing metadata')
})

test('names, projects and archive flags are read for many threads at once', async () => {
  const { home, folder, client, aThread } = await aHome()
  const { project } = await client.request('project/create', {
    name: '肝癌',
    roots: [{ path: folder }],
    idempotencyKey: 'one',
  })
  // A project is archived through a text value in its metadata, a thread through a request of its
  // own.
  await client.request('project/update', { projectId: project.id, metadata: { 'vrd.archived': 'true' } })
  const named = await aThread('a', project.id)
  const archived = await aThread()
  await client.request('thread/name/set', { threadId: named.id, name: '差异表达' })
  await client.request('thread/archive', { threadId: archived.id })
  // 153 ids, of which two exist, one at each end, so a reader that stopped early would miss the
  // last.
  const ids = [named.id, ...Array.from({ length: 150 }, (_, index) => `gone-${index}`), 'draft:1', archived.id]

  // Unknown ids leave no entry. A thread without a name or a project gets the default labels,
  // while its `projectId` stays null.
  expect([...((await readThreadCatalog(home, ids))?.values() ?? [])]).toEqual([
    {
      id: named.id,
      name: '差异表达',
      projectId: project.id,
      projectName: '肝癌',
      archived: false,
      projectArchived: true,
    },
    {
      id: archived.id,
      name: '未命名任务',
      projectId: null,
      projectName: '本地项目',
      archived: true,
      projectArchived: false,
    },
  ])
  expect((await readThreadArchiveStates(home, ids)).get(archived.id)).toEqual({ archived: true, projectId: null })
  await client.request('thread/unarchive', { threadId: archived.id })
  // The flag was read as true just before, so this also shows that a repeated read sees what the
  // runtime has changed since.
  expect((await readThreadArchiveStates(home, ids)).get(archived.id)).toEqual({ archived: false, projectId: null })
  // In a folder without databases the catalog is undefined, whereas the archive states are an
  // empty map.
  expect(await readThreadCatalog(folder, ids)).toBeUndefined()
  expect((await readThreadArchiveStates(folder, ids)).size).toBe(0)
})
