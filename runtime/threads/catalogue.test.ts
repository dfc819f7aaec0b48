/*
 * Sends requests as a client does to one or more runtimes on the same home, and compares the
 * answers with the rows and files they leave. A second runtime on the home stands for another
 * process: it has not loaded the thread and knows it from the database alone. The cases cover
 * projects, unused threads, listing and searching, resuming, deleting and paging through a long
 * history.
 */
import { randomUUID } from 'node:crypto'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { RequestParams } from '../../common/runtime/index.ts'
import { folderContents } from '../../tests/support/folder-contents.ts'
import {
  aSession,
  aWorkplace,
  hang,
  query,
  type RuntimeClient,
  readRollout,
  TestThread,
  textsOf,
} from '../../tests/support/runtime/index.ts'
import { itemsPerOldTurn, writeOldConversation } from '../../tests/support/runtime/old-conversation.ts'

const catalogue = { lines: ['thread_unload_delay_secs=0'] }

/**
 * The name is also the idempotency key, so asking twice for one name is the same request repeated.
 */
async function aProject(client: RuntimeClient, name: string): Promise<string> {
  return (await client.request('project/create', { name, roots: [{ path: `/${name}` }], idempotencyKey: name })).project
    .id
}

test('projects are made once a key, changed, moved and paged in their order', async () => {
  const { home, startRuntime } = await aWorkplace()
  const client = await startRuntime(catalogue)
  const a = await aProject(client, 'a')
  const b = await aProject(client, 'b')
  const c = await aProject(client, 'c')
  // The repeated key returns the first project, and the list below still has three.
  expect(await aProject(client, 'b')).toBe(b)

  await client.request('project/update', { projectId: a, name: 'A', metadata: { 'vrd.pinned': 'true' } })
  // Metadata is replaced as a whole, so the pinned mark is gone in the row read below, while the
  // name, which is left out here, stays "A".
  await client.request('project/update', { projectId: a, metadata: { 'vrd.archived': 'true' } })
  // Moves c before b, which makes a, b, c into a, c, b.
  await client.request('project/move', { projectId: c, beforeProjectId: b })
  // Null means the end: a, c, b becomes c, b, a, so a has position 2, counted from zero.
  await client.request('project/move', { projectId: a, beforeProjectId: null })
  await expect(client.request('project/move', { projectId: b, beforeProjectId: 'x' })).rejects.toThrow('not found')

  const first = await client.request('project/list', { limit: 2 })
  expect(first.data.map(project => project.id)).toEqual([c, b])
  // The last page says so with a null cursor, though it is as full as its limit allows.
  expect(await client.request('project/list', { limit: 1, cursor: first.nextCursor })).toMatchObject({
    data: [{ id: a, name: 'A', roots: [{ path: '/a' }], position: 2 }],
    nextCursor: null,
  })
  expect(query(home, 'state', 'SELECT metadata FROM projects WHERE id = ?', a)).toEqual([
    { metadata: '{"vrd.archived":"true"}' },
  ])
})

test('an import moves its threads in, and changes nothing when it is repeated', async () => {
  const { client, thread, folder } = await aSession()
  const later = await TestThread.start(client, { cwd: folder })
  const project = { name: 'Old', roots: [{ path: folder }], idempotencyKey: 'import' }
  // The random id belongs to no thread, and the import passes over it without failing.
  await client.request('project/import', { ...project, threads: [thread.id, randomUUID()] })
  // The same key again, now with another thread. As the project exists already, that thread is not
  // moved in.
  await client.request('project/import', { ...project, threads: [later.id] })

  const { data } = await client.request('project/list', {})
  // One project in the list, and it is the one the first thread now belongs to.
  expect(data.map(({ id }) => id)).toEqual([(await thread.read()).projectId])
  expect((await later.read()).projectId).toBeNull()
})

test('a thread without a turn looks unused to the desktop in every way, until its first', async () => {
  // Comes inside a namespace below, and is stored by its own name like a tool that has none.
  const inner = { type: 'function', name: 'vrd_skill_read', inputSchema: {} } as const
  const { client, thread, home, folder } = await aSession({
    thread: {
      dynamicTools: [
        { type: 'function', name: 'get_subagent_summary', inputSchema: {} },
        { type: 'namespace', name: 'vrd', tools: [inner] },
      ],
    },
  })
  const names = [{ name: 'get_subagent_summary' }, { name: 'vrd_skill_read' }]
  const columns = 'cwd, history_mode, has_user_event, tokens_used, first_user_message, originator'
  const row = () => query(home, 'state', `SELECT ${columns} FROM threads`)
  // Rows of this thread in the history: turns, items and the state of the projection.
  const rowCounts = () =>
    ['thread_turns', 'thread_items', 'thread_history_projection_state'].map(
      table => query(home, 'history', `SELECT 1 FROM ${table} WHERE thread_id = ?`, thread.id).length,
    )

  // An unused thread can be read but not resumed, and the desktop gets the error code and text it
  // expects for that.
  await expect(thread.resumeIn(client)).rejects.toMatchObject({
    code: -32600,
    message: `no rollout found for thread id ${thread.id}`,
  })
  const record = await thread.read()
  expect(record).toMatchObject({ cwd: folder, preview: '', name: '', forkedFromId: null, status: { type: 'idle' } })
  expect(await client.request('thread/turns/list', { threadId: thread.id })).toEqual({ data: [], nextCursor: null })
  expect(await client.request('thread/items/list', { threadId: thread.id })).toEqual({ data: [], nextCursor: null })
  const fixed = { cwd: folder, history_mode: 'paginated', originator: 'virelo_desktop' }
  expect(row()).toEqual([{ ...fixed, has_user_event: 0, tokens_used: 0, first_user_message: '' }])
  expect(rowCounts()).toEqual([0, 0, 0])
  expect(query(home, 'state', 'SELECT name FROM thread_dynamic_tools WHERE thread_id = ?', thread.id)).toEqual(names)
  // The rollout holds its opening line and nothing else until a turn runs.
  expect(readRollout(record.path)).toEqual([{ type: 'session_meta', payload: { id: thread.id, dynamic_tools: names } }])

  await thread.run('First')
  await thread.run('Second')
  // Two turns of 100 tokens each make 200, and the preview stays with the first message.
  expect(row()).toEqual([{ ...fixed, has_user_event: 1, tokens_used: 200, first_user_message: 'First' }])
  // Each turn adds a user message and an agent message, so two turns make four items.
  expect(rowCounts()).toEqual([2, 4, 1])
  // The mask leaves out the file type bits. What remains must let the owner read and write and
  // nobody else do anything.
  for (const path of [record.path, join(home, 'state_5.sqlite'), join(home, 'thread_history_1.sqlite-wal')]) {
    expect(statSync(path).mode & 0o777).toBe(0o600)
  }
})

test('another process lists threads by their last activity, filters, renames and archives them', async () => {
  const { client, home, folder, startRuntime } = await aSession()
  const projectId = await aProject(client, 'lab')
  const rna = await TestThread.start(client, { cwd: folder, projectId })
  // The slash at the end makes this another folder to the filter, which compares cwd as plain
  // text.
  const gel = await TestThread.start(client, { cwd: `${folder}/`, projectId })
  await rna.run('Count the reads')
  await gel.run('Read the gel')
  // This last run puts rna ahead of gel, and its text serves the searches for Chinese characters
  // and for a percent sign.
  await rna.run('现在做 100% 的差异分析')
  const other = await startRuntime(catalogue)
  // Renaming is no activity: gel still comes second in the list below.
  await other.request('thread/name/set', { threadId: gel.id, name: 'Western Blot ΔF508' })
  const list = async (params: RequestParams<'thread/list'>) =>
    (await other.request('thread/list', { projectId, ...params })).data.map(({ id }) => id)

  // Empty filter lists leave nothing out.
  expect(await list({ modelProviders: [], sourceKinds: [] })).toEqual([rna.id, gel.id])
  expect(await list({ cwd: `${folder}/` })).toEqual([gel.id])
  expect(await list({ searchTerm: 'western' })).toEqual([gel.id])
  // The search ignores case beyond ASCII, which SQLite's own lower() does not do for a letter such
  // as Δ.
  expect(await list({ searchTerm: 'δf508' })).toEqual([gel.id])
  expect(await list({ searchTerm: '差异' })).toEqual([rna.id])
  // A percent sign is searched for as it is. As a LIKE wildcard it would find both threads.
  expect(await list({ searchTerm: '%' })).toEqual([rna.id])
  const { nextCursor } = await other.request('thread/list', { projectId, limit: 1 })
  // The cursor comes from a page of one, so the next page starts after rna.
  expect(await list({ cursor: nextCursor })).toEqual([gel.id])

  await other.request('thread/archive', { threadId: rna.id })
  expect(await list({ archived: false })).toEqual([gel.id])
  expect(await list({ archived: true })).toEqual([rna.id])
  await other.request('thread/unarchive', { threadId: rna.id })
  expect(query(home, 'state', 'SELECT archived, archived_at FROM threads WHERE id = ?', rna.id)).toEqual([
    { archived: 0, archived_at: null },
  ])
})

test('a thread must be loaded to run, and a resume keeps what it leaves out', async () => {
  const { thread, model, startRuntime } = await aSession({
    thread: { baseInstructions: 'Base.', developerInstructions: 'Old.' },
  })
  // The model is given with the turn and not with the thread, yet the thread has to keep it for
  // the resume below.
  await thread.run('Hello', { model: 'chosen-model' })
  const client = await startRuntime()
  const threadId = thread.id
  const notFound = { code: -32600, message: `thread not found: ${threadId}` }
  // The thread is stored, but this runtime has not loaded it, so sending to it fails as if it did
  // not exist.
  await expect(new TestThread(client, threadId).send('Hello')).rejects.toMatchObject(notFound)
  expect(await client.request('thread/unsubscribe', { threadId })).toEqual({ status: 'notLoaded' })

  // Names only the developer instructions. The base instructions and the model must come from what
  // was stored.
  const resumed = await client.request('thread/resume', { threadId, developerInstructions: 'New.' })
  expect(resumed.thread.turns).toMatchObject([{ items: [{ type: 'userMessage' }, { type: 'agentMessage' }] }])
  await new TestThread(client, threadId).run('Again')
  expect(model.lastRequest.body).toMatchObject({ model: 'chosen-model', instructions: 'Base.' })
  expect(textsOf(model.lastRequest, 'developer')[0]).toBe('New.')

  expect(await client.request('thread/loaded/list', {})).toEqual({ data: [threadId], nextCursor: null })
  // Its only subscriber leaves, so the thread is closed and no longer counts as loaded.
  expect(await client.request('thread/unsubscribe', { threadId })).toEqual({ status: 'unsubscribed' })
  expect(client.all('thread/closed')).toEqual([{ threadId }])
  expect(await client.request('thread/loaded/list', {})).toEqual({ data: [], nextCursor: null })
})

test('a thread is not deleted while it runs elsewhere, and afterwards no file of the home holds its words', async () => {
  const { client, thread, model, home, startRuntime } = await aSession()
  const other = await startRuntime(catalogue)
  const threadId = thread.id
  // The model never finishes its answer, which keeps the turn running while the other runtime
  // tries to delete.
  model.script(hang)
  const turnId = await thread.send('patient-4711')
  // The refusal rests on the shared database, as the turn runs in the first runtime and not in
  // this one.
  await expect(other.request('thread/delete', { threadId })).rejects.toThrow('still running')

  await client.request('turn/interrupt', { threadId, turnId })
  await other.request('thread/delete', { threadId })
  // The first runtime had the thread loaded and must notice as well that it is gone.
  await expect(thread.read()).rejects.toThrow(`thread not found: ${threadId}`)
  // Looks through the contents of each file in the home, database logs included, for the words of
  // the message.
  expect(Object.values(await folderContents(home)).filter(text => text.includes('patient-4711'))).toEqual([])
})

test('an old conversation is paged both ways and by turn, with cursors that outlast new items', async () => {
  const { home, folder, startRuntime } = await aWorkplace()
  const threadId = await writeOldConversation({ home, cwd: folder })
  const client = await startRuntime()
  // Asks for the latest turn alone and without its items, so that a long thread opens quickly.
  const initialTurnsPage = { limit: 1, sortDirection: 'desc', itemsView: 'notLoaded' } as const
  const resumed = await client.request('thread/resume', { threadId, excludeTurns: true, initialTurnsPage })
  const all = await client.history(threadId)
  expect(new Set(all.map(({ item }) => item.id)).size).toBe(5000)
  // The turns are left out altogether, not sent as an empty list, and the first page comes beside
  // the thread.
  expect(resumed.thread).not.toHaveProperty('turns')
  expect(resumed.initialTurnsPage?.data).toMatchObject([{ id: all.at(-1)?.turnId, status: 'completed' }])

  const newest = await client.request('thread/items/list', { threadId, limit: 30, sortDirection: 'desc' })
  // Adds items between two pages. With an offset for a cursor, the second page would repeat items
  // of the first.
  await new TestThread(client, threadId).run('One more')
  const older = await client.request('thread/items/list', {
    threadId,
    limit: 30,
    sortDirection: 'desc',
    cursor: newest.nextCursor,
  })
  // The history was read before the extra turn, so its last 60 items, newest first, are the two
  // pages together.
  expect([...newest.data, ...older.data]).toEqual(all.slice(-60).reverse())

  // The cursor was handed out before the extra turn and still leads to the second latest of the
  // old turns.
  const turns = await client.request('thread/turns/list', {
    threadId,
    ...initialTurnsPage,
    cursor: resumed.initialTurnsPage?.nextCursor,
  })
  const turnId = turns.data[0]?.id
  // The limit is exactly the number of items in the turn, and a page that ends with the last of
  // them has no next cursor.
  expect(
    await client.request('thread/items/list', { threadId, turnId, limit: itemsPerOldTurn, sortDirection: 'asc' }),
  ).toEqual({
    data: all.slice(-2 * itemsPerOldTurn, -itemsPerOldTurn),
    nextCursor: null,
  })
})
