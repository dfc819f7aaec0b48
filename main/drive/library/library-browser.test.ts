/*
 * Runs LibraryBrowser against a scripted service whose listing pages each test supplies. Some
 * tests look at what a listing returns or why it is refused, and the last one follows a good
 * listing, a failed one and a change of account to see what may still be previewed. Refusals are
 * told apart by code and message, because several share one code.
 */
import { expect, test } from 'vitest'
import { MiB } from '../../../lib/pure/sizes.ts'
import { aSignedInAccount, boris, failureOf } from '../../account/account.fixture.ts'
import { LibraryBrowser } from './library-browser.ts'

const anItem = (id: number, more: object = {}) => ({ id, file_name: `${id}.txt`, size_bytes: 1, ...more })
const aPage = (total: number, ...items: object[]) => ({ total, items })

/** The service answers with these pages. A test may change them in place. */
async function aBrowser(...pages: object[]) {
  const made = await aSignedInAccount()
  made.service.on('GET /api/v1/assets/', () => new Response('text'))
  made.service.on('GET /api/v1/assets/folders?', () => ({ folders: [{ id: 1, name: '文献' }] }))
  // The whole path is parsed as a query, which spoils only the first key; page comes later and is
  // read properly. The spread follows page, so a test's page can answer with another number than
  // the one asked for.
  made.service.on('GET /api/v1/assets?', ({ path }) => {
    const page = Number(new URLSearchParams(path).get('page'))
    return { page, ...pages[page - 1] }
  })
  return { ...made, pages, browser: new LibraryBrowser(made) }
}

test('an asset that is placed twice is listed twice', async () => {
  const { browser } = await aBrowser(aPage(2, anItem(1, { placement_id: 8 })), aPage(2, anItem(1, { updated_at: 0 })))
  // The second item has updated_at 0, which isn't text and becomes ''. The strict comparison also
  // proves that placementId is absent there, not undefined.
  const item = { id: 1, name: '1.txt', size: 1, folderId: null, updatedAt: '' }
  const { items, folders } = await browser.list()
  expect(items).toStrictEqual([{ ...item, placementId: 8 }, item])
  expect(folders).toEqual([{ id: 1, name: '文献', parentId: null }])
})

test.for<[string, object[], string]>([
  ['is empty', [aPage(0)], 'no failure'],
  ['grows', [aPage(2, anItem(1)), aPage(3, anItem(2))], 'LIBRARY_CHANGED 分页期间'],
  ['repeats an item', [aPage(2, anItem(1)), aPage(2, anItem(1))], 'LIBRARY_CHANGED 资源库分页有重复'],
  ['has more than its total', [aPage(1, anItem(1), anItem(2))], 'LIBRARY_CHANGED 资源库分页有重复'],
  ['runs dry', [aPage(2, anItem(1)), aPage(2)], 'LIBRARY_CONTRACT 资源库分页未完成'],
  [
    'has 101 pages',
    Array.from({ length: 101 }, (_, id) => aPage(101, anItem(id))),
    'LIBRARY_CONTRACT 资源库分页未完成',
  ],
  ['is too large', [aPage(20_001)], 'LIBRARY_CONTRACT 资源库列表不完整'],
  ['answers with another page', [{ ...aPage(0), page: 2 }], 'LIBRARY_CONTRACT 资源库列表不完整'],
  ['has a nameless item', [aPage(1, { id: 1, size_bytes: 1 })], 'LIBRARY_CONTRACT 资源格式'],
])('a folder that %s', async ([, pages, outcome]) => {
  const { browser } = await aBrowser(...pages)
  expect(await failureOf(browser.list())).toContain(outcome)
})

test('only what the last good listing of this account showed is previewed', async () => {
  // The sizes exist only in the listing: asset 1 is exactly at the preview limit and asset 2 one
  // byte over it, while the service sends a few bytes for either.
  const sizes = [20 * MiB, 20 * MiB + 1].map((size_bytes, index) => anItem(index + 1, { size_bytes }))
  const { browser, pages, signInDesk, service } = await aBrowser(aPage(2, ...sizes))
  await browser.list()
  // Two items with the same id give one key for a total of 2, so this listing fails and the first
  // one stays in force.
  pages[0] = aPage(2, anItem(3), anItem(3))
  await expect(browser.list()).rejects.toMatchObject({ code: 'LIBRARY_CHANGED' })

  expect(await browser.preview(1)).toMatchObject({ path: 'resource-1', text: 'text' })
  await expect(browser.preview(2)).rejects.toMatchObject({ code: 'PREVIEW_LIMIT' })
  await expect(browser.preview(3)).rejects.toMatchObject({ code: 'INVALID_RESOURCE' })
  await signInDesk.login(boris)
  await expect(browser.preview(1)).rejects.toMatchObject({ code: 'INVALID_RESOURCE' })
  // Only the allowed preview fetched content; the refused ones stopped before a request.
  expect(service.sent.filter(({ path }) => path.endsWith('/content'))).toHaveLength(1)
})
