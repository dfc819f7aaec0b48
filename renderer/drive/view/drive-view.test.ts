/*
 * Puts handwritten text into session storage, reads it back under account revision 2 and checks
 * what survives.
 */
import { expect, test } from 'vitest'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn } from '../../base/page.fixture.ts'
import { readDriveView } from './drive-view.ts'

const defaults = {
  scope: 'owned',
  path: [],
  recycled: false,
  selectedFile: null,
  previewNodeId: null,
  previewTabs: [],
  scroll: {},
}

function readStored(text: string) {
  aPageOn(new FakeDesktop())
  sessionStorage.setItem('vrd:library-view', text)
  return readDriveView(2)
}

// The third row has the matching revision, so there each field must fall back by itself: "Shared"
// with a capital isn't the scope "shared".
test.each([
  ['another account’s view', '{"accountRevision":1,"scope":"shared","path":[{"id":"F","name":"专利"}]}'],
  ['text that isn’t JSON', '{'],
  ['fields of the wrong type', '{"accountRevision":2,"scope":"Shared","path":{},"recycled":1,"selectedFile":7}'],
])('%s gives the defaults', (_, text) => {
  expect(readStored(text)).toEqual(defaults)
})

// Required fields decide whether an entry goes: F has no name and one tab has an unknown kind.
// Optional ones are only left out, as permission 3 is, and negative numbers are raised to 0.
test('a bad entry is dropped alone', () => {
  const tab = { id: 'a', name: 'a', kind: 'file' }
  const stored = {
    accountRevision: 2,
    path: [{ id: 'F' }, { id: 'G', name: 'G', permission: 3 }],
    previewTabs: [
      { ...tab, kind: 'link' },
      { ...tab, size_bytes: -1, acl_revision: 4 },
    ],
    scroll: { kept: { top: -5, left: 2 }, dropped: { top: 1, left: '2' } },
  }
  expect(readStored(JSON.stringify(stored))).toEqual({
    ...defaults,
    path: [{ id: 'G', name: 'G' }],
    previewTabs: [{ ...tab, parent_id: null, size_bytes: 0, updated_at: '' }],
    scroll: { kept: { top: 0, left: 2 } },
  })
})
