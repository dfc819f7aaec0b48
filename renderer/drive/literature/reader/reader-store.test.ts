/*
 * Tests the reader store against a fake literature service, whose routes map a method and path to
 * a reply and can be replaced in the middle of a test. `aReader` starts a store whose PDF is
 * refused but whose notes can be read. The tests then call the store's methods and check its state
 * or the requests that were sent. Saving the place is delayed, so those tests let time go by with
 * `pass`.
 */
import { expect, onTestFinished, test } from 'vitest'
import { aReply, pass } from '../../../base/page.fixture.ts'
import { aLiteratureService, aRecord, aRefusal } from '../literature.fixture.ts'
import { ReaderStore, selectNoteIsEdited } from './reader-store.ts'

const paper = '/v1/literature/r1'

/**
 * Of the two annotations, only `on-f1` belongs to the open file. The store is ended after the test
 * even if that fails, and a test that calls `end` itself ends it twice.
 */
async function aReader(page_idx = 0) {
  const annotations = ['f1', 'f2'].map(file_id => ({ id: `on-${file_id}`, file_id, page_idx: 0 }))
  const service = aLiteratureService({
    [`GET ${paper}/files/f1/content`]: () => aRefusal('CLOUD_NODE_NOT_FOUND', '原件不存在。'),
    [`GET ${paper}/annotations`]: () => aReply({ items: annotations }),
    [`GET ${paper}/note`]: () => aReply({ content_text: '旧', version: 3 }),
  })
  const record = aRecord({ reading_state: { page_idx } })
  const reader = new ReaderStore({ ...service, record, file: { id: 'f1', name: 'a.pdf', pdf: true } })
  const end = reader.start()
  onTestFinished(end)
  // Lets the three reads begun by `start` settle before a test looks at the state.
  await pass()
  const places = () => service.sent(`PUT ${paper}/reading-state`).map(({ body }) => body)
  return { ...service, reader, end, places }
}

// The limits apply at different times: -1 becomes 0 in the constructor, but 9 can become 4 only
// once the count of 5 is known.
test.for([
  [9, 4],
  [2, 2],
  [-1, 0],
] as const)(
  'a paper that was left at %i opens at %i, which is saved once the pages are counted',
  async ([left, page_idx]) => {
    const { reader, places } = await aReader(left)
    reader.setZoom(1.5)
    // Nothing is sent in this time, since no save is scheduled without a page count. Setting the
    // count starts the 400 ms wait, and the save then carries the earlier zoom too.
    await pass(1000)
    reader.setPageCount(5)
    await pass(400)
    expect(places()).toEqual([{ reading_status: 'reading', page_idx, zoom: 1.5 }])
  },
)

test('leafing saves only the last page, also when the reader closes right after it', async () => {
  const { reader, end, places } = await aReader()
  reader.setPageCount(5)
  // One millisecond short of the delay, so the next turn cancels the waiting save and starts the
  // wait again.
  await pass(399)
  reader.turnTo(1)
  await pass(399)
  reader.turnTo(2)
  // Sends page 2 at once and clears the timer, so the second that follows brings no further
  // request.
  reader.flushPlace()
  end()
  await pass(1000)
  expect(places()).toMatchObject([{ page_idx: 2 }])
})

test('the note and this file’s annotations are shown although the PDF has gone', async () => {
  const { reader } = await aReader()
  expect(reader.state).toMatchObject({ error: '原件不存在。', note: '旧', annotations: [{ id: 'on-f1' }] })
})

test('what couldn’t be read is tried again, and leaves an edited note alone', async () => {
  const { reader, routes, sent } = await aReader()
  reader.edit({ note: '新' })
  routes[`GET ${paper}/files/f1/content`] = () => aReply('%PDF')
  // Only the content is still unread, so the note isn't fetched again and can't replace the edit.
  await reader.load()
  expect(reader.state).toMatchObject({ content: { size: 4 }, error: '', incomplete: false, note: '新' })
  expect(sent(`GET ${paper}/note`)).toHaveLength(1)
})

test('a note builds on the version saved last, and a conflict keeps what was typed', async () => {
  const { reader, routes, sent } = await aReader()
  routes[`PUT ${paper}/note`] = () => aReply({ content_text: '新', version: 4 })
  reader.edit({ note: '新' })
  await reader.saveNote()
  expect(selectNoteIsEdited(reader.state)).toBe(false)

  routes[`PUT ${paper}/note`] = () => aRefusal('LITERATURE_NOTE_CONFLICT')
  reader.edit({ note: '更新' })
  await reader.saveNote()
  // The second save sends version 4, which came with the answer to the first.
  expect(sent('PUT').map(({ body }) => body)).toMatchObject([{ version: 3 }, { version: 4 }])
  expect(reader.state).toMatchObject({ note: '更新', error: expect.stringContaining('其他窗口已经更新了笔记。') })
})

test('what is typed while an annotation is saved stays for the next one', async () => {
  const { reader, routes } = await aReader()
  routes[`POST ${paper}/annotations`] = () => aReply({ id: 'a1', file_id: 'f1', page_idx: 0, comment_text: '一' })
  reader.edit({ quote: '原文', comment: '一' })
  // Not awaited yet, so the next edit falls within the save. The quote is unchanged and gets
  // cleared; the comment differs from what was sent and stays.
  const saving = reader.saveAnnotation()
  reader.edit({ comment: '二' })
  await saving
  expect(reader.state).toMatchObject({ annotations: [{ id: 'on-f1' }, { id: 'a1' }], quote: '', comment: '二' })
})

test('a write whose answer was lost is shown, and doesn’t stand in the way of the next', async () => {
  const { reader, routes, sent } = await aReader()
  const stored = { content_text: '旧', version: 3 }
  const annotations: object[] = []
  const loseAnswer = () => aReply({}, { status: 502 })
  routes[`GET ${paper}/note`] = () => aReply(stored)
  routes[`GET ${paper}/annotations`] = () => aReply({ items: annotations })
  routes[`PUT ${paper}/note`] = () => {
    // The write takes effect before the 502, so the store sees a failure although version 4
    // exists.
    Object.assign(stored, { content_text: '一', version: 4 })
    return loseAnswer()
  }
  routes[`POST ${paper}/annotations`] = () => {
    annotations.push({ id: 'a1', file_id: 'f1', page_idx: 0, comment_text: '批注' })
    return loseAnswer()
  }

  reader.edit({ comment: '批注', note: '一' })
  await reader.saveAnnotation()
  // The annotations are read again after the failure, which brings in `a1`. The comment stays
  // because only a successful answer clears it.
  expect(reader.state).toMatchObject({ annotations: [{ id: 'a1' }], comment: '批注' })

  await reader.saveNote()
  routes[`PUT ${paper}/note`] = () => aReply({ content_text: '二', version: 5 })
  // The store still remembers 一 as sent but unconfirmed. This save therefore reads the note first,
  // finds that text at version 4, and builds on it instead of on version 3.
  reader.edit({ note: '二' })
  await reader.saveNote()
  expect(sent('PUT').map(({ body }) => body)).toMatchObject([{ version: 3 }, { version: 4 }])
})
