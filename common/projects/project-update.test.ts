/*
 * Covers what `buildProjectUpdate` sends, when it raises the revision and what it refuses, all
 * against one project at revision 4 whose metadata also holds a foreign key.
 */
import { expect, test } from 'vitest'
import { buildProjectUpdate, projectRevisionOf } from './index.ts'

const project = { id: 'p', name: '实验', metadata: { 'vrd.projectRevision': '4', foreign: 'kept' } }

test('a patch becomes the parameters of the runtime', () => {
  expect(buildProjectUpdate(project, { expectedRevision: 4, name: ' 论文 ', description: 'a\nb' })).toEqual({
    projectId: 'p',
    name: '论文',
    metadata: { 'vrd.projectRevision': '5', 'vrd.description': 'a\nb', foreign: 'kept' },
  })
})

// The middle row changes nothing: the name is equal once trimmed, and a missing description or
// archived mark equals '' or false.
test.each([
  [{ pinned: true }, 4],
  [{ name: '实验 ', description: '', archived: false }, 4],
  [{ archived: true }, 5],
])('after %j the revision is %i', (patch, revision) => {
  expect(projectRevisionOf(buildProjectUpdate(project, patch))).toBe(revision)
})

// The empty name in the first row is invalid too, which shows that the conflict is reported first.
test.each([
  [{ expectedRevision: 3, name: '' }, 'PROJECT_REVISION_CONFLICT'],
  [{ name: 'a\nb' }, 'INVALID_INPUT'],
  [{ description: '\0' }, 'INVALID_INPUT'],
])('%j is refused with %s', (patch, code) => {
  expect(() => buildProjectUpdate(project, patch)).toThrow(expect.objectContaining({ code }))
})
