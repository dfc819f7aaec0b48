/*
 * Feeds the validators of paths, cloud operations, shortcuts and preferences values at the edge of
 * what they accept. Each table row changes one thing against an otherwise valid value.
 */
import { expect, test } from 'vitest'
import {
  isRelativePathList,
  validateCloudSidebarOperation,
  validateSessionShortcuts,
  validateSidebarPreferences,
} from './index.ts'

// Each row is a list of arguments, so the last one passes the bare text 'a', which is no list at
// all.
test.each([[['/etc']], [['a/../b']], [['a//b']], [['.']], [['C:x']], [['a\\b']], [['a', 'a']], ['a']])(
  '%j is no list of relative paths',
  paths => {
    expect(isRelativePathList(paths)).toBe(false)
  },
)

const project = { computerId: 'c'.repeat(32), projectId: 'p' }
const session = { ...project, sessionId: 's' }

// `..a.csv` is valid because only a segment that is exactly `..` leads upwards.
test.each([
  [{ kind: 'session.files', target: session, paths: ['数据/..a.csv'] }, true],
  [{ kind: 'session.files', target: project, paths: [] }, false],
  [{ kind: 'session.create', target: session }, false],
  [{ kind: 'project.update', target: project, patch: { description: '' } }, true],
  [{ kind: 'project.update', target: project, patch: {} }, false],
  [{ kind: 'project.update', target: project, patch: { name: 'n', archived: true } }, false],
  [{ kind: 'project.restore', target: project }, true],
  [{ kind: 'project.archive', target: project, patch: { name: 'n' } }, false],
])('the cloud operation %j is valid: %s', (operation, valid) => {
  // The id and revision are filled in for every row. `session.create` has no use for the revision,
  // but unknown keys are let through there.
  expect(validateCloudSidebarOperation({ id: 'operation-0001', expectedRevision: 0, ...operation })).toBe(valid)
})

test('the maps of the sidebar are plain objects of bounded size', () => {
  const pins = [{ target: { sessionId: 's', projectId: null }, title: 't', projectName: 'p', location: 'l' }]
  const scroll = { projects: 0.5, recycle: 0 }
  // The same map serves as `seen` and as `recent`, so both validators are held to one verdict.
  const verdicts = (map: object) => [
    validateSessionShortcuts({ version: 1, pins, seen: map }),
    validateSidebarPreferences({ collapsed: { p: true }, expanded: {}, recent: map, scroll }),
  ]
  const entries = (length: number) => Object.fromEntries(Array.from({ length }, (_, index) => [index, 'x']))

  // 2000 entries are the most that a map may have. A list and a number as a value fail as well.
  expect(verdicts(entries(2000))).toEqual([true, true])
  for (const map of [entries(2001), ['x'], { a: 1 }]) expect(verdicts(map)).toEqual([false, false])
})
