/*
 * Checks the marks from both ends: through the store with a fake desktop, where marks are read,
 * changed and written, and directly on `reconcileCloudReadMarks`, where it matters which input
 * leaves the map alone and which marks are dropped for size.
 */
import { expect, test } from 'vitest'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../page.fixture.ts'
import {
  type CloudSession,
  type CloudWorkspace,
  reconcileCloudReadMarks,
  toCloudSidebarSession,
} from './cloud-read-marks.ts'
import { CloudReadMarksStore } from './cloud-read-marks-store.ts'
import { cloudReadMarksOf } from './use-cloud-read-marks.ts'

const target = { computerId: 'c1', projectId: 'p1', sessionId: 's1' }
const aSession = (fields?: Partial<CloudSession>) => ({
  id: 's1',
  project_id: 'p1',
  status: 'completed',
  updated_at: 10,
  ...fields,
})
const aComputer = (session: CloudSession, state = 'ready', id = 'c1'): CloudWorkspace => ({
  computer: { id, state },
  sessions: [session],
})

test('an outcome is unread until its own ticket comes back, and so is the next', async () => {
  const fake = new FakeDesktop()
  aPageOn(fake)
  // The stored stamp is a number where the schema wants a string, so this record is dropped on
  // reading and is missing from the final write.
  fake.answerKinds('vrd:business-draft', { read: () => ({ records: { broken: { stamp: 1 } } }), write: () => null })
  const store = new CloudReadMarksStore(fake.desktop, 1)
  const done = aSession()
  const isUnread = () => toCloudSidebarSession(aComputer(done), done, store.state).statusInfo?.unread
  const acknowledge = (ticket = store.ticket(target)) => ticket && store.acknowledge(ticket)

  // Comes before the marks are loaded, so it changes nothing yet; `retry` loads them and then
  // applies this remembered list.
  store.follow([aComputer(done)])
  await store.retry()
  const first = store.ticket(target)
  expect(isUnread()).toBe(true)
  acknowledge(first)
  expect(isUnread()).toBe(false)

  // The run sets the mark to active. The same finished state then counts as a new outcome although
  // its stamp is still 10, and raises the version from 1 to 2, so the first ticket no longer fits.
  store.follow([aComputer(aSession({ status: 'running' }))])
  store.follow([aComputer(done)])
  acknowledge(first)
  expect(isUnread()).toBe(true)
  await pass()
  expect(fake.askedKind('vrd:business-draft', 'write').at(-1)?.value).toEqual({
    version: 1,
    records: { '["c1","p1","s1"]': { stamp: '10', version: 2, active: false, read: false } },
  })
})

test('what was read before a restart is read wherever the session is listed first', async () => {
  const fake = new FakeDesktop()
  aPageOn(fake)
  const done = aSession()
  const unseen = reconcileCloudReadMarks({}, [aComputer(done)])
  const records = Object.fromEntries(Object.entries(unseen).map(([key, mark]) => [key, { ...mark, read: true }]))
  fake.answerKinds('vrd:business-draft', { read: () => ({ version: 1, records }) })
  cloudReadMarksOf(1)
  await pass()
  expect(toCloudSidebarSession(aComputer(done), done, cloudReadMarksOf(1).state).statusInfo?.unread).toBe(false)
})

test.for<[string, CloudWorkspace]>([
  ['an older state', aComputer(aSession({ updated_at: 9 }))],
  ['a computer that is not ready', aComputer(aSession({ updated_at: 11 }), 'stopped')],
  ['an outdated list', { ...aComputer(aSession({ updated_at: 11 })), statusFreshness: 'stale' }],
  ['an archived session', aComputer(aSession({ updated_at: 11, archived: true }))],
  ['a running session without a mark', aComputer(aSession({ id: 's2', status: 'running' }))],
])('%s changes no mark', ([, workspace]) => {
  const marks = reconcileCloudReadMarks({}, [aComputer(aSession())])
  // `toBe` asks for the same object, since the store takes a new map as a reason to save.
  expect(reconcileCloudReadMarks(marks, [workspace])).toBe(marks)
})

test('marks that have grown too large lose those that a confirmed list lacks, and no others', () => {
  const mark = { stamp: '1', outcomeKey: 'x'.repeat(2000), version: 1, active: false, read: true }
  // 600 marks with 2000 characters each come to about 1.2 million characters, which brings the map
  // over the draft limit.
  const gone = Array.from({ length: 600 }, (_, index) => [`["c1","p1","old${index}"]`, mark])
  const marks = { ...Object.fromEntries(gone), '["c2","p1","old"]': mark }
  // The unmarked session on `c1` is needed to cause a change, without which the size isn't looked
  // at. `c2` is stopped, so its old mark stays though the list lacks it.
  const workspaces = [aComputer(aSession()), aComputer(aSession(), 'stopped', 'c2')]
  expect(Object.keys(reconcileCloudReadMarks(marks, workspaces))).toEqual(['["c2","p1","old"]', '["c1","p1","s1"]'])
})
