/*
 * Checks where the workspace ends up when it starts with a jump in the session storage.
 * arrivingWith stores the jump, starts a page store and returns its state together with the open
 * session, the error and whether the entry is still stored. The first group covers jumps to a
 * plan's run, the others jumps to what a plan refers to.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createNavigation } from '../../base/navigation/navigation.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { FakeSessionManager } from '../workbench/session-manager.fixture.ts'
import { cloudPlaceOf } from './cloud-place.ts'
import { WorkspaceStore } from './workspace-store.ts'

async function arrivingWith(key: string, value: unknown) {
  const { fake } = new FakeSessionManager()
  aPageOn(fake)
  // A string is stored as it is, so '{' arrives as broken JSON. Anything else is serialized.
  sessionStorage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value))
  const navigation = createNavigation('/workspace')
  const page = new WorkspaceStore({ desktop: fake.desktop, navigation, accountRevision: 7 })
  onTestFinished(page.start())
  // Jumps are followed asynchronously, so the state is read only after this.
  await pass()
  const { selectedSession: session, state } = page.workbench
  return { ...page.state, session, error: state.error, stays: sessionStorage.getItem(key) !== null }
}

const target = { kind: 'desktop', target_id: 'node', project_id: 'p1' }
/**
 * The revision equals the account revision of the store above. With 6 instead of 7 the jump is
 * dropped and s1 stays open.
 */
const jump = { target, sessionId: 's2', revision: 7 }

test.each([
  [jump, { session: 's2', cloudTarget: null }],
  [{ ...jump, revision: 6 }, { session: 's1' }],
  [
    { ...jump, target: { ...target, kind: 'cloud_computer' } },
    { session: 's1', cloudTarget: { computerId: 'node', projectId: 'p1', sessionId: 's2' } },
  ],
  ['{', { error: '执行会话暂时无法打开，请刷新后重试。' }],
])('the jump to the run %j', async (value, shown) => {
  expect(await arrivingWith('vrd-plan-run-jump', value)).toMatchObject({ ...shown, stays: false })
})

// An association of another project, or of a kind that the workspace doesn't open, stays stored.
// One that was opened is removed, and so is an unreadable one.
test.each([
  [
    { kind: 'session', ref: 's3' },
    { session: 's3', stays: false },
  ],
  [
    { kind: 'local-file', path: 'a.csv' },
    { tab: 'files', fileRequest: { path: 'a.csv' }, stays: false },
  ],
  [
    { kind: 'local-file', path: 'a.csv', projectId: 'other' },
    { tab: 'chat', stays: true },
  ],
  [{ kind: 'cloud-file', ref: '7' }, { stays: true }],
  ['{', { stays: false }],
])('the jump to the association %j', async (value, shown) => {
  expect(await arrivingWith('vrd-plan-jump', value)).toMatchObject(shown)
})

test.each([
  { kind: 'session', ref: 's3' },
  { kind: 'local-file', path: 'a.csv' },
])('$kind comes into view, also where a cloud session or the computers were shown', async association => {
  // The place is kept per revision, so 7 has to match the store's, and it must be filled before
  // the store starts.
  Object.assign(cloudPlaceOf(7), { cloudTarget: { computerId: 'c', projectId: 'p' }, computerManager: {} })
  expect(await arrivingWith('vrd-plan-jump', association)).toMatchObject({ cloudTarget: null, computerManager: null })
})
