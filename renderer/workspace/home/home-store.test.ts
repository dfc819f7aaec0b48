/*
 * Checks how the home store sends, holds, retries, clears and restores a draft, against a fake
 * desktop. The setup gives a test an active, signed-in store with a written draft, and a desk
 * object that the fake's handlers read at the time of each call, so assigning to desk changes the
 * next answer. A lost connection is played by disconnecting the fake, and serving again restores
 * it. The last tests cover the attachment limits and the session count label, which need no store.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { type HomeSubmissionRecord, newComposerQueue } from '../../../common/workbench/index.ts'
import { aHomeView, aProject, aWorkbenchView } from '../../../common/workbench/workbench.fixture.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { announceFileDraftNavigation } from '../../base/index.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { ProjectList } from '../projects/project-list.ts'
import { fitsAttachmentLimits } from './home-state.ts'
import { HomeStore } from './home-store.ts'
import { sessionCountLabel } from './project-summaries.ts'

async function aHome() {
  const fake = new FakeDesktop()
  aPageOn(fake)
  const project = aProject()
  const desk = {
    snapshot: { ...aHomeView({ projects: [project], projectId: project.id }), composer: newComposerQueue() },
    records: new Map<string, HomeSubmissionRecord>(),
    status: 'accepted' as HomeSubmissionRecord['status'],
    refusal: undefined as DesktopError | undefined,
    /** The refusal comes once the submission is recorded. */
    recordsRefused: false,
  }
  // Kept as a function because tests call it again after a disconnect to bring the answers back.
  const serve = () =>
    fake.answerKinds('vrd:workbench', {
      homeSnapshot: () => desk.snapshot,
      homeOpen: () => aWorkbenchView(),
      // An unknown key gives an undefined submission, which is how the store learns that nothing
      // was recorded.
      homeReceipt: ({ key }) => ({ ...aHomeView(), homeSubmission: desk.records.get(key) }),
      homeSubmit: ({ key }) => {
        const homeSubmission = { key, sessionId: `for-${key}`, projectId: project.id, status: desk.status }
        // Recording comes before the throw, so with recordsRefused set a later receipt request
        // finds the key although the send failed.
        if (!desk.refusal || desk.recordsRefused) desk.records.set(key, homeSubmission)
        if (desk.refusal) throw desk.refusal
        return { ...aHomeView(), homeSubmission }
      },
    })
  serve()
  const navigation = { navigate: vi.fn(async () => true), confirmLeaveGuards: async () => true }
  // A second call makes another store on the same desktop, as when the page is built anew. A draft
  // that it shows must have outlived the first store.
  function open() {
    const home = new HomeStore({ desktop: fake.desktop, navigation, revision: 1 })
    const close = home.start()
    onTestFinished(() => {
      // Or the next test would find it.
      home.actions.dropDraft()
      close()
    })
    home.setActive(true)
    return { home, close }
  }
  const { home, close } = open()
  // Written before the sign-in, so the tests start from a draft that has already been through one.
  home.setText('比对这两条序列')
  home.setSignedIn(true)
  await pass()
  // One key for each attempt, in order. The number of keys counts attempts, and the number of
  // distinct keys counts submissions.
  const sentKeys = () => fake.askedKind('vrd:workbench', 'homeSubmit').map(({ key }) => key)
  return { fake, desk, home, open, close, navigation, serve, sentKeys }
}

// A null path stands for a dialog closed without a choice. Either way the focus must come back and
// the busy state must end.
test.each(['/projects/rna-seq', null])('after the folder dialog, which gave %s, the user types on', async path => {
  const { fake, home } = await aHome()
  fake.answer('vrd:choose-project-directory', () => path)
  await home.actions.newProject()
  expect(home.state).toMatchObject({ newProjectPath: path, focusRequests: 1, busy: false })
})

test('a project that is renamed in the sidebar has its new name here too', async () => {
  const { fake, desk, home } = await aHome()
  // Nothing is called on the home store here, so the new name has to reach it through what the two
  // stores share.
  new ProjectList(fake.desktop, 1).show(desk.snapshot.projects.map(project => ({ ...project, name: '肝癌' })))
  expect(home.state.projects).toMatchObject([{ name: '肝癌' }])
})

test('a double click sends one task, and the page moves on with an empty draft', async () => {
  const { home, navigation, sentKeys } = await aHome()
  // Neither send is awaited before the other starts, so the lock has to be in place before the
  // first one waits for the desktop.
  await Promise.all([home.actions.send(), home.actions.send()])
  expect(sentKeys()).toHaveLength(1)
  expect(navigation.navigate).toHaveBeenCalledExactlyOnceWith('/workspace')
  expect(home.state).toMatchObject({ text: '', submission: null, error: '' })
})

test('what was written is there again after the sign-in page, unless it has been submitted', async () => {
  const { fake, home, open, close } = await aHome()
  home.setSignedIn(false)
  // A send while signed out must leave the draft in place, so that the next store finds it after
  // the first is closed.
  await home.actions.send()
  close()
  const next = open()
  expect(next.home.state.text).toBe('比对这两条序列')

  next.home.setSignedIn(true)
  await pass()
  // The outcome of this send stays unknown. The text must still not return as a fresh draft, or
  // the same task could be submitted a second time under a new key.
  fake.disconnect('vrd:workbench')
  await next.home.actions.send()
  next.close()
  expect(open().home.state.text).toBe('')
})

test('a submission without an answer is held, and goes again under its key', async () => {
  const { fake, desk, home, serve, sentKeys } = await aHome()
  fake.disconnect('vrd:workbench')
  await home.actions.send()
  // A held submission locks the text, so this edit must have no effect: what is shown has to match
  // what goes out again.
  home.setText('改了')
  expect(home.state).toMatchObject({ text: '比对这两条序列', error: '提交回执未收到，请先核对本次提交。' })

  serve()
  // The lost send never reached the handler, so the desk has no record and a retry is allowed.
  await home.actions.reconcile()
  expect(home.state.error).toBe('未找到提交记录，可以重试本次提交。')
  await home.actions.send()
  // The desk holds one record after two attempts. Listing its key twice asserts that both attempts
  // carried that same key.
  expect(sentKeys()).toEqual([...desk.records.keys(), ...desk.records.keys()])
})

test('a task that the desktop has stored but not sent is never submitted again', async () => {
  const { desk, home, navigation, sentKeys } = await aHome()
  // The desktop answers with a record that is not accepted. The store must then hold it, and the
  // second send must not reach the desktop.
  desk.status = 'uncertain'
  await home.actions.send()
  await home.actions.send()
  expect(sentKeys()).toHaveLength(1)
  expect(navigation.navigate).not.toHaveBeenCalled()
})

test.each([
  ['MODEL_UNAVAILABLE', '当前模型暂不可用，请重新选择模型。'],
  ['INVALID_PATH', '项目目录不可用。'],
])('a refusal with %s unlocks the draft, and the next send is a new submission', async (code, message) => {
  const { desk, home, sentKeys } = await aHome()
  // This refusal leaves no record, so the submission is known not to exist. The draft can be
  // unlocked, and the next send gets a new key.
  desk.refusal = new DesktopError(code, message)
  await home.actions.send()
  expect(home.state).toMatchObject({ text: '比对这两条序列', submission: null, error: message })
  await home.actions.send()
  expect(new Set(sentKeys()).size).toBe(2)
})

test('a submission that failed once it was recorded is held', async () => {
  const { desk, home, sentKeys } = await aHome()
  desk.refusal = new DesktopError('DISK_FULL', '磁盘空间不足。')
  desk.recordsRefused = true
  await home.actions.send()
  await home.actions.send()
  // One distinct key allows both outcomes of the second send, a repeat under the old key or no
  // request, and rules out a new submission.
  expect(new Set(sentKeys()).size).toBe(1)
})

test('a read that failed is no longer told once the next one succeeds', async () => {
  const { fake, home, serve } = await aHome()
  fake.disconnect('vrd:workbench')
  // Setting the page active again makes the store read its snapshot anew, which is how this test
  // causes both the failure and the recovery.
  home.setActive(true)
  await pass()
  expect(home.state).toMatchObject({ loaded: false, error: '项目暂时无法读取，请重试。' })
  serve()
  home.setActive(true)
  await pass()
  expect(home.state).toMatchObject({ loaded: true, error: '' })
})

test('a draft whose project has gone is not sent into another', async () => {
  const { desk, home, sentKeys } = await aHome()
  // The desktop now names other as its current project. Since the draft has text, its own project
  // is looked up instead, is not found, and the id becomes null with an error.
  desk.snapshot = { ...desk.snapshot, projects: [aProject({ id: 'other' })], projectId: 'other' }
  await home.retry()
  await home.actions.send()
  expect(sentKeys()).toEqual([])
  expect(home.state).toMatchObject({ projectId: null, error: expect.stringContaining('项目已不可用') })

  // An explicit choice is what lifts the block, and the kept draft can then be sent.
  home.chooseProject('other')
  await home.actions.send()
  expect(sentKeys()).toHaveLength(1)
})

test('new defaults replace the permission, but not the model that the user chose', async () => {
  const { desk, home, fake } = await aHome()
  home.choose({ model: 'mine' })
  // The new defaults are full, high and usual. The model stays mine because a choice comes before
  // a default, the effort becomes high because none was chosen, and the changed permission has to
  // be confirmed again.
  desk.snapshot = { ...desk.snapshot, composer: newComposerQueue('full', 'high', 'usual') }
  await home.retry()
  await home.actions.send()
  expect(fake.askedKind('vrd:workbench', 'homeSubmit')).toMatchObject([
    { permission: 'full', permissionConfirmed: false, model: 'mine', effort: 'high' },
  ])
})

const driveFile = {
  revision: 1,
  sessionId: null,
  reference: { nodeId: 'a'.repeat(32), kind: 'file', path: '/数据/counts.csv' },
} as const

test('a file of the cloud drive waits while a submission is held', async () => {
  const { desk, home } = await aHome()
  // A failed status still comes with a record, so the submission is held and the draft stays
  // locked.
  desk.status = 'failed'
  await home.actions.send()
  announceFileDraftNavigation(driveFile)
  expect(home.state.text).not.toContain('云盘路径')
  // Clearing removes the held submission, and the waiting file reference then goes into the empty
  // draft.
  await home.clear()
  expect(home.state.text).toContain('云盘路径："/数据/counts.csv"')
})

test('it waits for room in a full draft too, and that notice can be closed', async () => {
  const { home } = await aHome()
  // Long enough that the file reference no longer fits behind it.
  home.setText('长'.repeat(50_000))
  announceFileDraftNavigation(driveFile)
  expect(home.state.error).toBe('加入文件引用后输入过长，请缩短草稿后重试。')
  // The reference is still waiting, but closing the notice must not bring the message straight
  // back.
  home.setError('')
  expect(home.state.error).toBe('')
  // The shorter text makes room, and the reference is added on a line of its own without being
  // announced again.
  home.setText('短')
  expect(home.state.text).toBe('短\n云盘路径："/数据/counts.csv"\n')
})

// Eight files of 5 MiB make 40 MiB and pass. Nine files of one byte fail by count, one file a byte
// over 20 MiB fails by its own size, and 40 MiB plus one byte fails by the total.
test.each([
  [Array(8).fill(5 * MiB), true],
  [Array(9).fill(1), false],
  [[20 * MiB + 1], false],
  [[20 * MiB, 20 * MiB, 1], false],
])('whether files of %j bytes may be attached', (sizes, fits) => {
  expect(fitsAttachmentLimits(sizes.map(size => ({ size })))).toBe(fits)
})

// Days are counted by the calendar: 23:00 on the 9th is only eight hours back but reads as
// yesterday. 25 February is 13 days back, so one full week; 11 February is 27 days, so three; at
// 28 days a date takes over, with the year when it differs. A time in the future reads as today.
test.each([
  ['2026-03-11T08:00', '今天'],
  ['2026-03-09T23:00', '昨天'],
  ['2026-02-25T12:00', '1 周前'],
  ['2026-02-11T12:00', '3 周前'],
  ['2026-02-10T12:00', '2/10'],
  ['2025-12-31T12:00', '2025/12/31'],
])('on the morning of 10 March, %s is %s', (time, label) => {
  // The summary holds seconds while getTime gives milliseconds, hence the division.
  const summary = { sessionCount: 2, lastActivityAt: new Date(time).getTime() / 1000 }
  expect(sessionCountLabel(summary, new Date('2026-03-10T07:00'))).toBe(`2 个会话 · ${label}`)
})
