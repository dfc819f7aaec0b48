/*
 * Runs a started workspace store against a fake session manager and looks at two things: the state
 * of the stores, and what the desktop was asked and in which order. Each test builds its own
 * workspace. Where timing matters, `delay` holds one kind of answer back until the function it
 * returned is called, and `fail` makes one go wrong; `pass` lets the work that is under way move
 * on.
 */
import { describe, expect, onTestFinished, test } from 'vitest'
import { aConversation, anApproval } from '../../../common/conversation/conversation.fixture.ts'
import { localProjectKey } from '../../../common/projects/index.ts'
import { aProject } from '../../../common/workbench/workbench.fixture.ts'
import type { WorkspaceRequest } from '../../base/index.ts'
import { createNavigation } from '../../base/navigation/navigation.ts'
import { prepareTaskNavigation } from '../../base/navigation/task-navigation.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { ProjectList } from '../projects/project-list.ts'
import { FakeSessionManager } from '../workbench/session-manager.fixture.ts'
import { isConversationVisible } from './workspace-layout.ts'
import { WorkspaceStore } from './workspace-store.ts'

async function aWorkspace(firstRequest?: WorkspaceRequest) {
  const manager = new FakeSessionManager()
  const { fake } = manager
  aPageOn(fake)
  const navigation = createNavigation('/workspace')
  // As the sidebar of the page before would have left it.
  new ProjectList(fake.desktop, 7).show([aProject()])
  // The request is in the navigation before the store exists, so the start finds it waiting. The
  // `ask` below covers one that comes later.
  if (firstRequest) await navigation.navigate('/workspace', { state: { workspaceRequest: firstRequest } })
  const page = new WorkspaceStore({ desktop: fake.desktop, navigation, accountRevision: 7 })
  // `start` returns the function that ends the store, and the test runner calls it however the
  // test turns out.
  onTestFinished(page.start())
  await pass()
  return {
    manager,
    fake,
    navigation,
    page,
    workbench: page.workbench,
    // It returns the promise of the move, so a test can wait for it or let several overlap.
    open: (id: string) => page.moves.open('p1', { session: { id } }),
    ask: (workspaceRequest: WorkspaceRequest) =>
      navigation.navigate('/workspace', { state: { workspaceRequest } }).then(() => pass()),
    // An announcement makes the store read the view again, which the longer pass leaves time for.
    // Changes to `manager.fields` or `manager.selected` are announced this way.
    async announce() {
      manager.announce()
      await pass(80)
    },
  }
}

describe('moving', () => {
  test('of quick clicks on three sessions only the last is shown', async () => {
    const { manager, fake, workbench, open } = await aWorkspace()
    // Collects each selection that a subscriber gets to see, so that even a short flash of `s2`
    // would fail the test, and not just a wrong end.
    const shown = new Set<string | null>()
    workbench.subscribe(() => shown.add(workbench.selectedSession))
    // The answer for `s2` is held back, so that the other two clicks fall into the time when it is
    // still opening.
    const arrive = manager.delay('sessionOpen')
    void open('s2')
    await pass()
    const later = [open('s1'), open('s3')]
    arrive()
    await Promise.all(later)
    expect([...shown]).toEqual(['s1', 's3'])
    // The click on `s1` was overtaken by the one on `s3` before its turn came, so the desktop
    // never hears of it. The `s1` seen above is the session that was open from the start.
    expect(fake.askedKind('vrd:workbench', 'sessionOpen')).toMatchObject([{ id: 's2' }, { id: 's3', revision: 7 }])
  })

  test('a second click on a new session leaves what was typed for it since the first', async () => {
    const { manager, fake, page, workbench } = await aWorkspace()
    const arrive = manager.delay('sessionNew')
    const openNew = () => page.moves.open('p1', { newTopic: true })
    const opening = openNew()
    await pass()
    // Typed while the session is still opening. The second click must not put an empty draft in
    // its place.
    workbench.edit('你好')
    const again = openNew()
    arrive()
    await Promise.all([opening, again])
    expect(workbench.selectedSession).toBe('draft:new')
    expect(workbench.state.text).toBe('你好')
    await openNew()
    // Three calls make two requests, so one of them was served without asking the desktop again.
    expect(fake.askedKind('vrd:workbench', 'sessionNew')).toHaveLength(2)
  })

  test('a session that another page asks for is loaded first, not after the one that was open last', async () => {
    const request = { id: 'r1', projectKey: localProjectKey('p1'), session: { id: 's2' } }
    const { fake, workbench } = await aWorkspace(request)
    // The very first question to the workbench counts here: loading the last session before this
    // one would already be a failure, even if `s2` came up in the end.
    expect(fake.asked('vrd:workbench')[0]).toMatchObject({ kind: 'sessionOpen', id: 's2' })
    expect(workbench.selectedSession).toBe('s2')
  })

  test('a guard that refuses, or a draft that cannot be saved, keeps session and tab', async () => {
    const { manager, navigation, page, workbench, open } = await aWorkspace()
    page.selectTab('files')
    // While this guard refuses, the move to `s2` ends quietly and the preparation for it rejects.
    // `s1` is open already, so preparing for it leaves nothing and goes through.
    const removeGuard = navigation.registerLeaveGuard(() => false)
    await open('s2')
    await expect(prepareTaskNavigation('s2')).rejects.toThrow('NAVIGATION_CANCELLED')
    await prepareTaskNavigation('s1')
    removeGuard()

    // With the guard gone, it is the draft that holds the page: saving it fails, and the move
    // stops before the selection changes.
    workbench.edit('草稿')
    manager.fail('draft', new Error('lost'))
    await open('s2')
    expect(workbench.selectedSession).toBe('s1')
    expect(page.state.tab).toBe('files')
    expect(workbench.state.error).toBe('草稿尚未保存')
  })

  test('another session or page opens only when no request runs, and after the draft is saved', async () => {
    const { manager, navigation, workbench, open } = await aWorkspace()
    // A history request without an answer keeps the workbench busy during both attempts to leave.
    const arrive = manager.delay('historyMore')
    const loading = workbench.execute({ kind: 'historyMore', sessionId: 's1' })
    for (const leave of [() => open('s2'), () => navigation.navigate('/home')]) {
      // Cleared for each attempt, or the message of the first would make the second look right.
      workbench.setError('')
      await leave()
      expect(workbench.state.error).toBe('操作正在进行，请完成后再切换页面。')
      expect(navigation.router.state.location.pathname).toBe('/workspace')
    }
    arrive()
    await loading
    // The same way out is open once the request has ended, and the text must have reached the
    // desktop under `s1` by the time the navigation reports true.
    workbench.edit('草稿')
    expect(await navigation.navigate('/home')).toBe(true)
    expect(manager.drafts.s1).toBe('草稿')
  })

  test('a request waits for its project, and is handled once', async () => {
    const { manager, fake, page, ask, announce } = await aWorkspace()
    // `p2` isn't among the projects yet, so asking now changes nothing and the tab stays `chat`.
    const request = { id: 'r1', projectKey: localProjectKey('p2'), files: true } as const
    await ask(request)
    expect(page.state.tab).toBe('chat')
    manager.fields = { projects: [aProject(), aProject({ id: 'p2' })] }
    await announce()
    // The same id for the second time: the project was selected when it appeared in the view, and
    // there must still be just one `projectSelect`.
    await ask(request)
    expect(fake.askedKind('vrd:workbench', 'projectSelect')).toEqual([{ kind: 'projectSelect', id: 'p2' }])
    expect(page.state.tab).toBe('files')
  })

  test.each([
    ['s2', 's2'],
    ['gone', null],
  ])('the task %s, handed over from elsewhere, asks for the focus in %s', async (taskId, expected) => {
    const { manager, navigation, page } = await aWorkspace()
    // The desktop has `s2` selected in both cases. The focus is set only if the task that was
    // handed over is the one in the refreshed view: `s2` matches, `gone` doesn't and leaves null.
    manager.selected = 's2'
    sessionStorage.setItem('vrd-browser-open-task', taskId)
    sessionStorage.setItem('vrd-browser-open-target', 'chat')
    await navigation.navigate('/workspace')
    await pass()
    expect(page.state.focusSessionId).toEqual(expected)
    expect(sessionStorage.getItem('vrd-browser-open-task')).toBeNull()
  })
})

test('a task that is handed over while the view is being read still gets the focus', async () => {
  const { manager, navigation, page, announce } = await aWorkspace()
  // The announcement starts a read whose answer is held back, so the handover happens in the
  // middle of it. The store has to wait for a view that has `s2` before it compares the ids.
  const arrive = manager.delay('snapshot')
  await announce()
  manager.selected = 's2'
  sessionStorage.setItem('vrd-browser-open-task', 's2')
  sessionStorage.setItem('vrd-browser-open-target', 'chat')
  await navigation.navigate('/workspace')
  arrive()
  await pass()
  expect(page.state.focusSessionId).toBe('s2')
})

test('a view that the agent asks for takes the place of the computer manager, and not that of a project', async () => {
  const { page } = await aWorkspace()
  // `show` lets the computer manager go, because selecting a tab closes it, even when that tab is
  // the current one.
  page.showComputers()
  expect(page.show('chat')).toBe(true)
  expect(page.state.computerManager).toBeNull()
  // The manager is open with a null key too, since the state then holds an object. `show` refuses
  // before it touches the tab.
  page.showManager(null)
  expect(page.show('apps')).toBe(false)
  expect(page.state.tab).toBe('chat')
})

test('a file link opens the files tab, unless it leads out of the project', async () => {
  const { page, workbench } = await aWorkspace()
  page.openFile('/etc/hosts')
  expect(page.state.tab).toBe('chat')
  expect(workbench.state.error).toBe('此文件不在当前项目目录内，请先切换到对应项目。')
  // The root of the project is cut off, which leaves `results/volcano.svg`. The message from the
  // failed link must go as well, or it would stand above a file that did open.
  page.openFile('/projects/rna-seq/results/volcano.svg')
  expect(page.state).toMatchObject({ tab: 'files', fileRequest: { path: 'results/volcano.svg' } })
  expect(workbench.state.error).toBe('')
})

test('a link in a file opens in the task’s browser, and in the system’s while no session is open', async () => {
  const { manager, fake, page, announce } = await aWorkspace()
  await page.openLink('https://example.org/a', false)
  expect(page.state).toMatchObject({ tab: 'web', linkRequest: { taskId: 's1', url: 'https://example.org/a' } })
  // Both calls pass false for `external`, so it is the missing session alone that sends the second
  // link to the system's browser.
  manager.selected = null
  await announce()
  await page.openLink('https://example.org/b', false)
  expect(fake.asked('vrd:open-external-link')).toEqual(['https://example.org/b'])
})

test('the conversation stays in sight, also beside the apps, once a file that it names was opened', async () => {
  const { page } = await aWorkspace()
  // This path leads out of the project, so no file opens and the conversation isn't kept in sight
  // for it either.
  page.openMessageFile('../notes.md')
  expect(page.state.showConversation).toBe(false)
  page.openMessageFile('notes.md')
  // The flag was set by opening `notes.md` and has to survive the change of tab.
  page.selectTab('apps')
  expect(isConversationVisible(page.state)).toBe(true)
})

test('files are attached in turn up to the first that is too large, and a screenshot gets a name', async () => {
  const { fake, page, workbench } = await aWorkspace()
  // One byte over the limit: 20 × 1024 × 1024 is 20,971,520, and this file has 20,971,521.
  const large = new File([new Uint8Array(20 * 1024 * 1024 + 1)], 'reads.fastq')
  await page.attachments.add([new File(['png'], ''), large, new File(['a,b'], 'counts.csv')])
  expect(fake.askedKind('vrd:workbench', 'attachment').map(({ input }) => input.name)).toEqual(['截图.png'])
  // `counts.csv` is small enough, but it stands behind the refused file, so it is left out and
  // named as well. The screenshot before it stays attached.
  expect(workbench.state.error).toBe('附件最多 20 MiB（未添加：reads.fastq、counts.csv）')
  expect(page.attachments.state.uploading).toBe(false)
})

test('screenshots that are pasted while the first message is being sent wait for the next', async () => {
  const { manager, fake, page, workbench } = await aWorkspace()
  await workbench.execute({ kind: 'sessionNew' })
  // The first message is held while it is being sent, and both pastes fall into that time.
  const arrive = manager.delay('composer')
  const operation = { type: 'enqueue' } as const
  void workbench.execute({ kind: 'composer', sessionId: 'draft:new', revision: 0, operation })
  const added = ['gel.png', 'blot.png'].map(name => page.attachments.add([new File(['png'], name)]))
  await pass()
  arrive()
  await Promise.all(added)
  // By the time the uploads run, `draft:new` has become `thread`. Both must go to the new id, in
  // the order in which they were pasted.
  expect(fake.askedKind('vrd:workbench', 'attachment')).toMatchObject([
    { sessionId: 'thread', input: { name: 'gel.png' } },
    { sessionId: 'thread', input: { name: 'blot.png' } },
  ])
  expect(page.attachments.state.uploading).toBe(false)
})

test('a file that was refused is still named once what was pasted behind it is attached', async () => {
  const { fake, page, workbench } = await aWorkspace()
  const large = new File([new Uint8Array(20 * 1024 * 1024 + 1)], 'reads.fastq')
  // The first paste ends with a refusal, the second succeeds. Two uploads are expected,
  // `counts.csv` and `gel.png`, and the later success must not wipe out the message about
  // `reads.fastq`.
  const pastes = [[new File(['a,b'], 'counts.csv'), large], [new File(['png'], 'gel.png')]]
  await Promise.all(pastes.map(files => page.attachments.add(files)))
  expect(fake.askedKind('vrd:workbench', 'attachment')).toHaveLength(2)
  expect(workbench.state.error).toBe('附件最多 20 MiB（未添加：reads.fastq）')
})

test('a screenshot that is pasted behind a message for a new session isn’t lost while that opens', async () => {
  const { manager, fake, page, workbench } = await aWorkspace()
  const arrive = manager.delay('sessionNew')
  const opening = page.moves.open('p1', { newTopic: true })
  await pass()
  workbench.edit('你好')
  // The session isn't open yet, so this only notes that the text is to be sent. The paste that
  // follows has to wait behind it.
  workbench.sendOnceOpen()
  const added = page.attachments.add([new File(['png'], 'gel.png')])
  arrive()
  await Promise.all([opening, added])
  expect(manager.sent).toEqual(['你好'])
  // The message was sent first and turned the draft into `thread`, which is where the attachment
  // has to end up.
  expect(fake.askedKind('vrd:workbench', 'attachment')).toMatchObject([{ sessionId: 'thread' }])
})

describe('a typed answer', () => {
  const first = { sessionId: 's1', approvalId: 1 }
  // The same session with another approval. The tests also pair the first approval's id with `s2`,
  // so that both halves of the key are tried.
  const second = { sessionId: 's1', approvalId: 2 }

  // Types an answer for the first of two approvals. `sent` lists the answers of each `approve`
  // request in order, with undefined for one that carried none.
  async function aSecretTyped() {
    const workspace = await aWorkspace()
    workspace.manager.fields = { state: aConversation({ approvals: [anApproval({ id: 1 }), anApproval({ id: 2 })] }) }
    await workspace.announce()
    const answers = workspace.page.typedAnswers
    answers.type(first, 'token', 'secret')
    const sent = () => workspace.fake.askedKind('vrd:workbench', 'approve').map(({ input }) => input.answers)
    return { ...workspace, answers, sent }
  }

  test('reaches no other approval and no other session, and waits for the user’s return', async () => {
    const { answers, sent, open } = await aSecretTyped()
    await answers.decide(second, 'answer')
    await open('s2')
    await answers.decide({ ...first, sessionId: 's2' }, 'answer')
    await open('s1')
    await answers.decide(first, 'answer')
    // The second approval and the one in `s2` are sent with no answers, and only the return to the
    // first in `s1` finds the secret. After that success nothing typed is left.
    expect(sent()).toEqual([{}, {}, { token: 'secret' }])
    expect(answers.state.typed).toEqual([])
  })

  test('outlasts a failure, and is not sent with a refusal', async () => {
    const { manager, answers, sent } = await aSecretTyped()
    // The request fails, so the approval is still undecided and the secret must be there for
    // another try. The refusal itself carried no answers.
    manager.fail('approve', new Error('lost'))
    await answers.decide(first, 'decline')
    expect(sent()).toEqual([undefined])
    expect(answers.answersOf(first)).toEqual({ token: 'secret' })
  })

  test('goes with its approval, whose id may come again', async () => {
    const { manager, answers, announce } = await aSecretTyped()
    // Without these fields the approvals vanish from the view. A later approval with the id 1 in
    // this session must not find the old secret.
    manager.fields = {}
    await announce()
    expect(answers.answersOf(first)).toEqual({})
  })
})
