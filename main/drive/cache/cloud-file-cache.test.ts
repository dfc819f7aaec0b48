/*
 * Runs the cache against a test drive service, real folders and a clock that can be moved ahead.
 * The tests follow a file from its download through reuse, damage, sweeping, upload leases and the
 * clearing of its account. Most files hold the four bytes "acgt", so sizes and limits can be added
 * up by hand. Expiry is tested by setting aheadMs, counted from the start and not from the last
 * step.
 */
import { existsSync } from 'node:fs'
import { readdir, readFile, rename, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { faults } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aDriveAccount } from '../drive.fixture.ts'
import { storageUrl } from '../storage/storage-url.ts'
import type { DriveFileRequest } from './cache-entry.ts'
import type { CloudFileCache } from './cloud-file-cache.ts'

const dayMs = 86_400_000
const download = /^GET \/objects/

async function aCache(maxBytes?: number) {
  const made = await aDriveAccount({ maxBytes })
  const { services, root, addFile } = made
  function aRequest(name: string, content = 'acgt'): DriveFileRequest {
    const nodeId = addFile(name, content)
    const { download_url, content_md5, size_bytes } = services.office.drive.tickets.download(services.trial.id, nodeId)
    return {
      nodeId,
      name,
      contentDigest: content_md5,
      sizeBytes: size_bytes,
      downloadUrl: storageUrl(download_url, ''),
    }
  }
  // Only paths with a folder in them are listed, so the account folder itself, which stays after a
  // failed download, doesn't count as a file.
  const fileNames = async () => (await readdir(root, { recursive: true })).filter(name => name.includes('/'))
  return { ...made, aRequest, fileNames }
}

/**
 * Releases at once, so that a sweep may take the file. Tests that need it held call the cache
 * directly.
 */
async function fetchFile(cache: CloudFileCache, request: DriveFileRequest) {
  const { file, release } = await cache.getOrFetchLeased(request)
  release()
  return file
}

/** The first may only join one that began earlier. */
async function sweep(cache: CloudFileCache) {
  await cache.sweep()
  await cache.sweep()
}

test('a file is downloaded once, and again when its rights or its local size differ', async () => {
  const { cache, services, aRequest } = await aCache()
  const request = aRequest('结果.json')
  // Both calls miss and share one download, so both report hit as false.
  const [first, joined] = await Promise.all([fetchFile(cache, request), fetchFile(cache, request)])
  expect(joined).toEqual(first)
  // Each of the two Chinese characters becomes an underscore. The key in front keeps this .json
  // file from being taken for metadata.
  expect(first.path).toMatch(/\/[0-9a-f]{32}\/[0-9a-f]{64}-__\.json$/)
  await sweep(cache)
  expect(await fetchFile(cache, request)).toEqual({ ...first, hit: true })
  expect(services.requests(download)).toHaveLength(1)

  // The rights' revision is part of the cache key, so this is another entry and leaves the first
  // alone.
  expect((await fetchFile(cache, { ...request, aclRevision: '2' })).cacheKey).not.toBe(first.cacheKey)
  // Two bytes instead of the four requested make the lookup miss, and the new download replaces
  // the file under the same key.
  await writeFile(first.path, 'ac')
  expect(await fetchFile(cache, request)).toEqual(first)
  expect(await readFile(first.path, 'utf8')).toBe('acgt')
})

// "wrong" has the right size but another MD5. "longer" has 5 bytes, within the limit of 10 but not
// the 4 requested, while the last answer has 12 and breaks the limit itself.
test.each([
  ['refused', faults.answerWith(403), '云盘文件下载失败。'],
  ['cut', faults.cutAfter(2), '网络连接暂不可用'],
  ['wrong', faults.answerWith(200, 'tgca'), '云盘文件校验失败。'],
  ['longer', faults.answerWith(200, 'acgta'), '云盘文件校验失败。'],
  ['beyond the limit', faults.answerWith(200, 'acgt'.repeat(3)), '云盘文件超过本地缓存限制。'],
])('a download that is %s leaves nothing', async (_how, fault, message) => {
  const { cache, services, aRequest, fileNames } = await aCache()
  services.faults.next(download, fault)
  await expect(fetchFile(cache, { ...aRequest('a'), maxBytes: 10 })).rejects.toThrow(message)
  expect(await fileNames()).toEqual([])
})

test('beyond the limit the least recently used file goes, unless it is held', async () => {
  const { cache, clock, aRequest } = await aCache(12)
  // Never released, so it survives although it was fetched first.
  const held = await cache.getOrFetchLeased(aRequest('held'))
  const used = aRequest('used')
  const unused = aRequest('unused')
  const files = [held.file, await fetchFile(cache, used), await fetchFile(cache, unused)]
  clock.aheadMs = 1000
  // Reading it again moves its file time a second ahead. Without this it would be older than
  // "unused" and go in its place.
  await fetchFile(cache, used)
  files.push(await fetchFile(cache, aRequest('new')))
  await sweep(cache)
  // Four files make 16 bytes against a limit of 12, so one removal is enough.
  expect(files.map(({ path }) => existsSync(path))).toEqual([true, true, false, true])
})

test('an unfinished upload keeps its source across a restart, for a week', async () => {
  const { cache, openCache, clock, root, aRequest, fileNames } = await aCache()
  const unfinished = await fetchFile(cache, aRequest('a'))
  const done = await fetchFile(cache, aRequest('b'))
  await writeFile(join(dirname(done.path), 'stray.tmp'), '')
  await sweep(cache)
  clock.aheadMs = 2 * dayMs
  // A name without a cache key in front is no cached file, so no lease is given.
  expect(await cache.leaseUploadSource(join(root, 'a'), 'task:0')).toBeUndefined()
  // By way of the real folder, as a transfer names it.
  const realRoot = join(await temporaryFolder(), 'cache')
  await rename(root, realRoot)
  await symlink(realRoot, root)
  // Not done, so the lease file stays until day 9, a week after day 2. The next line's upload is
  // done, and its lease goes at once.
  await (await cache.leaseUploadSource(unfinished.path.replace(root, realRoot), 'task:1'))?.finish(false)
  await (await cache.leaseUploadSource(done.path, 'task:2'))?.finish(true)

  clock.aheadMs = 8 * dayMs
  // A new cache has no leases in memory and must find the one on disk. The finished source with
  // its 4 bytes and the empty stray are both 8 days old and go.
  expect(await openCache().sweep()).toEqual({ removed: 2, bytes: 4 })
  expect(existsSync(unfinished.path)).toBe(true)
  // The lease ran out on day 9, so nothing protects the source any more.
  clock.aheadMs = 10 * dayMs
  await openCache().sweep()
  expect(await fileNames()).toEqual([])
})

test('what an account has left that nobody signed out goes after a week', async () => {
  const { cache, clock, services, signInDesk, aRequest, fileNames } = await aCache()
  await fetchFile(cache, aRequest('a'))
  const { phone, password } = services.addAccount()
  // Another account is current from here on, but the sweep still visits the first one's folder.
  await signInDesk.login({ phone, password })
  clock.aheadMs = 6 * dayMs
  await cache.sweep()
  // The metadata and the data of the one entry.
  expect(await fileNames()).toHaveLength(2)
  clock.aheadMs = 8 * dayMs
  await cache.sweep()
  expect(await fileNames()).toEqual([])
})

test('clearing the account ends a download that hangs, and the cache works again afterwards', async () => {
  const { cache, services, root, aRequest } = await aCache()
  const request = aRequest('a')
  const { arrived, release } = services.hold(download)
  // The catch is attached before the clear, so the rejection is already handled when it comes.
  const failure = fetchFile(cache, request).catch(error => error.message)
  await arrived
  // Ends while the server still holds its answer, which shows that the abort stops the download
  // and not the reply.
  await cache.clearAccount()
  release()
  expect(await failure).toBe('账户缓存已清理，请重新读取文件。')
  expect(await readdir(root)).toEqual([])
  // Needs a new abort signal: with the old one, already aborted, this request would fail as well.
  expect((await fetchFile(cache, request)).hit).toBe(false)
})
