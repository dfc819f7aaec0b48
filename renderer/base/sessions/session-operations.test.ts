/*
 * Checks the session operations against a fake desktop, with a real navigation and a real
 * shortcuts store. `someOperations` builds and starts them and returns ways to see what was asked
 * and which session was opened. Tests replace the desktop's answers midway to make one operation
 * fail first and then succeed.
 */
import { expect, onTestFinished, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import type { ForkStatus } from '../../../common/workbench/index.ts'
import { aSessionRow, aWorkbenchView } from '../../../common/workbench/workbench.fixture.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { createNavigation } from '../navigation/navigation.ts'
import { aPageOn, pass } from '../page.fixture.ts'
import { SessionOperations } from './session-operations.ts'
import { SessionShortcutsStore } from './session-shortcuts-store.ts'

const target = { projectId: 'p1', session: aSessionRow() }

/**
 * Each copy request takes the next outcome, and 'completed' when none is left: given 'uncertain'
 * alone, the first request stays unclear and the second one succeeds. The answer repeats the
 * operation id that it was asked with, which a retry depends on.
 */
function someOperations(...outcomes: ForkStatus[]) {
  const fake = new FakeDesktop()
  aPageOn(fake)
  fake.answerKinds('vrd:workbench', {
    sessionFork({ operationId, sourceSessionId, projectId }) {
      const status = outcomes.shift() ?? 'completed'
      const sessionFork = { operationId, sourceSessionId, projectId, name: '副本', sessionId: 'copy', status }
      return { ...aWorkbenchView(), sessionFork }
    },
  })
  const navigation = createNavigation('/home')
  const shortcuts = new SessionShortcutsStore(fake.desktop, 1)
  const operations = new SessionOperations({ desktop: fake.desktop, navigation, shortcuts, revision: 1 })
  const end = operations.start()
  onTestFinished(end)
  const opened = () => navigation.router.state.location.state?.workspaceRequest?.session?.id
  const operationIds = () => fake.askedKind('vrd:workbench', 'sessionFork').map(({ operationId }) => operationId)
  return { fake, navigation, operations, shortcuts, end, opened, operationIds }
}

test('a deleted session leaves the collapsed rail, and one that could not be deleted stays', async () => {
  const { fake, operations, shortcuts } = someOperations()
  const ids = { projectId: 'p1', sessionId: target.session.id }
  const pin = { target: ids, title: '比较两组', projectName: '肝脏', location: '本地' }
  fake.answerKinds('vrd:business-draft', { read: () => ({ version: 1, pins: [pin], seen: {} }), write: () => null })
  // Observing starts the read of the stored pins, and the pass below lets it arrive. Before that
  // `removePin` does nothing, and the test would prove nothing about the pin.
  onTestFinished(shortcuts.observe())
  await pass()
  operations.remove(target)
  fake.answerKinds('vrd:workbench', {
    sessionDelete() {
      throw new DesktopError('BUSY', '请先停止会话及其关联任务，再彻底删除。')
    },
  })
  // The name plays no part in a deletion. The refusal leaves the dialog in place, so the second
  // submit below needs no new `remove`.
  await operations.submitDialog('')
  expect(shortcuts.state.value.pins).toEqual([pin])
  fake.answerKinds('vrd:workbench', { sessionDelete: () => aWorkbenchView() })
  await operations.submitDialog('')
  expect(shortcuts.state.value.pins).toEqual([])
})

test('a double click and a retry after an unclear outcome are one copy, which then opens', async () => {
  const { operations, opened, operationIds } = someOperations('uncertain')
  // The first call enters the session in `pending` before it waits, so the second one returns
  // without a request.
  await Promise.all([operations.copy(target), operations.copy(target)])
  await operations.state.failure?.retry?.()
  await pass()
  // One request comes from the clicks and one from the retry; the single distinct id shows that
  // both mean the same copy.
  expect(operationIds().length).toBe(2)
  expect(new Set(operationIds()).size).toBe(1)
  expect(opened()).toBe('copy')
  expect(operations.state.failure).toBeNull()
})

test('a copy that failed offers no retry of that operation', async () => {
  const { operations } = someOperations('failed')
  await operations.copy(target)
  expect(operations.state).toMatchObject({ pending: [], failure: { retry: undefined } })
})

test.for(['the user has moved on', 'the account has changed'])('a copy is not opened when %s', async reason => {
  const { operations, navigation, end, opened } = someOperations()
  // `copy` runs up to its request before it returns, so it has already read the navigation counter
  // when the next line advances it or ends the store.
  const copying = operations.copy(target)
  if (reason === 'the user has moved on') navigation.advanceNavigationCounter()
  else end()
  await copying
  await pass()
  expect(opened()).toBeUndefined()
})

test('nothing is archived when a view refuses to be left', async () => {
  const { fake, operations, navigation } = someOperations()
  // The guard refuses, so `archive` must stop before it asks the desktop anything.
  navigation.registerLeaveGuard(() => false)
  await operations.archive(target)
  expect(fake.asked('vrd:workbench')).toEqual([])
})

test('the dialog stays open while its request runs, and with its failure', async () => {
  const { fake, operations } = someOperations()
  fake.refuse('vrd:workbench', 'BUSY', '请先停止该会话。')
  operations.remove(target)
  // Not awaited yet: the dialog is marked busy before the request is answered, and `closeDialog`
  // must meet it in that state.
  const deleting = operations.submitDialog('')
  operations.closeDialog()
  expect(operations.state.dialog?.busy).toBe(true)
  await deleting
  expect(operations.state.dialog).toMatchObject({ busy: false, error: '请先停止该会话。' })
})
