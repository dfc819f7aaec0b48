/*
 * Exercises the cache of one owner over a real temporary folder, with small budgets and a counted
 * clock. The helper reads paths one by one and reports which had to be downloaded, so each
 * expectation tells what the cache still had. A restart closes the cache and opens it again on the
 * same folder, which empties the memory and leaves only the disk to answer.
 */
import { readdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { base64Sealer } from '../sealer.fixture.ts'
import { ImageCache } from './image-cache.ts'

const roomy = { bytes: 1000, entries: 10 }

async function aCache({ memory = roomy, disk = roomy } = {}) {
  const folder = await temporaryFolder()
  // Moves on by one at each look, so no two uses have the same time and the order of eviction is
  // certain.
  let now = 0
  const open = () =>
    ImageCache.open({ folder, owner: 'anna', sealer: base64Sealer, clock: { now: () => ++now }, memory, disk })
  let cache = await open()
  onTestFinished(() => cache.close())

  /** Reads one after the other, and returns which of them had to be downloaded. */
  async function downloadsFor(...paths: string[]): Promise<string[]> {
    const downloaded: string[] = []
    for (const path of paths) {
      // Twelve bytes for a path such as '/a', which the budgets below count on.
      const bytes = new TextEncoder().encode(`pixels of ${path}`)
      const image = await cache.read(path, async () => {
        downloaded.push(path)
        // The type comes in mixed case and with a parameter, and is expected back as plain
        // 'image/png'.
        return { status: 200, contentType: 'Image/PNG; a=b', bytes, requestId: '' }
      })
      expect(image).toEqual({ path, contentType: 'image/png', bytes })
    }
    return downloaded
  }

  // The callback runs while the cache is closed, so it can change files without a write coming in
  // between.
  async function restart(meanwhile?: () => Promise<unknown>) {
    await cache.close()
    await meanwhile?.()
    cache = await open()
  }

  const imageFiles = async () =>
    (await readdir(folder)).filter(name => name.length > 64).map(name => join(folder, name))
  return {
    folder,
    downloadsFor,
    restart,
    imageFiles,
    // Looks the cache up at each call, because a restart replaces it.
    read: (...given: Parameters<ImageCache['read']>) => cache.read(...given),
    forget: (path: string) => cache.forget(path),
  }
}

test('images outlast a restart, and the folder gives away neither them nor their paths', async () => {
  const { folder, downloadsFor, restart } = await aCache()
  expect(await downloadsFor('/secret', '/secret')).toEqual(['/secret'])
  await restart()
  expect(await downloadsFor('/secret')).toEqual([])
  expect(JSON.stringify(await folderContents(folder))).not.toMatch(/secret|pixels/)
})

// Either budget holds two pictures: the first by size, 2 × 12 = 24 bytes, the second by count.
test.each([
  { bytes: 24, entries: 10 },
  { bytes: 1000, entries: 2 },
])('within %j the least recently used goes', async budget => {
  // A disk budget of zero stores nothing, so memory alone answers. The second read of '/a' makes
  // '/b' the oldest, '/c' pushes '/b' out, and only '/b' is downloaded twice.
  const inMemory = await aCache({ memory: budget, disk: { bytes: 0, entries: 0 } })
  expect(await inMemory.downloadsFor('/a', '/b', '/a', '/c', '/a', '/b')).toEqual(['/a', '/b', '/c', '/b'])

  const onDisk = await aCache({ disk: budget })
  for (const path of ['/a', '/b', '/a', '/c']) {
    await onDisk.downloadsFor(path)
    // Without a restart, memory would answer and the order on disk would not be tested.
    await onDisk.restart()
  }
  expect(await onDisk.imageFiles()).toHaveLength(2)
  expect(await onDisk.downloadsFor('/a', '/c', '/b')).toEqual(['/b'])
})

test('a file under another’s name is never served, and a lost index takes its files along', async () => {
  const { folder, downloadsFor, restart, imageFiles } = await aCache()
  await downloadsFor('/a', '/b')
  await restart(async () => {
    const [first = '', second = ''] = await imageFiles()
    // Leaves one path without a file and the other with a record sealed under a different id, so
    // both are downloaded again.
    await rename(first, second)
  })
  expect(await downloadsFor('/a', '/b')).toEqual(['/a', '/b'])

  // Without a readable index no image file is known, and opening the folder removes them all.
  await restart(() => writeFile(join(folder, 'index.encrypted'), 'damaged'))
  expect(await imageFiles()).toEqual([])
})

test('an image that is forgotten while it is still being stored leaves nothing', async () => {
  const { downloadsFor, forget, restart, imageFiles } = await aCache()
  await downloadsFor('/a', '/b')
  // The read has returned, but '/b' may still be waiting to be written. The removal queues behind
  // that write.
  forget('/b')
  await restart()
  expect(await imageFiles()).toHaveLength(1)
  expect(await downloadsFor('/a', '/b')).toEqual(['/b'])
})

test('with an unreadable key images are still served, and the key is not replaced', async () => {
  const { folder, downloadsFor, restart } = await aCache()
  const keyFile = join(folder, 'key.encrypted')
  // The folder can't be opened with this key, so the cache works from memory alone: the second
  // read of '/a' is still a hit.
  await restart(() => writeFile(keyFile, 'damaged'))
  expect(await downloadsFor('/a', '/a')).toEqual(['/a'])
  await restart()
  expect(await readFile(keyFile, 'utf8')).toBe('damaged')
})

test.each([
  [404, 'image/png'],
  [200, 'image/svg+xml'],
])('an answer %i of type %s is neither served nor kept', async (status, contentType) => {
  const { read, downloadsFor } = await aCache()
  const reply = { status, contentType, bytes: new Uint8Array(1), requestId: '' }
  await expect(read('/a', async () => reply)).rejects.toMatchObject({ code: 'IMAGE_UNAVAILABLE' })
  // A good answer is downloaded afterwards, so nothing of the bad one was kept.
  expect(await downloadsFor('/a')).toEqual(['/a'])
})
