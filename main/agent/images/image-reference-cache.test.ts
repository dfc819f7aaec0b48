/*
 * Drives the image reference cache by its requests, over a temporary folder and a clock that the
 * tests move by hand. The tests follow a reference from lease to commit, reuse and invalidation,
 * then cover the upload limit, refused commits and a damaged key file. A restart is a new cache
 * over the same folder, so only what reached the disk survives it.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { createDevelopmentSealer } from '../../core/storage/development-sealer.ts'
import { ImageReferenceCache, type ImageReferenceContext } from './image-reference-cache.ts'

const anImage = (digit = 'a') => ({
  sha256: digit.repeat(64),
  bytes: 10,
  mime: 'image/png',
  width: 2,
  height: 2,
  preparationVersion: 'v1',
})
/**
 * Lives for 4600 − 1000 = 3600 seconds, starting at the second where the test clock starts.
 */
const reference = { fileId: 'file-api-1', createdAt: 1000, expiresAt: 4600 }
const context = { owner: 'ada', provider: 'https://p.example', model: 'm', credential: 'key', runtime: 'r', check() {} }

async function aCache() {
  const root = await temporaryFolder()
  const time = { seconds: 1000 }
  const dependencies = { root, sealer: createDevelopmentSealer(root), clock: { now: () => time.seconds * 1000 } }
  let cache = new ImageReferenceCache(dependencies)
  // Asks to acquire the standard image unless told otherwise, so each test names only what
  // differs. It reads `cache` at the time of the call and so reaches the new one after a restart.
  const ask = (request: object = {}, other: Partial<ImageReferenceContext> = {}) =>
    cache.handle({ ...context, ...other }, { operation: 'acquire', image: anImage(), ...request })
  return {
    root,
    time,
    ask,
    status: async (...args: Parameters<typeof ask>) => (await ask(...args)).status,
    lease: async () => ((await ask()) as { lease: string }).lease,
    endRuntime: () => cache.releaseRuntime('r'),
    restart() {
      cache = new ImageReferenceCache(dependencies)
    },
  }
}

test('an image is uploaded once for a credential, and known after a restart until it nearly expires', async () => {
  const { time, ask, status, lease, restart } = await aCache()
  const held = await lease()
  // Waits although a second upload could still run, because this image already has a lease.
  const second = await status()
  expect(second).toBe('wait')
  expect(await ask({ operation: 'commit', lease: held, reference })).toEqual({ status: 'committed', persisted: true })

  restart()
  expect(await ask()).toEqual({ status: 'hit', reference: { ...reference, ...anImage() } })
  expect(await status({}, { credential: 'other' })).toBe('lease')
  // At second 4300 exactly five minutes remain. A hit needs more than that, so the image must be
  // uploaded again.
  time.seconds = reference.expiresAt - 300
  expect(await status()).toBe('lease')
})

test('an upload that the provider has lost is forgotten for good', async () => {
  const { ask, status, lease, restart } = await aCache()
  await ask({ operation: 'commit', lease: await lease(), reference })
  // Another file's id must leave the remembered reference alone.
  expect(await status({ operation: 'invalidate', fileId: 'file-api-2' })).toBe('unchanged')
  expect(await status({ operation: 'invalidate', fileId: reference.fileId })).toBe('invalidated')
  // Without the restart, the test would only show that memory forgot the reference, not that its
  // file went too.
  restart()
  expect(await status()).toBe('lease')
})

test('two uploads run at a time, until they run out or their runtime ends', async () => {
  const { time, status, endRuntime } = await aCache()
  const acquire = (digit: string) => status({ image: anImage(digit) })
  expect(await acquire('a')).toBe('lease')
  expect(await acquire('b')).toBe('lease')
  expect(await acquire('c')).toBe('wait')
  // This outlasts the first two leases. The next request drops both, which makes room for c and d.
  time.seconds += 610
  expect(await acquire('c')).toBe('lease')
  expect(await acquire('d')).toBe('lease')
  expect(await acquire('e')).toBe('wait')
  // Both leases belong to the runtime `r`, so this frees both places without moving the clock.
  endRuntime()
  expect(await acquire('e')).toBe('lease')
})

// The rows break one rule each: a lease used by another runtime, a lifetime one second over seven
// days, a width one above 8192, and an unknown field.
test.each([
  [{}, { runtime: 'other' }, 'IMAGE_REF_STALE_LEASE'],
  [{ reference: { ...reference, expiresAt: 1000 + 604_801 } }, {}, 'IMAGE_REF_INVALID'],
  [{ image: { ...anImage(), width: 8193 } }, {}, 'IMAGE_REF_INVALID'],
  [{ more: true }, {}, 'IMAGE_REF_INVALID'],
])('a commit with %j from %j is refused', async (request, other, code) => {
  const { ask, lease } = await aCache()
  await expect(ask({ operation: 'commit', lease: await lease(), reference, ...request }, other)).rejects.toThrow(code)
})

test('a scope key that is unreadable is not replaced', async () => {
  const { root, ask } = await aCache()
  // The damaged file is there before the first request, so the cache meets it when it works out
  // its first scope.
  await writeFile(join(root, 'scope-key.enc'), 'damaged')
  await expect(ask()).rejects.toThrow('IMAGE_REF_SECURE_STORAGE')
})
