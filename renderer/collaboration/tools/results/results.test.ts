/*
 * Checks how filters become queries, how entries become row text and files, and how the result
 * store pages, debounces and remembers a reading place. The store tests run against a fake
 * messenger page that records each list query and answers with numbered files. Their service
 * object is shared and mutable: a test can swap its reply midway and read back the filter the
 * store last reported.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { BusinessReply } from '../../../../common/account/index.ts'
import { aMessage } from '../../../../common/collaboration/records.fixture.ts'
import { aReply, pass } from '../../../base/page.fixture.ts'
import { aMessengerPage } from '../../messenger-page.fixture.ts'
import { filesGallerySource } from './files-gallery-source.ts'
import { fileBadgeOf, fileFromToolEntry, snippetOf, splitAtMatch } from './tool-entries.ts'
import { type ConversationToolFilter, conversationToolQuery, emptyFilter } from './tool-filter.ts'
import { ToolResultStore } from './tool-result-store.ts'

const conversation = { kind: 'group', id: 'g' } as const
const now = Date.parse('2026-03-31T12:00:00Z')
const { signal } = new AbortController()

/** Twelve pages of 50 files, numbered from the newest. A cursor is the number of its page. */
function pageAt(cursor: string | null): BusinessReply {
  // No cursor means page 0 with m0 to m49, and cursor "3" gives m150 to m199. Lower numbers are
  // newer, so an id tells which page a row came from.
  const page = Number(cursor ?? 0)
  const items = Array.from({ length: 50 }, (_, index) => ({ message_id: `m${page * 50 + index}`, available: true }))
  return aReply({ items, has_more: page < 11, next_cursor: String(page + 1) })
}

/**
 * Starts a files store and lets its first load finish, so asked already holds one query when a
 * test begins. Author lookups are answered separately and left out of asked, or they would upset
 * the expected queries. The store is stopped when the test ends.
 */
async function aFileList(left: ConversationToolFilter = emptyFilter) {
  const service = { asked: [] as URLSearchParams[], reply: pageAt, filter: left }
  await aMessengerPage(({ path }) => {
    if (path.includes('search-authors')) return aReply({ items: [] })
    const query = new URLSearchParams(path.split('?')[1])
    service.asked.push(query)
    return service.reply(query.get('cursor'))
  })
  const onFilter = (filter: ConversationToolFilter) => Object.assign(service, { filter })
  const store = new ToolResultStore({ conversation, tool: 'files', filter: left, onFilter, onChanged() {} })
  onTestFinished(store.start())
  await pass()
  return { store, service }
}

// Dates without the custom range are ignored, and seven days count back from the fixed now. Custom
// days begin at local midnight, so the expected values are built with the local Date constructor
// and hold in any time zone; the end day, 31 March, becomes the start of 1 April. A six-digit year
// without a sign does not parse, so that bound is dropped.
test.each([
  [{ from: '2026-03-01' }, {}],
  [
    { range: '7', sender: 'anna' },
    { sender: 'anna', after: '2026-03-24T12:00:00.000Z' },
  ],
  [
    { range: 'custom', from: '2026-03-31', to: '2026-03-31' },
    { after: new Date(2026, 2, 31).toISOString(), before: new Date(2026, 3, 1).toISOString() },
  ],
  [{ range: 'custom', from: '123456-01-01' }, {}],
])('the filter %o asks for %o', (fields, more) => {
  const query = new URLSearchParams(conversationToolQuery({ ...emptyFilter, ...fields }, now))
  expect([...query]).toEqual(Object.entries({ q: '', category: 'all', page_size: '50', ...more }))
})

// Lower-casing "İ" makes it two code units long, which would shift the mark in the first case. In
// the second, the match sits at index 99, so the text before it starts at 9 and the text after it
// ends at 340. In the third, the dot is taken literally, finds nothing, and the first 500
// characters remain.
test.each([
  ['İİ Tet2 (敲除)', 'tet2 (', { before: 'İİ ', match: 'Tet2 (', after: '敲除)' }],
  [`${'a'.repeat(99)}X${'b'.repeat(299)}`, 'x', { before: 'a'.repeat(90), match: 'X', after: 'b'.repeat(240) }],
  ['c'.repeat(600), '.', { before: 'c'.repeat(500), match: '', after: '' }],
])('a snippet marks the first match and cuts the rest (%#)', (text, wanted, parts) => {
  expect(splitAtMatch(text, wanted)).toEqual(parts)
})

// Index 1 selects both the second reference and its action. The size of 0 must survive as a real
// size, which is why the fallbacks for it test for null and not for falsy values. A name without a
// dot is its own last part, so the badge is its first four letters.
test('a row stands for one of the attachments of its message', () => {
  const message = aMessage(1, {
    body: null,
    object_refs: [{}, { safe_title: 'Makefile' }],
    object_ref_actions: [{ ref_index: 1, size_bytes: 0, content_path: '/second' }],
  })
  const entry = { message_id: 'm1', message, ref_index: 1 }
  const file = fileFromToolEntry(entry)
  expect(file).toMatchObject({ file_name: 'Makefile', size_bytes: 0, content_path: '/second', gallery_ref_index: 1 })
  expect(snippetOf(entry)).toBe('[文件]、Makefile')
  expect(fileBadgeOf(file.file_name)).toBe('MAKE')
})

test('typing asks once, after the last key', async () => {
  const { store, service } = await aFileList()
  store.changeFilter({ q: '引' })
  // One millisecond short of the wait, so the second change must cancel the first timer. The empty
  // query in the expected list is the initial load.
  await pass(279)
  store.changeFilter({ q: '引物' })
  await pass(280)
  expect(service.asked.map(query => query.get('q'))).toEqual(['', '引物'])
})

test('a list that leaves after the filter has changed does not bring its old query back', async () => {
  const { store, service } = await aFileList()
  const place = { top: 300, following: false, anchor: { id: 'm5', offset: 20 } }
  store.noteReading(0, place)
  expect(service.filter).toMatchObject({ anchorRow: 'm5', anchorOffset: -20, resumeCursor: null })
  // The same place is then reported twice more. The first report is ignored because the query is
  // stale, the second because it carries revision 0 while the new list counts 1.
  store.changeFilter({ q: 'gel' })
  store.noteReading(0, place)
  await pass(280)
  store.noteReading(0, place)
  expect(service.filter).toEqual({ ...emptyFilter, q: 'gel' })
})

test('past 500 rows the newest are dropped, the gallery still pages back to them, and a refusal empties the list', async () => {
  const { store, service } = await aFileList()
  // Ten more pages make 550 rows, so the 50 of page 0 fall off the front and m50 comes first. The
  // cursor of page 0 is still on record, which lets the gallery fetch m0 again.
  for (let page = 0; page < 10; page++) {
    store.loadMore()
    await pass()
  }
  expect(store.state.rows.length).toBe(500)
  expect(store.state.rows[0]?.message_id).toBe('m50')

  const gallery = filesGallerySource(conversation, store.state)
  const newer = await gallery.load('after', signal)
  expect(newer.items.at(-1)?.message_id).toBe('m0')
  expect(newer.more).toBe(false)
  expect(newer.blocked).toBeUndefined()
  // Each reply names the requested cursor as the next one, so paging would go round in circles if
  // the gallery did not reject it.
  service.reply = cursor => aReply({ items: [], has_more: true, next_cursor: cursor })
  await expect(gallery.load('before', signal)).rejects.toThrow('图片分页没有前进，请重试。')

  service.reply = () => aReply({ detail: '你已不在群中' }, { status: 403 })
  store.refresh()
  await pass()
  expect(store.state).toMatchObject({ rows: [], olderCursor: undefined, error: '你已不在群中' })
})

test('a list resumed in the middle lets the gallery go to no newer pictures', async () => {
  // Only cursor "3" has been loaded, so the store has no cursors for the newer pages 0 to 2.
  const { store } = await aFileList({ ...emptyFilter, resumeQuery: 'q=', resumeCursor: '3' })
  expect(store.state.rows[0]?.message_id).toBe('m150')
  expect(filesGallerySource(conversation, store.state)).toMatchObject({
    after: false,
    afterBlocked: '要浏览更近的图片，请关闭预览并刷新文件列表。',
  })
})
