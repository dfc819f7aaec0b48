/*
 * Exercises the lists of projects and sessions, with their drafts, views and attachments, through
 * requests to the workbench. `act` hands back the resulting view or throws, whereas `ask` returns
 * a reply with its code and message, so refusals are checked in both forms. `write` sends a
 * message and `until` waits for a view that fits; the model's answers are queued before the
 * message that uses them. Tests with a restart shut the first desktop down before another starts
 * on the same folder.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AppsLayout, WorkbenchRequest } from '../../../../common/workbench/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { processesNaming } from '../../../../tests/support/machine/processes.ts'
import { steps } from '../../../../tests/support/services.ts'
import { aStartedDesktop } from '../signed-in-desktop.fixture.ts'
import { aWorkbench, workbenchOf } from './workbench.fixture.ts'

const names = (rows: { name: string }[]) => rows.map(({ name }) => name)

/**
 * The name of the account's folder is not known beforehand, so the first entry is taken. This
 * holds as long as a single account has used the folder.
 */
async function homeIn(folder: string): Promise<string> {
  const root = join(folder, 'data/divur-accounts')
  return join(root, (await readdir(root))[0] ?? '')
}

test('a folder is one project, which can be renamed and moved', async () => {
  const { act, addProject, folder, project, projectId: id } = await aWorkbench()
  const again = await addProject(project)
  expect(again.projectId).toBe(id)
  expect(again.sessions.length).toBe(1)
  await addProject(join(folder, 'mice'))

  await act('projectUpdate', { id, name: '细胞', expectedRevision: 0 })
  // The first rename has moved the revision on from 0, so sending 0 again is stale and is refused.
  await expect(act('projectUpdate', { id, name: 'late', expectedRevision: 0 })).rejects.toThrow('项目已被修改')
  // A null `beforeId` means before nothing, so the project goes to the end.
  expect(names((await act('projectMove', { id, beforeId: null })).projects)).toEqual(['mice', '细胞'])
  expect(await act('projectSelect', { id })).toMatchObject({ sessionId: again.sessionId, state: { status: 'idle' } })
  await act('projectUpdate', { id, archived: true })
  expect(names((await act('homeSnapshot', {})).projects)).toEqual(['mice'])
})

test('a project is archived only when nothing of it runs or waits to be sent', async () => {
  const { act, write, until, addProject, services, folder, projectId: id } = await aWorkbench()
  const archive = (projectId = id) => act('projectUpdate', { id: projectId, archived: true })
  const busy = (message: string) => ({ code: 'PROJECT_BUSY', message })
  // The turn says one thing and then stays silent, so it still runs when the second message is
  // written, and that one has to queue.
  services.model.next([steps.say('一'), steps.silence()])
  await write('first')
  const sessionId = (await until(({ state }) => state?.items.at(-1)?.text === '一')).sessionId ?? ''
  await write('second')
  await expect(archive()).rejects.toMatchObject(busy('请先处理项目中的执行或等待输入。'))
  // Another project can be archived meanwhile: the check looks at one project and not at the whole
  // account.
  await archive((await addProject(join(folder, 'mice'))).projectId ?? '')

  // Stopping ends the turn but leaves `second` in the composer, and the refusal changes its
  // wording to match.
  await act('stop', { sessionId })
  await expect(archive()).rejects.toMatchObject(busy('请先处理项目中的待发送内容或等待输入。'))
  const { composer } = await act('sessionOpen', { id: sessionId, projectId: id })
  const operation = { type: 'remove' as const, id: composer.items[0]?.id ?? '' }
  // The removal names the composer's current revision, so the session is opened just before to
  // read it.
  await act('composer', { sessionId, revision: composer.revision, operation })
  await archive()
  expect((await act('homeSnapshot', {})).projects).toEqual([])
})

test('what the user has not seen is counted over all projects, also before the account is loaded', async () => {
  const { act, ask, view, write, until, finishTask, addProject, ...desktop } = await aWorkbench()
  const { services, folder, projectId } = desktop
  // Counts that a caller doesn't name are expected to be zero, so a stray failed or interrupted
  // session shows up too.
  const counts = (some: object) => ({ value: { waiting: 0, failed: 0, completed: 0, interrupted: 0, ...some } })
  const [seen, archived] = [await finishTask('seen'), await finishTask('archived'), await finishTask('unread')]
  // Being seen is recorded for one completion and not for the session as such, so the completion's
  // id has to be read first.
  const completionId = (await view()).sessions.find(({ id }) => id === seen)?.completionId ?? ''
  await act('sessionSeen', { id: seen, completionId })
  await act('sessionArchive', { id: archived, archived: true, projectId })
  // Adding a project also opens it, so the next task and the approval belong to `mice`.
  const mice = (await addProject(join(folder, 'mice'))).projectId ?? ''
  await finishTask('in another project')
  await act('sessionNew', {})
  services.model.next([steps.call('run_command', { command: 'true', outside_sandbox: true })])
  await write('asks')
  const sessionId = (await until(({ state }) => state?.approvals.length)).sessionId ?? ''
  // One approval waits, and two completions are unseen: `unread` in the first project and `in
  // another project` in `mice`. The seen and the archived session don't count, so the total is 1 +
  // 2 = 3.
  expect(await ask('vrd:agent-attention')).toMatchObject(counts({ total: 3, waiting: 1, completed: 2 }))

  await act('stop', { sessionId })
  await act('projectUpdate', { id: mice, archived: true })
  await desktop.shutdown.shutdownServices()
  const restarted = await aStartedDesktop(services, folder)
  // Archiving `mice` took its completion and its stopped session out of the count, which leaves
  // `unread` alone. The question comes straight after the start, before any view is asked for.
  expect(await restarted.ask('vrd:agent-attention')).toMatchObject(counts({ total: 1, completed: 1 }))
  expect(await processesNaming(folder)).toEqual([])
  await restarted.ask('vrd:logout')
  expect(await restarted.ask('vrd:agent-attention')).toMatchObject({ code: 'LOGIN_REQUIRED', message: '请先登录。' })
})

test('sessions are pinned, found, archived and restored in every list', async () => {
  const { act, ask, view, finishTask, projectId, revision } = await aWorkbench()
  const old = await finishTask('qPCR')
  const newer = await finishTask('ELISA')
  const sidebar = async (query = {}) =>
    (await act('sidebarSessions', { revision, projectId, archived: false, ...query })).sidebarPage

  await act('sessionPin', { id: old, pinned: true })
  await act('sessionRename', { id: newer, name: ' 酶联 ', projectId })
  // With pages of one row, the pinned session comes first although it is older, the cursor leads
  // to the second, and a null cursor marks the end.
  const first = await sidebar({ limit: 1 })
  const second = await sidebar({ limit: 1, cursor: first.nextCursor })
  expect(names(first.sessions)).toEqual(['qPCR'])
  expect(names(second.sessions)).toEqual(['酶联'])
  expect(second.nextCursor).toBeNull()
  // Spaces around the search text and its case make no difference.
  expect(names((await sidebar({ search: ' QPCR' })).sessions)).toEqual(['qPCR'])
  expect(names((await act('homeRecent', { projectId })).sessions)).toEqual(['qPCR', '酶联'])
  const { homeProjectSummaries } = await act('homeProjectSummaries', { revision })
  expect(homeProjectSummaries[projectId]).toMatchObject({ sessionCount: 2, runningCount: 0 })

  await act('sessionArchive', { id: newer, archived: true, projectId, revision })
  expect(await view()).toMatchObject({ sessionId: null, sessions: [{ id: old }] })
  expect(await ask('vrd:workbench-plan-options', { projectId })).toMatchObject({ value: { sessions: [{ id: old }] } })
  await expect(act('homeOpen', { id: newer, revision })).rejects.toThrow('会话或项目已不可用。')
  await expect(act('sessionOpen', { id: newer, projectId })).rejects.toThrow('会话所属项目或归档状态已变化。')
  // `archived: null` opens a session that is in the bin, where the same request without it was
  // just refused.
  const inBin = await act('sessionOpen', { id: newer, projectId, archived: null })
  expect(inBin).toMatchObject({ archived: true, state: { items: [{ text: 'ELISA' }, { text: '好' }] } })

  await act('sessionArchive', { id: newer, archived: false, projectId })
  const restored = await act('homeOpen', { id: newer, revision })
  // A restored session comes back with its composer paused, so queued messages wait until the user
  // has looked at them.
  expect(restored).toMatchObject({ archived: false, composer: { paused: '会话已恢复，请核对待发送消息后继续' } })
})

test('bad requests are refused in their own words, and the next one runs', async () => {
  const { ask, view, folder, projectId, revision } = await aWorkbench()
  const id = (await view()).sessionId
  // `constructor` is a name that plain objects inherit, so a lookup of the kind in such an object
  // must not take it for an operation.
  const cases: [request: object, message: string][] = [
    [{ kind: 7 }, '无效操作。'],
    [{ kind: 'constructor' }, '无效操作。'],
    [{ kind: 'projectCreate', path: folder, key: newId() }, '请通过目录选择器选择本地目录。'],
    [{ kind: 'homeSubmit', path: folder }, '请通过目录选择器选择本地目录。'],
    [{ kind: 'projectSelect', id: 'none' }, '项目不存在。'],
    [{ kind: 'sessionOpen', id: newId() }, '请从会话列表选择。'],
    [{ kind: 'sessionOpen', id: newId(), projectId }, '会话所属项目或归档状态已变化。'],
    [{ kind: 'homeOpen', id: newId(), revision }, '会话或项目已不可用。'],
    [{ kind: 'sessionRename', id, name: ' ' }, '请输入有效会话名称。'],
    [{ kind: 'sessionRename', id, name: 'a', revision: revision - 1 }, '账号已变更，请重新打开首页。'],
    [{ kind: 'homeProjectSummaries' }, '账号已变更，请重新打开首页。'],
    [{ kind: 'sidebarSessions', revision, projectId, archived: false, limit: 0 }, '项目会话查询无效。'],
    [{ kind: 'sidebarPreferences', revision, value: {} }, '侧栏偏好无效。'],
    [{ kind: 'historyJump', sessionId: 'other', id: 'a' }, '会话已切换。'],
  ]
  for (const [request, message] of cases) {
    expect(await ask('vrd:workbench', request as WorkbenchRequest), JSON.stringify(request)).toMatchObject({ message })
  }
  expect((await view()).sessionId).toBe(id)
})

test('drafts and views outlast a restart, and a state file that is damaged is left as it is', async () => {
  const { act, ask, view, services, folder, projectId, revision, shutdown } = await aWorkbench()
  const sessionId = (await view()).sessionId ?? ''
  const reference = { nodeId: 'a'.repeat(32), kind: 'file', path: '我的文件/a.csv' } as const
  // The same file is put into the draft twice, yet the text read after the restart holds its path
  // once.
  for (const _ of [1, 2]) await act('cloudFileDraft', { revision, reference })
  await ask('vrd:workbench-view-state', { revision, sessionId, patch: { turn: true } })
  // The duplicate and the unknown name are dropped, so of four entries `skills` and `plugins`
  // remain. The cast lets the bad list past the type check.
  const layout = { version: 1, apps: ['skills', 'skills', 'unknown', 'plugins'] } as AppsLayout
  await ask('vrd:apps-layout', { revision, projectId, layout })
  const tree = { expanded: { data: true }, selected: 'data', scrollTop: 4, hidden: false }
  await ask('vrd:file-tree-view', { projectId, view: tree })
  await shutdown.shutdownServices()

  const next = await aStartedDesktop(services, folder)
  const path = join(await homeIn(folder), 'desktop-state.encrypted')
  const sound = await readFile(path)
  // One byte less is enough to make the state unreadable. The view then fails, and comparing the
  // bytes shows that nothing was written over what might still be recovered.
  await writeFile(path, sound.subarray(0, -1))
  await expect(workbenchOf(next).view()).rejects.toThrow()
  expect(await readFile(path)).toEqual(sound.subarray(0, -1))

  // The desktop that has just failed reads the sound file without a restart, so the failure must
  // not be remembered.
  await writeFile(path, sound)
  const { draft } = await workbenchOf(next).view()
  expect(draft).toMatchObject({ text: '云盘路径："我的文件/a.csv"\n', expanded: { turn: true } })
  expect(await next.ask('vrd:file-tree-view', { projectId })).toMatchObject({ value: tree })
  const snapshot = await next.ask('vrd:snapshot')
  const layoutOf = (projectId: string | null) =>
    next.ask('vrd:apps-layout', { revision: Number(snapshot.ok && snapshot.value.account.revision), projectId })
  expect(await layoutOf(projectId)).toMatchObject({ value: { apps: ['skills', 'plugins'] } })
  // The layout belongs to one project, so it must not appear when no project is named.
  expect(await layoutOf(null)).toMatchObject({ value: { apps: [] } })
})

test('an attachment that leaves the draft leaves the disk', async () => {
  const { act, view, folder } = await aWorkbench()
  const sessionId = (await view()).sessionId ?? ''
  const staged = async () => readdir(join(await homeIn(folder), 'attachments'))
  const { draft } = await act('attachment', { sessionId, input: { name: 'a.txt', bytes: Buffer.from('a') } })
  // One attachment takes two entries on the disk, and its removal has to clear both.
  expect(await staged()).toHaveLength(2)
  await act('attachmentRemove', { sessionId, id: draft.attachments[0]?.id ?? '' })
  expect(await staged()).toEqual([])
})
