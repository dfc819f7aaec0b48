/*
 * Checks the remote reads through a fixture host: paging of histories, slices of files and
 * pictures, previews, folder browsing and sub-agents. The tests set up threads, sessions or files
 * on disk, then ask as a remote client would and compare the answer. The scope given to aHost
 * decides which queries are allowed, so the tests for whole files and sub-agents pass cloud.
 * Several sizes stand right at the limits of the code under test, and a changed limit has to be
 * changed here as well.
 */
import { appendFile, mkdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { InternalControl } from '../../../common/conversation/index.ts'
import { KiB, MiB } from '../../../lib/pure/sizes.ts'
import { anExchange } from '../../../tests/support/scripted-runtime/index.ts'
import { ImageSnapshots } from '../../agent/index.ts'
import { aHost, cloud } from '../host.fixture.ts'

test('a history comes in pages, and only the first has the small text files', async () => {
  const { ask, runtime, projectId, folder } = await aHost()
  // 25 exchanges of a question and a reply make 50 items: 40 on the first page, 10 on the older
  // one.
  const turns = Array.from({ length: 25 }, (_, index) => anExchange(`第 ${index} 问`))
  const session_id = runtime.addThread({ projectId, cwd: folder, turns }).id
  await writeFile(join(folder, 'fits.md'), 'a'.repeat(64 * KiB))
  // One byte above the limit for a single file, which is enough to leave it out.
  await writeFile(join(folder, 'large.md'), 'a'.repeat(64 * KiB + 1))
  await writeFile(join(folder, '.hidden.md'), '')

  const first = await ask({ session_id })
  const older = await ask({ session_id, cursor: first.next_cursor })
  // The older page goes first, as each page lists its items oldest first.
  const questions = [...older.items, ...first.items].filter(({ type }) => type === 'userMessage')
  expect(questions.map(({ text }) => text)).toEqual(turns.map((_, index) => `第 ${index} 问`))
  expect(first).toMatchObject({ status: 'completed', turn_id: null, files: [{ name: 'fits.md' }] })
  expect(first.items.length).toBe(40)
  expect(older.next_cursor).toBeNull()
  expect(older.files).toBeUndefined()
})

test('a history of long messages comes in shorter pages, and none is left out', async () => {
  const { ask, runtime, projectId, folder } = await aHost(cloud)
  // Each 。 takes 3 bytes in UTF-8, so a question alone is about 72,000 bytes, and a page of 40
  // such items is meant to be too much.
  const turns = Array.from({ length: 25 }, (_, index) => anExchange(`第 ${index} 问${'。'.repeat(24_000)}`))
  const session_id = runtime.addThread({ projectId, cwd: folder, turns }).id
  const questions: string[] = []
  let cursor: string | null | undefined
  do {
    const page = await ask({ session_id, cursor })
    const asked = page.items.filter(({ type }) => type === 'userMessage')
    // Pages run from new to old, so each one is put before those already read; the filler is
    // stripped to compare the short questions.
    questions.unshift(...asked.map(({ text }) => text.replace(/。+/, '')))
    cursor = page.next_cursor
  } while (cursor)
  expect(questions).toEqual(turns.map((_, index) => `第 ${index} 问`))
})

test("what the desktop sent in the user's name is no message of theirs", async () => {
  const { ask, runtime, manager, projectId, folder } = await aHost()
  const session_id = runtime.addThread({
    projectId,
    cwd: folder,
    turns: [anExchange('查文献'), anExchange('继续网页')],
  }).id
  const internalControl = { visibility: 'internal_control' } as InternalControl
  await manager.context.ready()
  // Only the question stored with this mark is hidden, and its reply stays.
  manager.context.data.userMessages[session_id] = { 继续网页: { text: '继续网页', attachments: [], internalControl } }
  const { items } = await ask({ session_id })
  expect(items.map(({ text }) => text)).toEqual(['查文献', 'Re: 查文献', 'Re: 继续网页'])
})

test('a file or a picture is read in slices, and never joined from two versions', async () => {
  const { askResource, addSession, folder, manager, clock } = await aHost()
  const id = addSession('旧')
  // One full slice and 3 bytes more, so the second request has to end the file.
  await writeFile(join(folder, 'counts.bin'), Buffer.alloc(256 * KiB + 3, 1))
  const chunk = { kind: 'files.chunk', path: 'counts.bin' }
  const { version, next_offset: offset } = await askResource(id, { ...chunk, offset: 0 })
  expect(await askResource(id, { ...chunk, offset, version })).toMatchObject({ bytes: 'AQEB', next_offset: null })
  // Four more bytes change the stamp, so the version from the first slice no longer holds.
  await appendFile(join(folder, 'counts.bin'), 'more')
  expect(await askResource(id, { ...chunk, offset, version })).toMatchObject({ unavailable: true })

  // 204,808 bytes make 273,080 base64 characters, so the first slice ends at 262,144 and a second
  // one is needed.
  const png = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(200 * KiB)])
  await new ImageSnapshots({ home: manager.context.home, clock }).captureBytes(id, 'turn:item', png)
  const image = { kind: 'image', item_id: 'turn:item' }
  const head = await askResource(id, { ...image, offset: 0 })
  const tail = await askResource(id, { ...image, offset: head.next_offset, version: head.version })
  // Comparing to true keeps a failure from printing both long strings.
  expect(`${head.bytes}${tail.bytes}` === png.toString('base64')).toBe(true)
  expect(tail.next_offset).toBeNull()
  expect(await askResource(id, { ...image, offset: 0, version: 'older' })).toMatchObject({ unavailable: true })
})

// Each letter is one byte: two rows stand on either side of the limit for editing, and the last is
// one byte too large for its content to be read.
test.each([
  [40_000, { kind: 'text', editable: true }],
  [40_001, { kind: 'text', editable: false }],
  [MiB + 1, { kind: 'binary', editable: false, text: '' }],
])('a cloud computer gives a text of %i bytes as %j', async (size, preview) => {
  const { ask, projectId, folder } = await aHost(cloud)
  await writeFile(join(folder, 'notes.txt'), 'a'.repeat(size))
  expect(await ask({ query: { kind: 'files.read', project_id: projectId, path: 'notes.txt' } })).toMatchObject(preview)
})

test('with all projects open, browsing begins at home and at the projects, and a long folder is cut', async () => {
  const { deliver, folder } = await aHost({ scope: 'account-projects', workspace: '' })
  // One folder more than the 200 that an answer lists, which sets truncated.
  for (let index = 0; index < 201; index++) await mkdir(join(folder, `plate ${index}`))
  const { result } = await deliver({ kind: 'directory.list', directory_path: folder })
  const roots = [{ name: '主目录', path: homedir() }, { name: 'cells' }]
  expect(result).toMatchObject({ roots, truncated: true, path_input: true })
  expect(result.items).toHaveLength(200)
  // Going up and finding the same directory_ref shows that a folder keeps its reference between
  // these answers.
  const above = await deliver({ kind: 'directory.list', directory_ref: result.parent_ref })
  expect(above.result.items).toContainEqual({ name: 'cells', directory_ref: result.directory_ref })
})

test("a closed session's sub-agents and their histories are read from the runtime", async () => {
  const { ask, addSession, runtime, folder, projectId } = await aHost(cloud)
  const session_id = addSession('主任务')
  const thread_spawn = { parent_thread_id: session_id, depth: 1, agent_path: '/root/reader' }
  const spawned = {
    projectId,
    parentThreadId: session_id,
    sessionId: session_id,
    source: { subAgent: { thread_spawn } },
  }
  const child = runtime.addThread({ ...spawned, cwd: folder, turns: [anExchange('读表')] } as object).id
  // Spawned by the same session but working in another folder, so the tree must not list it;
  // toMatchObject also holds an array to its length.
  runtime.addThread({ ...spawned, cwd: dirname(folder) } as object)

  const tree = await ask({ session_id, query: { kind: 'agents' } })
  expect(tree.nodes).toMatchObject([{ threadId: child, displayName: 'reader', status: 'completed' }])
  const { state } = await ask({ session_id, query: { kind: 'agent.history', thread_id: child } })
  expect(state).toMatchObject({ threadId: child, items: [{ text: '读表' }, { type: 'agentMessage' }] })
})
