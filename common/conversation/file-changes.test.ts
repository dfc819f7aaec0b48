/*
 * Checks how a turn's file changes are grouped by path, summed up as one kind, resolved to the
 * path to open and written out as text. Small builders keep the cases down to kinds, paths and
 * statuses.
 */
import { expect, test } from 'vitest'
import type { FileChange } from '../runtime/index.ts'
import { anItem } from './conversation.fixture.ts'
import { collectFileChanges, fileChangePath, fileChangeText, summarizeFileChange } from './file-changes.ts'

const aChange = (type: FileChange['kind']['type'], path = 'a.R'): FileChange => ({ path, kind: { type }, diff: '+x' })
const aPatch = (id: string, changes: FileChange[], status = 'completed') =>
  anItem({ id, type: 'fileChange', status, fileChange: { changes } })
const move: FileChange = { path: 'old.R', kind: { type: 'update', move_path: 'new.R' }, diff: '' }

test('changes are grouped by path, and a repeated item counts once, in its first place', () => {
  const groups = collectFileChanges([
    aPatch('1', [aChange('add')], 'inProgress'),
    aPatch('2', [aChange('add', 'b.R'), aChange('update')]),
    aPatch('1', [aChange('add')]),
  ])
  // The later item `1` takes the slot of the earlier, so it has index 1 and the status
  // `completed`. Item `2` touches both files and stands in both groups.
  expect(groups.map(({ path, operations }) => [path, ...operations.map(o => `${o.index} ${o.item.status}`)])).toEqual([
    ['a.R', '1 completed', '2 completed'],
    ['b.R', '2 completed'],
  ])
})

// A delete and then an add leave a file that was there before, hence `update`. The failed row
// would come to `add` if its second step had completed.
test.each([
  ['add', 'update', 'completed', 'add'],
  ['delete', 'add', 'completed', 'update'],
  ['add', 'delete', 'completed', 'delete'],
  ['add', 'update', 'failed', 'update'],
] as const)('%s, then %s that is %s, comes to %s', (first, last, status, type) => {
  const groups = collectFileChanges([aPatch('1', [aChange(first)]), aPatch('2', [aChange(last)], status)])
  expect(groups.map(summarizeFileChange)).toEqual([{ type }])
})

test('a moved file opens in its new place, a deleted one nowhere', () => {
  expect([move, aChange('delete'), aChange('add')].map(fileChangePath)).toEqual(['new.R', undefined, 'a.R'])
})

test('the copied text names each change and says when it is cut', () => {
  // The move has an empty diff, so its block ends in a line break, and the separator adds two
  // more.
  expect(fileChangeText({ changes: [move, aChange('add')], truncated: true })).toBe(
    '重命名 old.R → new.R\n\n\n新增 a.R\n+x\n内容达到显示上限，差异不完整。',
  )
})
