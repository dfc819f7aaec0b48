import { expect, onTestFinished, test } from 'vitest'
import type { ForkStatus } from '../../../common/workbench/index.ts'
import { aSessionRow, aWorkbenchView } from '../../../common/workbench/workbench.fixture.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { createNavigation } from '../navigation/navigation.ts'
import { aPageOn, pass } from '../page.fixture.ts'
import { SessionOperations } from './session-operations.ts'

const target = { projectId: 'p1', session: aSessionRow() }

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
  const operations = new SessionOperations({ desktop: fake.desktop, navigation, revision: 1 })
  const end = operations.start()
  onTestFinished(end)
  const opened = () => navigation.router.state.location.state?.workspaceRequest?.session?.id
  const operationIds = () => fake.askedKind('vrd:workbench', 'sessionFork').map(({ operationId }) => operationId)
  return { fake, navigation, operations, end, opened, operationIds }
}

test('a double click and a retry after an unclear outcome are one copy, which then opens', async () => {
  const { operations, opened, operationIds } = someOperations('uncertain')
  await Promise.all([operations.copy(target), operations.copy(target)])
  await operations.state.failure?.retry?.()
  await pass()
  expect([operationIds().length, new Set(operationIds()).size]).toEqual([2, 1])
  expect([opened(), operations.state.failure]).toEqual(['copy', null])
})

test('a copy that failed offers no retry of that operation', async () => {
  const { operations } = someOperations('failed')
  await operations.copy(target)
  expect(operations.state).toMatchObject({ pending: [], failure: { retry: undefined } })
})

test.for(['the user has moved on', 'the account has changed'])('a copy is not opened when %s', async reason => {
  const { operations, navigation, end, opened } = someOperations()
  const copying = operations.copy(target)
  if (reason === 'the user has moved on') navigation.advanceNavigationCounter()
  else end()
  await copying
  await pass()
  expect(opened()).toBeUndefined()
})

test('nothing is archived when a view refuses to be left', async () => {
  const { fake, operations, navigation } = someOperations()
  navigation.registerLeaveGuard(() => false)
  await operations.archive(target)
  expect(fake.asked('vrd:workbench')).toEqual([])
})

test('the dialog stays open while its request runs, and with its failure', async () => {
  const { fake, operations } = someOperations()
  fake.refuse('vrd:workbench', 'BUSY', '请先停止该会话。')
  operations.remove(target)
  const deleting = operations.submitDialog('')
  operations.closeDialog()
  expect(operations.state.dialog?.busy).toBe(true)
  await deleting
  expect(operations.state.dialog).toMatchObject({ busy: false, error: '请先停止该会话。' })
})
