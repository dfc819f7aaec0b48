/*
 * Checks how sessions are copied, archived, deleted and tied to files of their project. `aProject`
 * extends the workbench with `copy`, which starts a new operation unless it is given an id, and
 * `remove`, which archives before it deletes because only a session in the bin can be deleted.
 * `intercept` changes one method of the runtime client to produce lost or refused replies, while
 * other requests go through. The outcome is read from the session lists and from the account's
 * folder on disk.
 */
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { newId } from '../../../../lib/pure/clock.ts'
import { steps } from '../../../../tests/support/services.ts'
import { RuntimeClient, RuntimeRpcError } from '../../../agent/index.ts'
import { aStartedDesktop } from '../signed-in-desktop.fixture.ts'
import { aWorkbench, hasEnded, workbenchOf } from './workbench.fixture.ts'

/**
 * Sorted, so that these tests compare which sessions exist and not their order.
 */
const names = (rows: { name: string }[]) => rows.map(({ name }) => name).sort()

async function aProject() {
  const workbench = await aWorkbench()
  const { act, folder, projectId, revision } = workbench
  const root = join(folder, 'data/divur-accounts')
  const home = join(root, (await readdir(root))[0] ?? '')
  const copy = async (sourceSessionId: string, operationId = newId()) =>
    (await act('sessionFork', { operationId, sourceSessionId, projectId, revision })).sessionFork
  async function remove(id: string) {
    await act('sessionArchive', { id, archived: true, projectId })
    return act('sessionDelete', { id, projectId })
  }
  return { ...workbench, home, copy, remove }
}

/** Lets `replace` decide what becomes of each request of one method. Returns the function that ends this. */
function intercept(method: string, replace: (send: () => Promise<unknown>) => Promise<never>) {
  // Taken before the spy is in place; calling `this.request` from inside the spy would recurse
  // without end.
  const { request } = RuntimeClient.prototype
  const spy = vi.spyOn(RuntimeClient.prototype, 'request').mockImplementation(function (this: RuntimeClient, ...call) {
    const send = () => request.apply(this, call)
    return call[0] === method ? replace(send) : send()
  })
  onTestFinished(() => spy.mockRestore())
  return () => spy.mockRestore()
}

test('a copy has its source’s history, files and tools, and goes on by itself', async () => {
  const { act, view, write, until, finishTask, copy, services, home, project, projectId } = await aProject()
  const id = await finishTask('qPCR')
  await writeFile(join(project, 'ct.csv'), '')
  await act('topicFiles', { id, projectId, expectedRevision: 0, paths: ['ct.csv'] })
  const { sessionId: copyId = '', status } = await copy(id)
  // This call gets its own operation id, so it makes another copy, whose name ends in 2.
  await copy(id)
  expect(status).toBe('completed')
  expect(names((await view()).sessions)).toEqual(['qPCR', 'qPCR · 副本', 'qPCR · 副本 2'])

  const searchRecord = join(home, 'web-search-contracts', `${copyId}.txt`)
  // `rm` without `force` fails on a missing file, so this also proves that the copy had its
  // record. Opening the copy then has to write it again.
  await rm(searchRecord)
  const opened = await act('sessionOpen', { id: copyId, projectId })
  expect(opened).toMatchObject({ forkSource: { sessionId: id }, state: { items: [{ text: 'qPCR' }, { text: '好' }] } })
  expect(opened.sessions.find(row => row.id === copyId)?.topicFiles?.paths).toEqual(['ct.csv'])
  expect(await readdir(join(home, 'web-search-contracts'))).toContain(`${copyId}.txt`)

  services.model.next([steps.say('再好')])
  await write('继续')
  // Two items came with the copy, and the new message and its answer make four. The source must
  // still hold two.
  await until(seen => hasEnded(seen) && seen.state?.items.length === 4)
  expect((await act('sessionOpen', { id, projectId })).state?.items).toHaveLength(2)
})

test('a copy whose result was lost stays hidden through a restart, and is finished once', async () => {
  const { view, finishTask, copy, remove, shutdown, services, folder, projectId } = await aProject()
  const id = await finishTask('qPCR')
  // The request is really sent and only its answer is thrown away, so the runtime can have made
  // the copy although the caller sees an error.
  const restore = intercept('thread/fork', send => send().then(() => Promise.reject(new Error('lost'))))
  expect((await copy(id)).status).toBe('uncertain')
  expect((await view()).sessions).toMatchObject([{ id, forkOperation: { status: 'uncertain' } }])
  await expect(remove(id)).rejects.toMatchObject({ code: 'FORK_PENDING' })
  restore()
  await shutdown.shutdownServices()

  const restarted = await aStartedDesktop(services, folder)
  const { act } = workbenchOf(restarted)
  // `remove` archives before it deletes, so the session is taken back out of the bin here. The
  // list names the source alone, as the unconfirmed copy is still hidden.
  expect(names((await act('sessionArchive', { id, archived: false, projectId })).sessions)).toEqual(['qPCR'])
  const snapshot = await restarted.ask('vrd:snapshot')
  const revision = (snapshot.ok && snapshot.value.account.revision) || 0
  // The operation id is new, yet the pending copy is settled by it. A second copy would show up as
  // a third row.
  const { sessions } = await act('sessionFork', { operationId: newId(), sourceSessionId: id, projectId, revision })
  expect(names(sessions)).toEqual(['qPCR', 'qPCR · 副本'])
})

test('an attachment leaves the disk with the last session whose history holds it', async () => {
  const { act, view, write, until, copy, remove, services, home, projectId } = await aProject()
  const sessionId = (await view()).sessionId ?? ''
  await act('attachment', { sessionId, input: { name: 'ct.csv', bytes: new Uint8Array([49]) } })
  services.model.next([steps.say('好')])
  await write('qPCR')
  const id = (await until(hasEnded)).sessionId ?? ''
  const copyId = (await copy(id)).sessionId ?? ''
  const staged = async () => (await readdir(join(home, 'attachments'), { recursive: true })).length

  // Deletion needs both the project and a session that is in the bin: the first call leaves the
  // project out, and the second names a session that isn't archived.
  await expect(act('sessionDelete', { id })).rejects.toThrow('只能彻底删除当前项目回收站中的会话。')
  await expect(act('sessionDelete', { id, projectId })).rejects.toMatchObject({ code: 'INVALID_THREAD' })
  await remove(id)
  // The copy's history still holds the attachment, so the file must outlive the source. It goes
  // when the copy is removed too.
  expect(await staged()).toBeGreaterThan(0)
  expect((await act('sessionOpen', { id: copyId, projectId })).state?.items).toHaveLength(2)
  await remove(copyId)
  expect(await staged()).toBe(0)
  await expect(act('sessionOpen', { id, projectId, archived: true })).rejects.toMatchObject({ code: 'INVALID_THREAD' })
})

test('a session that the runtime won’t delete stays in the bin with its draft', async () => {
  const { act, finishTask, remove, projectId } = await aProject()
  const id = await finishTask('qPCR')
  await act('draft', { sessionId: id, text: '未写完' })
  // The error is thrown without sending anything. Archiving has gone through by then, so the
  // refused deletion leaves the session in the bin with its draft.
  intercept('thread/delete', () => Promise.reject(new RuntimeRpcError(-32600, 'Forked history still references it')))
  await expect(remove(id)).rejects.toMatchObject({ code: 'SESSION_HISTORY_REFERENCED' })
  expect((await act('sessionOpen', { id, projectId, archived: true })).draft.text).toBe('未写完')
})

test('archiving deletes a session in which nothing was written, and keeps one with a draft', async () => {
  const { act, view, copy, projectId, revision } = await aProject()
  const empty = (await view()).sessionId ?? ''
  await expect(copy(empty)).rejects.toMatchObject({ code: 'FORK_EMPTY' })
  await act('sessionArchive', { id: empty, archived: true })
  const id = (await act('sessionNew', {})).sessionId ?? ''
  // An unsent draft counts as content, so archiving keeps this session, whereas the empty one
  // before it was deleted outright and is absent from the bin.
  await act('draft', { sessionId: id, text: '未写完' })
  await act('sessionArchive', { id, archived: true })

  const bin = async () => (await act('sidebarSessions', { revision, projectId, archived: true })).sidebarPage.sessions
  expect(await bin()).toMatchObject([{ id }])
  await act('sessionDelete', { id, projectId })
  expect(await bin()).toEqual([])
})

test('related files are regular files of the project, set from the latest revision', async () => {
  const { act, view, project, projectId } = await aProject()
  const id = (await view()).sessionId ?? ''
  await mkdir(join(project, 'raw'))
  const relate = (paths: string[], expectedRevision = 0) =>
    act('topicFiles', { id, projectId, expectedRevision, paths })
  // A path that leaves the project and a folder inside it are refused with different messages.
  await expect(relate(['../data'])).rejects.toThrow('请选择最多 100 个不同的项目文件。')
  await expect(relate(['raw'])).rejects.toThrow('关联项必须是项目内的普通文件。')
  // No files have been related yet, so the revision is still 0, and expecting 1 is a conflict even
  // with an empty list.
  await expect(relate([], 1)).rejects.toMatchObject({ code: 'TOPIC_FILES_CONFLICT' })
})
