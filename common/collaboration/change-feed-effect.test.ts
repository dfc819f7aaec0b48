/*
 * Checks what a page of changes does to the kept conversations that pass a filter: whether they
 * must be dropped, and which recalled messages have to go.
 */
import { expect, test } from 'vitest'
import type { BusinessChangePage } from '../account/index.ts'
import { type ConversationFilter, changeFeedEffect } from './index.ts'

/** Each change is written as `type id kind message`. */
function aPage(changes: string[], reset_required = false): BusinessChangePage {
  const items = changes.map(change => {
    // A change of three words leaves `message_id` undefined, as in the recall without a message,
    // which adds no id to the result.
    const [entity_type = '', entity_id = '', change_kind = '', message_id] = change.split(' ')
    return { event_id: change, revision: 1, entity_type, entity_id, change_kind, message_id }
  })
  return { schema_version: 'vrd.business-changes/v1', next_cursor: 'c', has_more: false, reset_required, items }
}

const groupA: ConversationFilter = { kind: 'group', id: 'a' }

// Columns are the page, the filter, `invalidate` and `recalledIds`. A recall alone doesn't
// invalidate, and a repeated one counts once. The removed friendship passes the filter for group
// `a`, as it may touch any conversation.
test.each<[BusinessChangePage, ConversationFilter, boolean, string[]]>([
  [aPage([], true), groupA, true, []],
  [aPage(['group a updated m1', 'group b removed', 'direct a permission', 'group b recalled m2']), groupA, false, []],
  [aPage(['group a recalled m1', 'group a recalled m1', 'group a recalled']), groupA, false, ['m1']],
  [aPage(['friendship f removed']), groupA, true, []],
  [aPage(['group b permission']), { kind: 'group' }, true, []],
  [aPage(['group b permission', 'group c recalled m3']), { kind: 'group', ids: ['c'] }, false, ['m3']],
])('page %# has its effect', (page, filter, invalidate, recalledIds) => {
  expect(changeFeedEffect(page, filter)).toEqual({ invalidate, recalledIds })
})
