/*
 * Checks that moving a project to the front also changes the order the user made by hand. It runs
 * the real page, preferences and column stores against a fake desktop that remembers the project
 * organization.
 */
import { expect, onTestFinished, test } from 'vitest'
import { applyProjectOrganizationAction, emptyProjectOrganization } from '../../../common/projects/index.ts'
import { aProject } from '../../../common/workbench/workbench.fixture.ts'
import { createNavigation } from '../../base/navigation/navigation.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { WorkspaceStore } from '../page/workspace-store.ts'
import { FakeSessionManager } from '../workbench/session-manager.fixture.ts'
import { ColumnStore } from './column-store.ts'
import { SidebarPreferencesStore } from './sidebar-preferences-store.ts'

test('a project comes to the front of the order that the user has made in the manager, too', async () => {
  const manager = new FakeSessionManager()
  manager.fields = { projects: ['a', 'b', 'c'].map((id, position) => aProject({ id, position })) }
  const { fake } = manager
  aPageOn(fake)
  let stored = emptyProjectOrganization()
  // Each action is applied to the kept organization and the result returned, so the second move
  // builds on the first.
  fake.answer('vrd:project-organization', ({ action }) => {
    stored = applyProjectOrganizationAction(stored, action)
    return stored
  })
  const navigation = createNavigation('/workspace')
  const page = new WorkspaceStore({ desktop: fake.desktop, navigation, accountRevision: 1 })
  const preferences = new SidebarPreferencesStore(fake.desktop, 1)
  const column = new ColumnStore({ page, preferences, router: navigation.router })
  // `start` returns what ends the store, and that runs when the test is over.
  onTestFinished(page.start())
  onTestFinished(column.start())
  await pass()
  const { projects } = page
  const entry = (id: string) => projects.state.entries.filter(project => project.id === id)

  // Makes the order `b a c`. Without such a placement `moveToFront` would leave the manual order
  // alone.
  for (const { key } of entry('b')) await projects.moveBefore(key, entry('a')[0]?.key ?? '')
  for (const project of entry('c')) await column.moveToFront(project)
  // `c` has gone before `b`, the first of the manual order, and not merely before `a`, the first
  // by position.
  expect(projects.state.entries.map(({ id }) => id)).toEqual(['c', 'b', 'a'])
})
