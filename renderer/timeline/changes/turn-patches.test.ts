/*
 * Checks how the added and deleted lines of a turn's patches are counted. The first table feeds
 * single diffs to `diffLineCounts`; the second feeds whole patch items to `summarizeTurnPatches`
 * and looks at the totals of each file. Both set real zeros apart from counts that can't be relied
 * on.
 */
import { expect, test } from 'vitest'
import { anItem } from '../../../common/conversation/conversation.fixture.ts'
import type { FileChange } from '../../../common/runtime/index.ts'
import { diffLineCounts } from './line-counts.ts'
import type { PatchItem } from './sub-agent-changes.ts'
import { summarizeTurnPatches } from './turn-patches.ts'

const update = { type: 'update' } as const

// The triple is added, deleted, partial. The numbers in a hunk's header bound what is read: `-1,2
// +1,3` is used up by ` a`, `+b` and ` c`, so a later `+d` isn't counted. A hunk that ends before
// its numbers are used up keeps its counts but is partial.
test.each<[string, FileChange['kind'], string, [number, number, boolean]]>([
  ['a whole hunk', update, '@@ -1,2 +1,4 @@\n a\n+b\n c\n+d\n', [2, 0, false]],
  ['a line after its hunk', update, '@@ -1,2 +1,3 @@\n a\n+b\n c\n+d', [1, 0, false]],
  [
    'lines that look like headers',
    update,
    '--- a\n+++ b\n@@ -1 +1 @@\n--- x\n\\ No newline at end of file\n+++ y',
    [1, 1, false],
  ],
  ['a hunk that ends early', update, '@@ -1,2 +1,2 @@\n-a\n@@ -9 +9 @@\n-b\n+c', [1, 2, true]],
  ['a strange line in a hunk', update, '@@ -1 +1 @@\n?\n+a', [0, 0, true]],
  ['no hunk', update, '', [0, 0, true]],
  ['a pure move', { type: 'update', move_path: '/b' }, ' ', [0, 0, false]],
  ['a move in words', update, '\nMoved to: /b\n', [0, 0, false]],
  ['a new file', { type: 'add' }, 'a\n\nb\n', [3, 0, false]],
  ['a deleted binary file', { type: 'delete' }, 'a\0b', [0, 0, true]],
])('the lines of %s', (_case, kind, diff, [added, deleted, partial]) => {
  expect(diffLineCounts({ path: '/a', kind, diff })).toEqual({ added, deleted, partial })
})

function aPatch(id: string, fields: Partial<PatchItem> = {}, diff = '@@ -1 +1 @@\n-a\n+b'): PatchItem {
  return {
    ...anItem({ id, type: 'fileChange', fileChange: { changes: [{ path: '/a', kind: update, diff }] } }),
    ...fields,
  }
}

// `toMatchObject` compares only the named fields, but the arrays must be equally long, so `[]`
// demands that no file is listed.
test.each<[string, PatchItem[], object[]]>([
  ['add up, a repeated item once', [aPatch('1'), aPatch('2'), aPatch('2')], [{ added: 2, partial: false }]],
  [
    'are in doubt after a failed change',
    [aPatch('1'), aPatch('2', { status: 'failed' })],
    [{ added: 1, partial: true }],
  ],
  ['are absent while nothing has completed', [aPatch('1', { status: 'inProgress' })], []],
  ['are unknown, not zero, for a broken diff', [aPatch('1', {}, '?')], [{ known: false }]],
  ['are unknown for a file to be reviewed', [aPatch('1', { summaryNeedsReview: true })], [{ added: 0, known: false }]],
])('a file’s totals %s', (_case, patches, files) => {
  expect(summarizeTurnPatches(patches).files).toMatchObject(files)
})
