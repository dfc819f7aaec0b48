/*
 * Runs the picture cache against a pretend service whose answers, clock and refusals each test can
 * change. The service logs whether it was asked for a lease or a download, and most tests compare
 * that log with what a read should have cost. Closing the cache between reads drops the leases and
 * the pictures in memory, so what follows has to come from disk. The last test reads the size of
 * pictures in several formats, whole and cut short.
 */
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import type { BusinessRequest } from '../../../common/account/index.ts'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { anAccount } from '../account.fixture.ts'
import { base64Sealer } from '../sealer.fixture.ts'
import { CollaborationImageCache } from './collaboration-image-cache.ts'
import { readImageGeometry } from './image-geometry.ts'

/**
 * Repeats one digit 32 times, which gives each digit a path of its own that needs a lease.
 */
const pathOf = (digit: number) =>
  `/api/v1/collaboration/direct-file-grants/direct_grant_${String(digit).repeat(32)}/preview`
const aPicture = (channels: 3 | 4 = 3) =>
  sharp({ create: { width: 301, height: 7, channels, background: { r: 9, g: 9, b: 9, alpha: 0.5 } } })

async function aCache() {
  const folder = await temporaryFolder()
  const picture = await aPicture().png().toBuffer()
  // Tests change this object while the cache is running. The fields of lease are laid over the
  // usual answer, and onDownload runs before a download is answered.
  const service = { status: 200, lease: {}, refused: [] as string[], now: 0, onDownload: async () => {} }
  const asked: string[] = []

  async function businessRequest({ method, body }: BusinessRequest) {
    asked.push(method === 'GET' ? 'download' : 'lease')
    if (method === 'GET') {
      await service.onDownload()
      return { status: 200, contentType: 'image/png', bytes: picture, requestId: '' }
    }
    const [path = ''] = (body as { paths: string[] }).paths
    // Grants 300 seconds, far more than the cache makes use of.
    const item = { path, allowed: !service.refused.includes(path), lease_seconds: 300, content_version: 'a'.repeat(64) }
    const bytes = Buffer.from(JSON.stringify({ items: [{ ...item, ...service.lease }] }))
    return { status: service.status, contentType: 'application/json', bytes, requestId: '' }
  }
  const cache = new CollaborationImageCache({
    folder,
    account: anAccount(),
    sealer: base64Sealer,
    clock: { now: () => ++service.now },
    requests: { businessRequest },
  })
  // Closes the cache when the test ends, also when it fails.
  onTestFinished(() => cache.close())
  const read = (path = pathOf(1)) => cache.read({ path, revision: 1 })
  /** Returns what the service was asked for it. */
  const requestsFor = (...paths: string[]) => Promise.all(paths.map(read)).then(() => asked.splice(0))
  return { folder, cache, service, read, requestsFor }
}

test('a kept picture is served only under a lease, of 30 seconds at most', async () => {
  const { cache, service, read, requestsFor } = await aCache()
  // Both spellings come down to one path, and the two overlapping reads share one lease and one
  // download.
  expect(await requestsFor(pathOf(1), pathOf(1).slice('/api'.length))).toEqual(['lease', 'download'])
  expect(await read()).toMatchObject({ contentType: 'image/png', imageGeometry: { width: 301, height: 7 } })
  // The clock is set on, and then back.
  for (const leapMs of [30_000, -10_000]) {
    // The first leap outlasts the 30 seconds that are left of the granted 300. The second puts the
    // clock before the time at which the newest lease was asked for, which ends that lease too.
    // The picture itself is still kept, so neither leap costs a download.
    service.now += leapMs
    expect(await requestsFor(pathOf(1))).toEqual(['lease'])
  }
  // The next read opens the cache anew: it has the picture from disk, but no lease.
  await cache.close()
  expect(await requestsFor(pathOf(1))).toEqual(['lease'])

  // The lease has to run out first, or the changed version would not be asked for.
  service.now += 30_000
  service.lease = { content_version: 'b'.repeat(64) }
  expect(await requestsFor(pathOf(1))).toEqual(['lease', 'download'])
})

// The second row answers for another path than the one asked about, which counts as no lease. The
// last one grants a lease that is over on arrival, hence the other message.
test.each([
  [{ lease: { allowed: false } }, '图片已失效或暂时无法核对权限。'],
  [{ lease: { path: pathOf(2) } }, '图片已失效或暂时无法核对权限。'],
  [{ status: 503 }, '图片已失效或暂时无法核对权限。'],
  [{ lease: { lease_seconds: 0 } }, '图片访问权限已过期，请重试。'],
])('with %j the kept copy is refused', async (change, message) => {
  const { service, read } = await aCache()
  await read()
  // Moves the clock past the lease of the first read, so that the second has to ask again.
  Object.assign(service, change, { now: 60_000 })
  await expect(read()).rejects.toMatchObject({ code: 'IMAGE_UNAVAILABLE', message })
})

test('without a lease a picture always comes from the service, and is never warm', async () => {
  const { cache, service, requestsFor } = await aCache()
  const unprotected = '/v1/collaboration/direct-file-grants/other/preview'
  // With this status the service counts as having no leases, where the 503 above is a refusal. The
  // picture is then downloaded each time, in the second round as well, although a copy was kept in
  // the first.
  service.status = 404
  for (let round = 0; round < 2; round++) {
    expect(await requestsFor(pathOf(1))).toEqual(['lease', 'download'])
    expect(await requestsFor(unprotected)).toEqual(['download'])
  }
  await cache.close()
  expect(await cache.warm(1)).toEqual([])
})

test('the warm pictures are those last used that may still be seen', async () => {
  const { cache, service, read } = await aCache()
  // Reading 1 again makes it the newest, so the order is 1, 3, 2. Closing after each read waits
  // until the picture and its time of use are stored.
  for (const digit of [1, 2, 3, 1]) {
    await read(pathOf(digit))
    await cache.close()
  }
  service.refused = [pathOf(3)]
  expect((await cache.warm(1)).map(image => image.path)).toEqual([pathOf(1), pathOf(2)])
})

test('an invalidation empties the disk, and fails the download that it overtakes', async () => {
  const { folder, cache, service, read } = await aCache()
  await read()
  // The invalidation comes while the second picture is being downloaded, after that read has taken
  // its guard.
  service.onDownload = () => cache.invalidate(1)
  await expect(read(pathOf(2))).rejects.toThrow('图片访问权限已变更。')
  const names = Object.keys(await folderContents(folder)).map(path => path.split('/').at(-1))
  // The index stays, rewritten without records, and so does the key; the image files are gone.
  expect(names.filter(name => name?.endsWith('.encrypted')).sort()).toEqual(['index.encrypted', 'key.encrypted'])
})

// The variants put the size in different places: progressive JPEG uses another frame marker, and
// the three kinds of WebP each have a chunk type of their own.
test.each([
  ['JPEG', aPicture().jpeg()],
  ['progressive JPEG', aPicture().jpeg({ progressive: true }).withMetadata()],
  ['lossy WebP', aPicture().webp()],
  ['lossless WebP', aPicture().webp({ lossless: true })],
  ['WebP with transparency', aPicture(4).webp()],
])('the size of a %s is read, and no cut of it gives another', async (_, picture) => {
  const bytes = await picture.toBuffer()
  expect(readImageGeometry(bytes)).toEqual({ width: 301, height: 7 })
  // Tries every shorter length from 0 up. A cut may hide the size, but must not yield a wrong one.
  const sizes = Array.from(bytes, (_byte, length) => readImageGeometry(bytes.subarray(0, length))?.width)
  expect(sizes.filter(width => width !== undefined && width !== 301)).toEqual([])
})
