/*
 * Checks that refreshing the quick sidebar settles a cloud change whose outcome was unknown. A
 * scripted page starts with a saved rename and a receipt that says `uncertain`; the receipt then
 * changes, and the refresh has to ask for it again and drop the draft.
 */
import { expect, test } from 'vitest'
import { started } from '../../account/scripted-service.fixture.ts'
import { pass } from '../../base/page.fixture.ts'
import { aCloudPage, aCloudProject, aWorkspace, computerId } from '../../remote/cloud.fixture.ts'
import { QuickSidebarStore } from './quick-sidebar-store.ts'
import { SidebarPreferencesStore } from './sidebar-preferences-store.ts'

test('a refresh asks again what became of a cloud change in doubt, which keeps every other from being made', async () => {
  const id = '00000000-0000-4000-8000-000000000001'
  const target = { computerId, projectId: 'p1' }
  const rename = { id, target, kind: 'project.update', expectedRevision: 0, patch: { name: '常氧' } }
  // Both receipts are for the same operation and computer and differ only in their status.
  const aReceipt = (status: string) => ({ operation_id: id, computer_id: computerId, status, result: {} })
  const workspace = aWorkspace({ projects: [aCloudProject({ revision: 1 })] })
  const answers = { [`GET /operations/${id}`]: aReceipt('uncertain'), 'GET /workspace': workspace }
  const page = aCloudPage(answers, { 'cloud-sidebar-operation-v1': rename })
  const { desktop } = page.fake
  const preferences = new SidebarPreferencesStore(desktop, 1)
  const sidebar = started(new QuickSidebarStore({ desktop, revision: 1, preferences, navigate: async () => true }))
  // Lets the first round of requests finish with the uncertain answer before the answer is
  // changed.
  await pass()

  page.answers[`GET /operations/${id}`] = aReceipt('applied')
  await sidebar.refresh()
  await pass()
  // The draft is what holds back other changes, so its absence shows that the operation was
  // settled.
  expect(page.drafts.has('cloud-sidebar-operation-v1')).toBe(false)
})
