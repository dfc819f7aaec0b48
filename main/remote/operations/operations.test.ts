/*
 * Delivers remote operations to a host fixture and checks the receipts together with what the
 * agent, the queue and the project folder show afterwards. Two tables hold the refusals of a
 * desktop and of a cloud computer. The other tests follow single messages, projects and queues
 * through success, refusal and doubt. What happens after a receipt, such as the next turn
 * starting, is polled for, since the operation doesn't wait for it.
 */
import { mkdir, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aRecovery } from '../../../common/conversation/conversation.fixture.ts'
import type { RemoteWorkspaceOperation } from '../../../common/remote/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { aHost, cloud } from '../host.fixture.ts'

type Refusal = [change: Partial<RemoteWorkspaceOperation>, code: string]

const table = Buffer.from('a,b\n')
/**
 * Size and digest fit the bytes that the fixture's reader returns, so this reference is accepted
 * until a row changes one of its fields.
 */
const attachment = { id: 'upload', name: 'a.csv', size: table.length, sha256: sha256Hex(table) }
/**
 * The undefined `session_id` overrides that of the message it is spread over, because
 * `editProject` refuses an operation that names a session.
 */
const edit = { kind: 'project.update', session_id: undefined, expected_revision: 0, patch: { name: '新' } } as const

/**
 * Each row is spread over the same plain `session.send`, so it lists just the fields that bring
 * about the refusal. `constructor` stands for a kind that a careless lookup would find on the
 * prototype of the handler table.
 */
const onDesktop: Refusal[] = [
  [{ permission: 'full' }, 'CONFIRM_REQUIRED'],
  [{ permission: 'workspace', permission_confirmed: false }, 'INVALID_INPUT'],
  [{ text: '字'.repeat(12_001) }, 'INVALID_INPUT'],
  [{ text: ' ' }, 'INVALID_INPUT'],
  [{ effort: 'most' as never }, 'INVALID_INPUT'],
  [{ kind: 'constructor' as never }, 'INVALID_INPUT'],
  [{ attachments: [attachment] }, 'REMOTE_SCOPE'],
  [{ kind: 'session.create', max_concurrent_subagents: 5 }, 'INVALID_INPUT'],
  [edit, 'INVALID_INPUT'],
  [{ kind: 'session.files' }, 'REMOTE_SCOPE'],
  [{ kind: 'files.save', path: 'a', version: 'v', file_text: '' }, 'INVALID_INPUT'],
  [{ kind: 'queue.update' }, 'REMOTE_SCOPE'],
  [{ kind: 'queue.enqueue' }, 'QUEUE_LIMIT'],
  [{ kind: 'session.stop', turn_id: 'older' }, 'REMOTE_TURN_CHANGED'],
  [{ kind: 'session.approve', decision: 'accept' }, 'REMOTE_TURN_CHANGED'],
]

/**
 * The attachment rows fail at different points: the repeated reference at the limits, before any
 * fetch; the oversized one at the schema; and the wrong digest after its bytes have been read.
 * Revisions 7 and 99 stand for a client that has seen another state than the host's.
 */
const onCloud: Refusal[] = [
  [{ permission: 'full', permission_confirmed: true }, 'INVALID_INPUT'],
  [{ kind: 'session.create', max_concurrent_subagents: 21 }, 'INVALID_INPUT'],
  [{ ...edit, expected_revision: 7 }, 'PROJECT_REVISION_CONFLICT'],
  [{ ...edit, patch: { name: '' } }, 'INVALID_INPUT'],
  [{ attachments: [attachment, attachment] }, 'ATTACHMENT_LIMIT'],
  [{ attachments: [{ ...attachment, size: 20 * MiB + 1 }] }, 'INVALID_ATTACHMENT'],
  [{ attachments: [{ ...attachment, sha256: sha256Hex('other') }] }, 'INVALID_ATTACHMENT'],
  [{ kind: 'queue.update', queue_action: 'pause', expected_revision: 99 }, 'QUEUE_CHANGED'],
  [{ kind: 'session.files', expected_revision: 0, paths: ['gone.csv'] }, 'UNAVAILABLE'],
  [{ kind: 'files.save', path: 'gone.csv', version: 'v', file_text: '' }, 'UNAVAILABLE'],
  [{ kind: 'files.rename', path: 'gone.csv', target: 'new.csv' }, 'UNAVAILABLE'],
]

test.each([
  ['a desktop', {}, onDesktop],
  ['a cloud computer', cloud, onCloud],
])('what %s refuses changes nothing', async (_, scope, refusals) => {
  // All rows of a table share one host and one session, so the two checks after the loop cover the
  // whole table.
  const { deliver, addSession, runtime, turnsStarted } = await aHost(scope, async () => table)
  const send = { kind: 'session.send', session_id: addSession('旧'), text: '做' } as const
  for (const [change, code] of refusals) {
    const receipt = await deliver({ ...send, ...change })
    // The change serves as the failure message, to tell which row went wrong. It is cut to 200
    // characters because one row holds a text of 12,001.
    expect(receipt, JSON.stringify(change).slice(0, 200)).toMatchObject({ status: 'rejected', result: { code } })
  }
  expect(turnsStarted()).toBe(0)
  expect(runtime.requests('project/update')).toEqual([])
})

test("a message leaves the window's draft alone, has its own permission, and finds the session busy after", async () => {
  const { deliver, ask, act, addSession, projectId, runtime } = await aHost()
  const session_id = addSession('旧')
  await act('sessionOpen', { id: session_id, projectId })
  // This unfinished draft must come through the remote message unchanged, which the snapshot at
  // the end checks.
  await act('draft', { sessionId: session_id, text: '还没写完' })
  const send = { kind: 'session.send', session_id, text: '手机', permission: 'read_only', effort: 'high' } as const
  const { turn_id } = (await deliver({ ...send, operation_id: 'op' })).result

  // The agent gets an id derived from the operation's: `op` becomes `mobile-op`.
  expect(runtime.requests('turn/start')).toMatchObject([{ clientUserMessageId: 'mobile-op' }])
  expect(JSON.stringify(runtime.requests('turn/start'))).toMatch(/read.?only/i)
  expect(await ask({ session_id })).toMatchObject({
    status: 'running',
    turn_id,
    permission: 'read_only',
    effort: 'high',
  })
  // The first turn is still running, so `isBusy` refuses the same message before anything is
  // composed.
  expect((await deliver(send)).result.code).toBe('REMOTE_SESSION_BUSY')
  expect(await act('snapshot', {})).toMatchObject({ draft: { text: '还没写完' }, composer: { items: [] } })
})

test('a message that may have left is uncertain, and one that cannot have is rejected', async () => {
  const { deliver, addSession, runtime } = await aHost()
  const send = () => deliver({ kind: 'session.send', session_id: addSession('旧'), text: '做' })
  // An explicit refusal by the agent shows that the message wasn't taken, so the client may send
  // it again.
  runtime.refuseNext('turn/start', 'invalid input')
  expect((await send()).status).toBe('rejected')
  // Here the request goes out and its answer is lost. The turn may have started, so the receipt
  // mustn't say that it was refused.
  runtime.loseNextAnswer('turn/start')
  expect(await send()).toMatchObject({ status: 'uncertain', result: { code: 'REMOTE_UNCERTAIN' } })
})

test('a message whose file can’t be fetched has not left', async () => {
  const { deliver, addSession } = await aHost(cloud, () => Promise.reject(new TypeError('fetch failed')))
  const message = { session_id: addSession('旧'), text: '做', attachments: [attachment] }
  // Both kinds stage their files before they set `mayHaveEffect`, so a failed fetch is a refusal
  // for either.
  for (const kind of ['session.send', 'queue.enqueue'] as const) {
    expect(await deliver({ kind, ...message })).toMatchObject({
      status: 'rejected',
      result: { code: 'NETWORK_UNAVAILABLE' },
    })
  }
})

test('a new project takes no folder that is there already, unless it is told to', async () => {
  const { deliver, folder, projectId } = await aHost()
  await mkdir(join(folder, '剂量'))
  await deliver({ kind: 'project.create', operation_id: 'op', name: ' 剂量 ' })
  // The name loses its outer spaces, and the taken folder is avoided by a suffix of 8 hex digits
  // from the digest of the operation id.
  expect((await readdir(folder)).sort()).toEqual(['剂量', `剂量-${sha256Hex('op').slice(0, 8)}`])
  // With no directory to create, the workspace folder itself is used. It already belongs to a
  // project, so that project's id comes back and the new name is ignored.
  const reused = await deliver({ kind: 'project.create', name: '同一个', create_directory: false })
  expect(reused.result).toEqual({ project_id: projectId })
})

test("a project keeps a name that is too long for its folder's", async () => {
  const { deliver, catalog } = await aHost()
  // 100 of these characters take 300 bytes in UTF-8, more than the 255 that Linux file systems
  // commonly allow for a name. The project must keep the full name all the same, even when two
  // projects share it.
  const name = '长'.repeat(100)
  await deliver({ kind: 'project.create', name })
  await deliver({ kind: 'project.create', name })
  expect((await catalog('projects')).filter(project => project.name === name)).toHaveLength(2)
})

// On Linux `/proc` takes no new directories, even from root, which makes the failure dependable
// there.
test.runIf(process.platform === 'linux')('a project whose folder cannot be made is refused, not in doubt', async () => {
  const { deliver } = await aHost({ scope: 'account-projects', workspace: '' })
  const receipt = await deliver({ kind: 'project.create', name: '剂量', directory_path: '/proc' })
  expect(receipt).toMatchObject({ status: 'rejected', result: { directory_created: false } })
  expect(receipt.result.code).not.toBe('REMOTE_DIRECTORY')
})

test('a queued message with a file is edited, and follows the turn although no window shows its session', async () => {
  const { deliver, ask, startRemoteTask, runtime, turnsStarted } = await aHost(cloud, async () => table)
  const { session_id } = await startRemoteTask()
  await deliver({ kind: 'queue.enqueue', session_id, text: '旧话', attachments: [attachment] })
  // Reads the revision and the first item's id afresh for each call, because every accepted update
  // raises the revision and a stale one would be refused for that reason alone.
  async function update(change: Partial<RemoteWorkspaceOperation>) {
    const { composer } = await ask({ session_id })
    const seen = { expected_revision: composer?.revision, queue_item_id: composer?.items[0]?.id }
    return (await deliver({ kind: 'queue.update', session_id, ...seen, ...change })).result.code
  }
  expect(Object.values((await ask({ session_id })).composer?.attachmentSources ?? {})).toEqual([attachment])
  // The item is still `queued`, so there is no edit to cancel. The next call fails too, as the
  // agent's history doesn't hold a message that hasn't been sent.
  expect(await update({ queue_action: 'cancelEdit' })).toBe('QUEUE_CHANGED')
  expect(await update({ queue_action: 'resolveAccepted' })).toBe('QUEUE_UNCERTAIN')
  expect(await update({ queue_action: 'beginEdit' })).toBeUndefined()
  expect(await update({ queue_action: 'edit', text: '新话' })).toBeUndefined()

  // The end of the first turn lets the edited message go as turn 2. It must carry the new text and
  // still have its file, since an edit replaces nothing but the text.
  runtime.endTurn(session_id)
  await expect.poll(turnsStarted).toBe(2)
  await expect
    .poll(async () => (await ask({ session_id })).items.at(-1))
    .toMatchObject({ text: '新话', cloudAttachments: [attachment] })
})

// One turn has started before the stop. With an empty queue the next message lifts the pause and
// starts a second, so the count is 2. With a message waiting the queue stays paused and the count
// stays at 1.
test.each([
  ['nothing was waiting', [], 2],
  ['a message was waiting', ['旧话'], 1],
])('a message that is queued after a stop at which %s', async (_case, waiting, turns) => {
  const { deliver, ask, startRemoteTask, turnsStarted } = await aHost(cloud)
  const { session_id, turn_id } = await startRemoteTask()
  for (const text of waiting) await deliver({ kind: 'queue.enqueue', session_id, text })
  await deliver({ kind: 'session.stop', session_id, turn_id })
  await expect.poll(async () => (await ask({ session_id })).status).toBe('interrupted')
  await deliver({ kind: 'queue.enqueue', session_id, text: '新话' })
  await expect.poll(turnsStarted).toBe(turns)
  expect(Boolean((await ask({ session_id })).composer?.paused)).toBe(waiting.length > 0)
})

test('a queued message that never left goes once the queue is told to go on', async () => {
  const { manager, deliver, ask, startRemoteTask, runtime, turnsStarted } = await aHost(cloud)
  const { session_id } = await startRemoteTask()
  await deliver({ kind: 'queue.enqueue', session_id, text: '画图' })
  const queue = manager.context.data.composers[session_id]
  // Puts the items straight into the state of messages that failed before they were sent, without
  // needing a real failure.
  for (const item of queue?.items ?? []) {
    item.status = 'failed'
    item.error = '消息尚未发送'
  }
  runtime.endTurn(session_id)
  await expect.poll(async () => (await ask({ session_id })).status).toBe('completed')
  // A failed item isn't taken up when the turn ends, so the count is still 1 until `resume` makes
  // it `queued` again.
  expect(turnsStarted()).toBe(1)

  await deliver({ kind: 'queue.update', session_id, queue_action: 'resume', expected_revision: queue?.revision })
  await expect.poll(turnsStarted).toBe(2)
})

test('a session that is being recovered is busy, so that its client tries again', async () => {
  const { manager, deliver, ask, startRemoteTask, runtime } = await aHost(cloud)
  const { session_id } = await startRemoteTask()
  runtime.endTurn(session_id)
  await expect.poll(async () => (await ask({ session_id })).status).toBe('completed')
  // The turn is over and nothing is queued, so the recovery set here is what makes the session
  // busy.
  Object.assign(manager.context.runtimes.get(session_id)?.state ?? {}, { recovery: aRecovery() })
  const { result } = await deliver({ kind: 'session.send', session_id, text: '继续' })
  expect(result.code).toBe('REMOTE_SESSION_BUSY')
})
