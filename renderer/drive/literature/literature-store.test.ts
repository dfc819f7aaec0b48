/*
 * Checks the literature store, and the search for drive files, against a fake service that answers
 * by route. The tests drive the stores through their public methods, let time pass with `pass`,
 * and then look at the state or at the requests that were sent. Much of it concerns overlap: a
 * load that is overtaken, a dialog that closes during a save, two quick ticks. The waits follow
 * the store's delay of 200 ms before a load.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { BusinessReply } from '../../../common/account/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { aReply, pass } from '../../base/page.fixture.ts'
import { DriveFileSearchStore } from './dialogs/drive-file-search-store.ts'
import { aLiteratureService, aRecord, aRefusal } from './literature.fixture.ts'
import { LiteratureStore, selectHasNextPage } from './literature-store.ts'

const list = 'GET /v1/literature'
const review = { id: 't1', name: '综述' }

/**
 * Hands over a library whose first load is done. The store loads nothing until it is active, and
 * then after 200 ms, so without the wait the tests would start on an empty list.
 */
async function aLibrary(total = 1) {
  const service = aLiteratureService({ [list]: () => aReply({ items: [aRecord()], total }) })
  const store = new LiteratureStore(service.api)
  onTestFinished(store.start())
  store.setActive(true)
  await pass(200)
  // The question mark keeps out the label routes, which begin with the same path and are read in
  // the same load.
  const queries = () => service.sent(`${list}?`).map(({ path }) => path.split('?')[1])
  return { ...service, store, queries }
}

test('typing loads the first page once, after the last key, and a hidden page loads nothing', async () => {
  const { store, queries } = await aLibrary()
  store.turnTo(2)
  // The second key comes 199 ms after the first, just before its load is due, and cancels it. The
  // search also takes the page back to 1, and the space after `ox` is trimmed from the query but
  // not from the field.
  for (const keyword of ['o', 'ox ']) {
    store.search(keyword)
    await pass(199)
  }
  await pass(1)
  store.refresh()
  // Hiding the page cancels the load that the refresh has just scheduled, so the long wait adds no
  // third query.
  store.setActive(false)
  await pass(1000)
  expect(queries()).toEqual(['favorite_only=false&page=1', 'keyword=ox&favorite_only=false&page=1'])
})

test.for([
  [50, false],
  [51, true],
] as const)('with %i records a second page exists: %s', async ([total, expected]) => {
  expect(selectHasNextPage((await aLibrary(total)).store.state)).toBe(expected)
})

test('a page whose last record is deleted gives way to the one before it', async () => {
  const { store, routes } = await aLibrary(51)
  routes[list] = ({ path }) => aReply({ items: path.endsWith('page=1') ? [aRecord()] : [], total: 50 })
  store.turnTo(2)
  // Two delays: 200 ms until page 2 comes back empty, and 200 ms more for page 1, to which the
  // store then turns.
  await pass(400)
  expect(store.state).toMatchObject({ page: 1, records: [{ id: 'r1' }], loading: false })
})

test('the last good list outlasts an overtaken load and a failed one', async () => {
  const { store, routes } = await aLibrary()
  const late = deferred<BusinessReply>()
  routes[list] = () => late.promise
  store.search('a')
  await pass(200)
  routes[list] = () => aRefusal('BUSY', '请稍后再试。')
  store.search('ab')
  // This empty answer belongs to the search for `a`, which `ab` has aborted. If it were still
  // applied, the list would lose r1 and the total would be 0.
  late.resolve(aReply({ items: [], total: 0 }))
  await pass(200)
  expect(store.state).toMatchObject({ records: [{ id: 'r1' }], total: 1, loading: false, error: '请稍后再试。' })
})

test('a write’s failure outlasts the load that an earlier write has asked for', async () => {
  const { store, routes } = await aLibrary()
  // The success schedules a load 200 ms ahead, and the failed label comes before it is due. The
  // error survives because it is cleared when a load is scheduled, not when it runs.
  await store.toggleFavorite(aRecord())
  routes['POST /v1/literature/tags'] = () => aRefusal('TAKEN', '名称已存在。')
  await store.createLabel('tags', '待读')
  await pass(200)
  expect(store.state).toMatchObject({ loading: false, error: '名称已存在。' })
})

test('a record that was saved without an answer is listed once its editor closes', async () => {
  const { store, routes } = await aLibrary()
  store.showDialog({ kind: 'editor' })
  // Stands for a save that was carried out although its answer never came: the service has r2, and
  // the store hasn't been told.
  routes[list] = () => aReply({ items: [aRecord({ id: 'r2' }), aRecord()], total: 2 })
  store.leaveEditor()
  await pass(200)
  expect(store.state).toMatchObject({ dialog: null, total: 2 })
})

test('what is saved only after its dialog was closed is listed, and leaves the next dialog open', async () => {
  const { store, routes, queries } = await aLibrary()
  const answer = deferred<BusinessReply>()
  routes['POST /v1/literature/tags'] = () => answer.promise
  store.showDialog({ kind: 'label', labelKind: 'tags' })
  const saving = store.createLabel('tags', '待读')
  const first = { kind: 'editor' } as const
  store.showDialog(first)
  answer.resolve(aReply(review))
  await saving
  // toBe compares identity, as the store does. createLabel remembers the dialog that was open at
  // its start and closes that one alone.
  expect(store.state.dialog).toBe(first)

  // Equal to the first in content but another object, so a comparison by content would close the
  // wrong editor.
  const second = { kind: 'editor' } as const
  store.showDialog(second)
  // Lets the load run that the new label has asked for, so the count taken next is settled and the
  // one query more comes from recordSaved.
  await pass(200)
  const before = queries().length
  store.recordSaved(aRecord(), first)
  await pass(200)
  expect(store.state).toMatchObject({ dialog: second, selectedId: null })
  expect(queries()).toHaveLength(before + 1)
})

test('a record that is chosen while another is being deleted stays chosen', async () => {
  const { store } = await aLibrary()
  store.select('r1')
  const deleting = store.deleteRecord(aRecord())
  // Chosen before the deletion of r1 is answered. The store compares ids after the answer, so r2
  // stays here and is cleared below, when it is deleted itself.
  store.select('r2')
  await deleting
  expect(store.state.selectedId).toBe('r2')
  await store.deleteRecord(aRecord({ id: 'r2' }))
  expect(store.state.selectedId).toBe(null)
})

test('deleting any label leads back to all records', async () => {
  // The filter is a collection and the deleted label a tag, so the return to all records doesn't
  // depend on which label was being shown.
  const { store, queries } = await aLibrary()
  store.chooseFilter({ kind: 'collections', id: 'c1' })
  store.turnTo(2)
  await pass(200)
  await store.deleteLabel('tags', review)
  await pass(200)
  expect(queries().slice(1)).toEqual(['collection_id=c1&favorite_only=false&page=2', 'favorite_only=false&page=1'])
})

test('a quick second tick keeps the first', async () => {
  const { store, sent } = await aLibrary()
  // Both ticks start from a record without labels. The queue runs them in turn, and the second
  // reads the record that the first has patched, so the last PUT carries t1 as well as c1.
  await Promise.all([
    store.setLabel(aRecord(), 'tags', review, true),
    store.setLabel(aRecord(), 'collections', { id: 'c1', name: '方法' }, true),
  ])
  expect(sent('PUT').at(-1)?.body).toEqual({ collection_ids: ['c1'], tag_ids: ['t1'] })
})

test('nothing is written into the library of the next account', async () => {
  const { store, account, sent } = await aLibrary()
  // The first load has pinned revision 1, and the write still carries it after the account has
  // moved to 2.
  account.revision++
  expect(await store.createLabel('tags', '待读')).toBe(false)
  expect(sent('POST')).toEqual([])
})

test('more drive files are appended, and a new text never continues the old one’s pages', async () => {
  const { api, sent } = aLiteratureService({
    'GET /v1/drive/nodes': ({ path }) => {
      // The first page has the id `a` and the cursor `a+`, which comes back as `before` and
      // becomes the id of the second page.
      const id = new URLSearchParams(path).get('before') ?? 'a'
      return aReply({ items: [{ id, name: id }], next_cursor: `${id}+` })
    },
  })
  const search = new DriveFileSearchStore(api)
  onTestFinished(search.start())
  await pass()
  // Two calls at once must fetch one further page; a second fetch would show up as another id in
  // the list.
  await Promise.all([search.loadMore(), search.loadMore()])
  expect(search.state.files?.map(({ id }) => id)).toEqual(['a', 'a+'])
  await search.search('x')
  expect(sent('GET').at(-1)?.path).toBe('/v1/drive/nodes?recursive=true&kind=file&q=x&limit=100')
  expect(search.state.files).toHaveLength(1)
})
