/*
 * Checks that image snapshots keep what the agent saw, whatever happens to the source file later.
 * Most tests use a store over a temporary home, and some damage or alter its files directly to see
 * how it recovers. They cover numbering, repair, copying and deletion of threads. The last ones
 * test two helpers, one that takes a screenshot from a capture and one that searches the history
 * for a lost one.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ItemEntry, Page } from '../../../common/runtime/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { ImageSnapshots } from './image-snapshots.ts'
import { aBrowserCapture, aPng, pngUrlOf } from './images.fixture.ts'
import { extractBrowserScreenshot, recoverHistoryImage } from './screenshots.ts'

const unavailable = { code: 'IMAGE_UNAVAILABLE' }

async function aStore() {
  const home = await temporaryFolder()
  let time = 0
  // Each reading of the clock is one higher than the last, so no two records share a time.
  const store = new ImageSnapshots({ home, clock: { now: () => ++time } })
  // Repeats the store's folder layout, with thread and item ids hashed, and has to change along
  // with it.
  const fileOf = (item: string, name: string) => join(home, 'image-snapshots', sha256Hex('t'), sha256Hex(item), name)
  // Overwrites the same file each time, so earlier drawings survive only as snapshots.
  async function draw(item: string, content: string) {
    await writeFile(join(home, 'plot.png'), aPng(content))
    await store.capture('t', item, 'plot.png', home)
  }
  return { home, store, fileOf, draw }
}

test('each drawing of a plot stays as the agent saw it', async () => {
  const { store, draw } = await aStore()
  await draw('a', 'first')
  await draw('b', 'second')
  // A second capture for the same item changes nothing: `a` keeps its first picture and the number
  // 1.
  await draw('a', 'third')

  expect(await store.inspect('t', 'a')).toMatchObject({ imageVersion: 1, dataURL: pngUrlOf(aPng('first')) })
  expect(await store.inspect('t', 'b')).toMatchObject({ imageVersion: 2, dataURL: pngUrlOf(aPng('second')) })
})

test('a file that was missing is not replaced by a later one', async () => {
  const { home, store, draw } = await aStore()
  // There is no plot yet. The item is marked as having no image, and the drawing that follows must
  // not fill the gap.
  await store.capture('t', 'a', 'plot.png', home)
  await draw('a', 'later')
  await expect(store.inspect('t', 'a')).rejects.toMatchObject(unavailable)
})

test('screenshots taken at once get a number each, and a damaged one is mended under its own', async () => {
  const { store, fileOf } = await aStore()
  const items = ['a', 'b', 'c']
  const versions = () => Promise.all(items.map(async item => (await store.inspect('t', item)).imageVersion))
  await Promise.all(items.map(item => store.captureBytes('t', item, aPng(item))))
  const before = await versions()
  // Sorted, because the captures start together and the test doesn't fix which one gets which
  // number.
  expect(before.toSorted()).toEqual([1, 2, 3])

  // Empties the picture but leaves its record, from which the mended one can take its old number.
  await writeFile(fileOf('a', 'image'), '')
  await expect(store.inspect('t', 'a')).rejects.toMatchObject(unavailable)
  await store.captureBytes('t', 'a', aPng('a'))
  expect(await versions()).toEqual(before)
})

test('records without a number are numbered by their time', async () => {
  const { store, fileOf, draw } = await aStore()
  // Drawn against the alphabet, so that `x` can be third only by time. By name it would be first.
  for (const item of ['z', 'y', 'x']) await draw(item, item)
  for (const path of ['z', 'y', 'x'].map(item => fileOf(item, 'record.json'))) {
    // `JSON.stringify` leaves out undefined properties, so the record is saved without its number.
    await writeFile(path, JSON.stringify({ ...JSON.parse(await readFile(path, 'utf8')), imageVersion: undefined }))
  }
  expect((await store.inspect('t', 'x')).imageVersion).toBe(3)
})

test('a copy gets the pictures that are still being saved, and keeps them when its source goes', async () => {
  const { store } = await aStore()
  // Not awaited, so that the copy starts while the picture is still being saved.
  void store.captureBytes('t', 'a', aPng())
  await store.forkThread('t', 'copy')
  await store.deleteThread('t')

  expect((await store.inspect('copy', 'a')).name).toBe('网页截图.png')
  await expect(store.inspect('t', 'a')).rejects.toMatchObject(unavailable)
  // Copying a thread whose pictures are gone succeeds, whereas copying a thread onto itself is
  // refused.
  await store.forkThread('t', 'empty')
  await expect(store.forkThread('t', 't')).rejects.toMatchObject({ code: 'INVALID_THREAD' })
})

test('a screenshot is a PNG of at most 4 MiB', () => {
  const sizeOf = (bytes: Buffer) => extractBrowserScreenshot(aBrowserCapture('a', bytes))?.length
  // Given a total length, `Buffer.concat` fills up with zeros, which makes a file that starts as a
  // PNG and has exactly this size.
  const ofSize = (size: number) => Buffer.concat([aPng()], size)
  const candidates = [ofSize(4 * MiB), ofSize(4 * MiB + 1), Buffer.from('GIF89a')]
  expect(candidates.map(sizeOf)).toEqual([4 * MiB, undefined, undefined])
})

/**
 * The picture is made from the id, so the result shows which entry was found.
 */
const entry = (id: string, turnId = 't') => ({ turnId, item: aBrowserCapture(id, aPng(id)) }) as ItemEntry
const page = (data: ItemEntry[], nextCursor: string | null = null) => ({ data, nextCursor })

test.each<[string, Page<ItemEntry>[], boolean]>([
  ['on the second page', [page([entry('b')], 'more'), page([entry('a')])], true],
  ['nowhere', [page([entry('b')])], false],
  ['in another turn', [page([entry('a', 'other')])], false],
  ['behind a repeated cursor', [page([entry('b')], 'same'), page([entry('c')], 'same'), page([entry('a')])], false],
])('a lost screenshot that lies %s', async (_, pages, isFound) => {
  // Hands out the pages in order and ignores the cursor. In the last row the wanted picture is on
  // the third page, so finding it would mean that the search went on after a repeated cursor.
  const list = async () => pages.shift() ?? page([])
  // Turns a failure into its code, so that one comparison serves both outcomes.
  const result = await recoverHistoryImage('t:a', list, () => {}).catch(error => error.code)
  expect(result).toEqual(isFound ? aPng('a') : 'IMAGE_UNAVAILABLE')
})
