/*
 * Follows a stored record from its announcement through reading to clearing, then checks that
 * unusable ones vanish at the first read. `aPageOn` supplies the session storage and notes the
 * window events.
 */
import { expect, test } from 'vitest'
import type { FileDraftNavigation } from '../../../common/workbench/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn } from '../page.fixture.ts'
import {
  announceFileDraftNavigation,
  clearFileDraftNavigation,
  readFileDraftNavigation,
} from './file-draft-navigation.ts'

const key = 'vrd:file-draft-navigation'
const reference = { nodeId: 'a'.repeat(32), kind: 'file', path: '我的文件/counts.csv' } as const
const record: FileDraftNavigation = { revision: 1, sessionId: 's1', reference }

test('a record waits for its session, and a newer one survives the clearing of the older', () => {
  const { raised } = aPageOn(new FakeDesktop())
  announceFileDraftNavigation(record)
  expect(raised(key)).toHaveLength(1)
  // Null asks for the home page, which must get nothing and yet leave the record for s1 to read
  // next.
  expect(readFileDraftNavigation(1, null)).toBeNull()
  expect(readFileDraftNavigation(1, 's1')).toEqual(record)

  const newer = { ...record, sessionId: null }
  announceFileDraftNavigation(newer)
  // The storage now holds the text of `newer`, so the older record finds no match to remove.
  clearFileDraftNavigation(record)
  expect(readFileDraftNavigation(1, null)).toEqual(newer)
  clearFileDraftNavigation(newer)
  expect(sessionStorage.getItem(key)).toBeNull()
})

// JSON.stringify drops an undefined `sessionId`, so that row lacks the field, which differs from
// the null that means the home page.
test.each([
  ['no JSON', '{'],
  ['of another account', JSON.stringify({ ...record, revision: 0 })],
  ['without an addressee', JSON.stringify({ ...record, sessionId: undefined })],
  ['about no file', JSON.stringify({ ...record, reference: { ...reference, nodeId: 'A'.repeat(32) } })],
])('the first reader removes a record that is %s', (_, text) => {
  aPageOn(new FakeDesktop())
  sessionStorage.setItem(key, text)
  expect(readFileDraftNavigation(1, 'another')).toBeNull()
  expect(sessionStorage.getItem(key)).toBeNull()
})
