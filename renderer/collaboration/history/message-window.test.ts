/*
 * Drives a MessageWindow with numbered pages and checks the list, the paging state and the
 * identity of what comes back. The cases cover the page limit, sent messages, empty polls, and
 * recalls that must outlast both a later page and a restore from a snapshot.
 */
import { expect, test } from 'vitest'
import { aMessage } from '../../../common/collaboration/records.fixture.ts'
import { MessageWindow } from './message-window.ts'

function aPage(first: number, last: number, more = {}) {
  // A `last` one below `first` gives an empty page: `aPage(3, 2)` has no items and still reports
  // sequence 2.
  const items = Array.from({ length: last - first + 1 }, (_, index) => aMessage(first + index))
  return { items, older_cursor: `before-${first}`, next_since_sequence: last, has_more: false, ...more }
}

test('ten pages are held: reading further back drops the newest, and nothing is marked read until they return', () => {
  const history = new MessageWindow()
  expect(history.canMarkLatest).toBe(false)
  history.apply(aPage(501, 550), 'latest')
  // Runs from 451 down to 1 and adds ten older pages. With the first one that makes eleven, so 501
  // to 550 fall out.
  for (let first = 451; first > 0; first -= 50) history.apply(aPage(first, first + 49), 'before')
  expect(history.items.map(message => message.sequence_no)).toEqual(aPage(1, 500).items.map(item => item.sequence_no))
  expect(history).toMatchObject({ hasNewer: true, canMarkLatest: false, olderCursor: 'before-1' })

  history.apply({ items: [] }, 'before')
  expect(history.olderCursor).toBeNull()
  // A 'latest' page doesn't start catching up, even when it says `has_more`.
  history.apply(aPage(501, 550, { has_more: true }), 'latest')
  expect(history).toMatchObject({ hasNewer: false, canMarkLatest: true })
})

test('a sent message shows once, and is not read before a page has covered what lies before it', () => {
  const history = new MessageWindow()
  const [first] = history.apply(aPage(1, 2), 'latest')
  const sent = history.acceptSent(aMessage(4)).at(-1)
  // Message 4 is in the list, but the pages cover only up to 2, so 3 may still be lacking.
  expect(history.canMarkLatest).toBe(false)

  const items = history.apply(aPage(3, 4), 'after')
  expect(items.map(message => message.sequence_no)).toEqual([1, 2, 3, 4])
  expect(items[0]).toBe(first)
  // The served copy of message 4 has the same content, so the object shown since sending is kept.
  expect(items[3]).toBe(sent)
  expect(history.canMarkLatest).toBe(true)
})

test('a poll that brings nothing tells nobody', () => {
  const history = new MessageWindow()
  const items = history.apply(aPage(1, 2), 'latest')
  let changes = 0
  history.setOnChange(() => changes++)
  expect(history.apply(aPage(3, 2), 'after')).toBe(items)
  expect(changes).toBe(0)
  // The list is unchanged, but `has_more` turns catching up on, and the listener has to hear of
  // that.
  expect(history.apply(aPage(3, 2, { has_more: true }), 'after')).toBe(items)
  expect(changes).toBe(1)
  expect(history.canMarkLatest).toBe(false)
})

test('a recalled message stays blank when an older page brings it again, and after a restart', () => {
  const history = new MessageWindow()
  history.apply({ items: [aMessage(1, { file_name: 'secret.png', content_path: '/secret' })] }, 'latest')
  history.recall('m1', 'noon')
  expect(JSON.stringify(history.snapshot())).not.toMatch(/secret|text 1/)

  const restored = new MessageWindow()
  restored.restore(history.snapshot())
  // The restored tombstone already holds 'noon', so this later time is ignored.
  restored.recall('m1', 'evening')
  expect(restored.apply(aPage(1, 1), 'latest')).toMatchObject([{ recalled: true, recalled_at: 'noon', body: null }])
})
