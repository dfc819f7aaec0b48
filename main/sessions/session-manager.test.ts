/*
 * Drives a whole session manager through the window's actions and checks its answers against what
 * reached the scripted runtime. Each test builds its own manager with `aManager`. Where the order
 * of two operations matters, a runtime answer is held until the other one has happened, and
 * failures come from refusing the next request of a kind. `act('snapshot', {})` is the usual look
 * at the outcome, and after `manager.close()` it loads the account afresh, as a restart would.
 */
import { mkdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { expect, test, vi } from 'vitest'
import { DesktopError } from '../../common/errors/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { anExchange, aRuntimeItem, aRuntimeTurn } from '../../tests/support/scripted-runtime/index.ts'
import { aCommandApproval } from '../agent/connection/scripted-connection.fixture.ts'
import { addChild } from '../agent/sub-agents/family.fixture.ts'
import { aManager } from './session-manager.fixture.ts'

test('a file that is refused on the home page is named, the others are kept, and nothing is sent', async () => {
  const { act, runtime, projectId } = await aManager()
  // Refused and accepted files alternate, so stopping at the first refusal would show. `empty.txt`
  // has no bytes and `fake.png` holds a letter instead of an image, while `c.csv` comes after both
  // and must still be kept.
  const files = Object.entries({ 'empty.txt': '', 'a.csv': 'a', 'fake.png': 'b', 'c.csv': 'c' }).map(
    ([name, text]) => ({ name, bytes: Buffer.from(text) }),
  )
  const task = { key: newId(), revision: 1, projectId, text: '分析', files, permission: 'workspace' as const }
  expect((await act('homeSubmit', task)).homeSubmission).toMatchObject({
    status: 'failed',
    message: '附件必须是 20 MiB 以内的有效文件。（未添加：empty.txt、fake.png）',
  })
  expect((await act('snapshot', {})).draft).toMatchObject({
    text: '分析',
    attachments: [{ name: 'a.csv' }, { name: 'c.csv' }],
  })
  expect(runtime.requests('turn/start')).toEqual([])
})

test('the list has the session of a home submission that failed, and only those of its project', async () => {
  const { act, runtime, addSession, homeRoot } = await aManager()
  addSession('比较两组')
  await act('snapshot', {})
  // Added after the snapshot has loaded the account, so the submission names a project that was
  // not there at that time. Its root is `homeRoot` merely because that folder exists.
  const { id: projectId } = runtime.addProject({ name: 'mice', roots: [{ path: homeRoot }] })
  // No thread comes into being, so the runtime can't list this session and the row has to come
  // from the manager's own state.
  runtime.refuseNext('thread/start', 'broken')
  const task = { key: newId(), revision: 1, projectId, text: '分析', files: [], permission: 'workspace' as const }
  const { sessionId } = (await act('homeSubmit', task)).homeSubmission
  // `toMatchObject` also compares the lengths of arrays, so the session of `cells` must be absent.
  expect(await act('snapshot', {})).toMatchObject({ sessionId, sessions: [{ id: sessionId, projectId }] })
})

test("a home receipt and a pin still lead to their session after that has been sent and has its thread's id", async () => {
  const { act, write, projectId } = await aManager()
  // The empty file makes the submission fail, which leaves a session that has not been sent and
  // still has its first id.
  const files = [{ name: 'empty.txt', bytes: Buffer.alloc(0) }]
  const task = { key: newId(), revision: 1, projectId, text: '分析', files, permission: 'workspace' as const }
  const { sessionId: id } = (await act('homeSubmit', task)).homeSubmission
  const { state } = await write(id, '分析')
  // Moves the selection away, so that the old id has to lead back to the session. The same is done
  // before the second way of opening it.
  await act('sessionNew', {})
  expect((await act('homeOpen', { id, revision: 1 })).sessionId).toBe(state?.threadId)
  await act('sessionNew', {})
  expect((await act('sessionOpen', { id, projectId })).sessionId).toBe(state?.threadId)
})

test('what was asked of a new session while its first message was on its way is done to the session', async () => {
  const { act, write, projectId } = await aManager()
  const id = (await act('sessionNew', {})).sessionId ?? ''
  const { state } = await write(id, '分析')
  // `id` is still the one from before the thread started. This and the later actions use it on
  // purpose, and the answer shows the thread's id.
  const { sessions } = await act('sessionRename', { id, name: '低氧', projectId, revision: 1 })
  expect(sessions).toMatchObject([{ id: state?.threadId, name: '低氧' }])

  // Revision 0 means that no topic files were set before. The change makes it 1, which the next
  // answer must show on the same row as the pin.
  await act('topicFiles', { id, projectId, expectedRevision: 0, paths: [] })
  const pinned = await act('sessionPin', { id, pinned: true, projectId })
  expect(pinned.sessions).toMatchObject([{ pinned: true, topicFiles: { revision: 1 } }])
  const input = { name: 'counts.csv', bytes: new Uint8Array(1) }
  expect((await act('attachment', { sessionId: id, input })).draft.attachments).toMatchObject([{ name: 'counts.csv' }])
})

test('a new session whose first message failed is listed under its new id', async () => {
  const { runtime, act, write } = await aManager()
  const id = (await act('sessionNew', {})).sessionId ?? ''
  // `thread/start` still succeeds, so the session already has its thread's id when the turn is
  // refused.
  runtime.refuseNext('turn/start', 'broken')
  await expect(write(id, '分析')).rejects.toThrow()
  // The id is taken from the snapshot, because the one that `sessionNew` gave is no longer the
  // session's.
  const { sessionId, sessions } = await act('snapshot', {})
  expect(sessions).toMatchObject([{ id: sessionId, name: '分析' }])
})

test('the sessions are listed even if the end of a plan opened the selected one before the window asked', async () => {
  const { manager, act, addSession, projectId } = await aManager()
  const id = addSession('比较两组')
  await act('sessionOpen', { id, projectId })
  await manager.close()
  // Runs on the closed manager, so the session is opened again before any window has asked for the
  // list. The snapshot must then read the list and not take the open session as a sign that it was
  // read.
  await manager.stopLocalPlan(id)
  expect(await act('snapshot', {})).toMatchObject({ sessionId: id, sessions: [{ id }] })
})

test('a thread that a kill kept from its session is not listed as a second one', async () => {
  const { act, runtime, addSession, projectId, folder } = await aManager()
  const named = addSession('比较两组')
  // It has neither a name nor turns, like a thread whose start was never noted down with its
  // session.
  runtime.addThread({ projectId, cwd: folder })
  const { sessions } = await act('snapshot', {})
  // The sidebar keeps pages of its own, so the rule is checked there as well as in the main list.
  const { sidebarPage } = await act('sidebarSessions', { revision: 1, projectId, archived: false })
  expect(sessions).toMatchObject([{ id: named }])
  expect(sidebarPage.sessions).toMatchObject([{ id: named }])
})

test('the home page reads no further for a pinned session that is in the bin', async () => {
  const { act, runtime, addSession, projectId, homeRoot } = await aManager({
    state: () => ({ pins: { binned: true } }),
  })
  const database = new DatabaseSync(join(homeRoot, 'alice/state_5.sqlite'))
  // Stands in for the runtime's own table of threads, in which the pinned session is marked as
  // archived. That is how the manager can know that no page will bring it.
  database.exec(`CREATE TABLE threads AS SELECT 'binned' AS id, 1 AS archived, '${projectId}' AS project_id`)
  database.close()
  for (let count = 0; count < 60; count++) addSession('qPCR')
  expect((await act('homeRecent', { projectId })).sessions).toHaveLength(3)
  // A request with a cursor asks for a further page. A search for the pin would go on through the
  // 60 sessions, though three are enough for the home page.
  expect(runtime.requests('thread/list').filter(({ cursor }) => cursor)).toEqual([])
})

test('nothing else opens by itself in place of a session that was archived, even if the list heard of it first', async () => {
  const { manager, runtime, act, addSession, projectId, homeRoot } = await aManager()
  const [id] = [addSession('archived'), addSession('other')]
  await act('sessionOpen', { id, projectId })
  // Holding the answer leaves the archiving half done. The database then already says archived,
  // while the action that should clear the selection is still waiting.
  const move = runtime.holdNextAnswer('thread/archive')
  const archiving = act('sessionArchive', { id, archived: true, projectId })
  await move.arrived
  const database = new DatabaseSync(join(homeRoot, 'alice/state_5.sqlite'))
  database.exec(`CREATE TABLE threads AS SELECT '${id}' AS id, 1 AS archived, '${projectId}' AS project_id`)
  database.close()
  // Called before the release, so that the session is found to be gone before its archiving has
  // finished.
  await manager.agentAttention()
  move.release()
  await archiving
  // `sessionId` must be null: `other` is listed but was not chosen by the user.
  expect(await act('snapshot', {})).toMatchObject({ sessionId: null, sessions: [{ name: 'other' }] })
})

test('nor in place of an empty one, which is deleted', async () => {
  const { act, addSession, projectId } = await aManager()
  addSession('other')
  // Nothing is ever written in this session, so there is no thread to archive and the draft itself
  // goes.
  const { sessionId } = await act('sessionNew', {})
  await act('sessionArchive', { id: sessionId ?? '', archived: true, projectId })
  expect(await act('snapshot', {})).toMatchObject({ sessionId: null, sessions: [{ name: 'other' }] })
})

test('what a session in the bin never sent does not keep its project from being archived', async () => {
  const { runtime, act, write, projectId } = await aManager()
  const id = (await act('sessionNew', {})).sessionId ?? ''
  runtime.refuseNext('thread/start', 'broken')
  await expect(write(id, '分析')).rejects.toThrow()
  const archiveProject = () => act('projectUpdate', { id: projectId, archived: true })
  // Shows first that the unsent message does block the project. Otherwise the success after the
  // session is archived would prove nothing.
  await expect(archiveProject()).rejects.toMatchObject({ code: 'PROJECT_BUSY' })
  await act('sessionArchive', { id, archived: true, projectId })
  await archiveProject()
})

test('whoever lists the sessions hears that the news of one have been seen', async () => {
  const { manager, runtime, act, startTask } = await aManager()
  const { threadId } = await startTask('比较两组')
  runtime.endTurn(threadId)
  const newsId = async () => (await act('snapshot', {})).sessions.find(({ id }) => id === threadId)?.attentionId
  // The end of the turn reaches the manager in its own time, so the id is polled for.
  await expect.poll(newsId).toBeDefined()
  // Attached only now, so that changes from the turn itself are not counted.
  const onChange = vi.fn()
  manager.events.on('change', onChange)
  await act('sessionSeen', { id: threadId, completionId: (await newsId()) ?? '' })
  expect(onChange).toHaveBeenCalled()
  expect(await newsId()).toBeUndefined()
})

test('a list that was being read when the browser opened its session elsewhere is not shown there', async () => {
  const { manager, runtime, act, addSession, projectId, homeRoot } = await aManager()
  addSession('here')
  const { id } = runtime.addProject({ name: 'mice', roots: [{ path: homeRoot }] })
  const task = runtime.addThread({ name: 'there', projectId: id, cwd: homeRoot }).id
  await act('projectSelect', { id })
  await act('projectSelect', { id: projectId })
  // The list of `cells` is on its way when the browser task moves the selection to `mice`. Its
  // late answer holds `here` and must be dropped.
  const page = runtime.holdNextAnswer('thread/list')
  const listing = act('sessions', {})
  await page.arrived
  await manager.openBrowserTask('alice', task)
  page.release()
  // The listing that was asked for `cells` resolves with the state as it is now, and so with the
  // row of `mice`.
  expect((await listing).sessions).toMatchObject([{ id: task }])
})

test('a steer that a kill has lost does not keep the model of its session for good', async () => {
  const { manager, act, startTask } = await aManager()
  const { threadId, turnId } = await startTask('first')
  const pendingSteer = { turnId, sentAt: 0, status: 'uncertain' as const, images: [] }
  // Puts the steer straight into the state in memory. Were there no entry for the thread, the
  // object would go into a throwaway `{}`, and the next expectation would fail.
  Object.assign(manager.context.data.userMessages[threadId] ?? {}, {
    lost: { text: '', attachments: [], pendingSteer },
  })
  expect(await act('snapshot', {})).toMatchObject({ hasUnresolvedSteer: true })
  // The steer is unresolved while its turn may still answer. After the account has been loaded
  // again it must no longer count, though the session stays selected.
  await manager.close()
  expect(await act('snapshot', {})).toMatchObject({ hasUnresolvedSteer: false, sessionId: threadId })
})

test('for the folder of an archived project the user is told to restore that, not to choose one', async () => {
  const { act, projectId, folder: path } = await aManager()
  await act('projectUpdate', { id: projectId, archived: true })
  const task = { key: newId(), revision: 1, projectId: null, path, text: '分析', files: [] }
  const refusal = { code: 'PROJECT_ARCHIVED' }
  // The path belongs to a project that exists but is archived, so neither way of naming a bare
  // folder may make a second project of it.
  await expect(act('projectCreate', { path, key: newId() })).rejects.toMatchObject(refusal)
  await expect(act('homeSubmit', { ...task, permission: 'workspace' })).rejects.toMatchObject(refusal)
})

test("a session's name doesn't end in half a character", async () => {
  const { runtime, startTask } = await aManager()
  // The emoji takes two UTF-16 units, numbers 60 and 61. A cut after 60 would keep half of it, so
  // the name has to end after the 59 letters.
  await startTask(`${'a'.repeat(59)}🧬`)
  expect(runtime.requests('thread/name/set')).toMatchObject([{ name: 'a'.repeat(59) }])
})

test('a recovery that a sign-out has cut short does not bar that of the next turn', async () => {
  const { manager, runtime, act, startTask, write } = await aManager()
  const recovery = async () => (await act('snapshot', {})).state?.recovery
  const { threadId } = await startTask('first')
  runtime.client.crash()
  await expect.poll(recovery).toMatchObject({ phase: 'waiting' })
  // Ends the first recovery while it is waiting. The turn then ends while the account is closed,
  // so its end is found only when the next snapshot loads the account.
  await manager.close(true)
  runtime.endTurn(threadId, { status: 'interrupted' })
  expect(await recovery()).toMatchObject({ phase: 'cancelled', stopConfirmed: true })

  const { state } = await write(threadId, 'second')
  runtime.client.crash()
  // The turn id tells the new recovery from the cancelled one, which would otherwise still stand
  // in its place.
  await expect.poll(recovery).toMatchObject({ phase: 'waiting', turnId: state?.turnId })
})

test('a conversation is there again after a recovery that could not check the sign-in', async () => {
  const refused = vi.fn()
  const authorize = async () => 'alice'
  const host = { authorize }
  // The wrapper looks `host.authorize` up at each call, so the test can swap it after the manager
  // has been built.
  const { runtime, act, startTask } = await aManager({ host: { authorize: () => host.authorize() } })
  await startTask('first')
  host.authorize = async () => {
    refused()
    throw new DesktopError('NETWORK_UNAVAILABLE', '')
  }
  runtime.client.crash()
  // Waits until the recovery has really met the refusal. Restoring the sign-in earlier could let
  // it pass without one.
  await expect.poll(() => refused.mock.calls).not.toEqual([])
  host.authorize = authorize
  await expect.poll(async () => (await act('snapshot', {})).state?.items).toMatchObject([{ text: 'first' }])
})

test('the folders of threads from before there were projects become projects, once', async () => {
  const { manager, runtime, act, folder } = await aManager({ state: () => ({ migrated: false, projectId: null }) })
  // `link` points to `mice`, and `gone` is never created.
  const [mice, link, gone] = ['mice', 'link', 'gone'].map(name => join(folder, '..', name)) as [string, string, string]
  await mkdir(mice)
  await symlink(mice, link)
  const threads = [{ cwd: mice }, { cwd: link, archived: true }, { cwd: gone }].map(it => runtime.addThread(it).id)

  const { projects, projectId } = await act('snapshot', {})
  // Four folders give three projects: `link` is the same real folder as `mice`, and `gone` gets a
  // project although it is missing from the disk.
  expect(projects.map(({ name }) => name)).toEqual(['cells', 'mice', 'gone'])
  expect(projectId).toBe(projects[0]?.id)
  // There is one import for each folder. The first carries both threads of `mice`, the archived
  // one included, and the second that of `gone`.
  expect(runtime.requests('project/import').map(it => it.threads)).toEqual([threads.slice(0, 2), threads.slice(2)])

  await manager.close()
  runtime.addThread({ cwd: join(folder, 'later') })
  // Still three, because the migration has been noted down and the thread in `later` comes after
  // it.
  expect((await act('snapshot', {})).projects).toHaveLength(3)
})

test("the memory follows the user's setting before a session's runtime starts", async () => {
  const { runtime, world, startTask } = await aManager()
  const access = { protocolVersion: 1, epoch: 0, enabled: true, readable: true, pendingActionId: null } as const
  const runtimesAtControl: number[] = []
  world.modelSettings.memories = {
    protocolVersion: 1,
    version: 2,
    extractModel: 'small',
    consolidationModel: 'large',
    consolidationEffort: 'low',
  }
  world.settings.longTermMemoryEnabled = false
  runtime.handlers['memory/access/read'] = () => access
  runtime.handlers['memory/control'] = () => {
    // Notes how many runtimes had been started when the memory was switched. The expected 1 is the
    // catalogue's, and the session's own makes it 2 afterwards.
    runtimesAtControl.push(runtime.clients.length)
    return { state: { ...access, enabled: false } }
  }
  await startTask('first')
  expect(runtime.requests('memory/control')).toMatchObject([{ operation: 'disable' }])
  expect(runtimesAtControl).toEqual([1])
  expect(runtime.clients.length).toBe(2)

  // If the access can't be read, it is unknown whether the setting holds, so the second task must
  // not start. The count of turns stays at 1.
  runtime.refuseNext('memory/access/read', 'broken')
  await expect(startTask('second')).rejects.toThrow()
  expect(runtime.requests('turn/start')).toHaveLength(1)
})

test("a sub-agent's older messages come page by page, each once", async () => {
  const { runtime, act, startTask } = await aManager()
  const { threadId: sessionId } = await startTask('root')
  const texts = Array.from({ length: 150 }, (_, index) => `step ${index}`)
  const items = texts.map(text => aRuntimeItem('agentMessage', { text, phase: 'commentary' }))
  addChild(runtime, sessionId, 'child', { turns: [anExchange('earlier'), aRuntimeTurn({ items })] })
  const child = { sessionId, threadId: 'child' }

  let { agentTree } = await act('agentView', { ...child, observed: true })
  expect(agentTree?.nodes).toMatchObject([{ hasMoreHistory: true }])
  // Each call fetches an older page until none is left. The parentheses are needed, since a
  // statement that begins with a brace would be read as a block.
  while (agentTree?.nodes[0]?.hasMoreHistory) ({ agentTree } = await act('agentHistory', child))
  // The full order is compared, so a message that is lost or repeated where two pages meet would
  // show: two texts of the exchange and then steps 0 to 149.
  expect(agentTree?.selectedState?.items.map(({ text }) => text)).toEqual(['earlier', 'Re: earlier', ...texts])
})

test.each(['completed', 'failed'] as const)(
  'a message that waits for a sub-agent which outlasts its %s turn goes when that ends',
  async status => {
    const { runtime, act, startTask, write } = await aManager()
    const { threadId: sessionId, turnId: rootTurnId } = await startTask('root')
    // The child's turn names the root's turn and is still running, so it outlasts the end of the
    // root.
    addChild(runtime, sessionId, 'child', { turns: [aRuntimeTurn({ status: 'inProgress', rootTurnId })] })
    await act('agentView', { sessionId, threadId: 'child', observed: true })
    await write(sessionId, '下一条')
    runtime.endTurn(sessionId, { status })
    const { composer } = await act('snapshot', {})
    // The message stays queued in both cases. Only the failed turn also pauses the composer.
    expect(composer).toMatchObject({
      items: [{ status: 'queued' }],
      paused: status === 'failed' ? '上次执行失败' : null,
    })
    // Lifts the pause that the failed turn has left, so that the child alone still holds the
    // message back.
    await act('composer', { sessionId, revision: composer.revision, operation: { type: 'resume' } })
    runtime.endTurn('child')
    // Two starts are the root's turn and the message that waited.
    await vi.waitFor(() => expect(runtime.requests('turn/start')).toHaveLength(2))
  },
)

test('an outage leaves running what the guard ends for an account that is signed out', async () => {
  const { manager, runtime, world, startTask } = await aManager()
  // Not awaited, because nobody answers it. The open approval keeps the session executing while
  // the guard runs.
  void runtime.ask('item/commandExecution/requestApproval', aCommandApproval(await startTask('first')))
  // From here every call that goes through `called` fails, as in an outage. The account key stays,
  // so nobody has been signed out.
  world.onCall = () => {
    throw new DesktopError('CONNECTION_RESET', '账户服务连接中断，请稍后重试。')
  }
  await expect(manager.guard()).rejects.toMatchObject({ code: 'CONNECTION_RESET' })
  world.onCall = () => {}
  await manager.guard()
  expect(manager.executingSessionIds()).toHaveLength(1)
  world.accountKey = ''
  await expect(manager.guard()).rejects.toMatchObject({ code: 'LOGIN_REQUIRED' })
  // Only the missing sign-in ends the connections. After the outage the session was still
  // executing.
  expect(runtime.clients.filter(({ connected }) => connected)).toEqual([])
})

test('a message that a stop has kept back says so, whatever the stop broke off', async () => {
  const { act, runtime, startTask, write } = await aManager()
  const { threadId: sessionId } = await startTask('第一条')
  await act('stop', { sessionId })
  // Stops the second message at the runtime's `initialize`, so that the next stop arrives before
  // there is a turn to interrupt.
  const readiness = runtime.holdNextAnswer('initialize')
  const sending = write(sessionId, '第二条')
  await readiness.arrived
  await act('stop', { sessionId })
  readiness.release()
  await expect(sending).rejects.toMatchObject({ code: 'TURN_STOPPED' })
  const error = '本次发送已停止，消息已保留。'
  // The pause and the message carry the same text, so the user reads about the stop and not about
  // the start that it broke off.
  expect((await act('snapshot', {})).composer).toMatchObject({ paused: error, items: [{ status: 'failed', error }] })
})
