/*
 * Runs the storage client against local test services: which addresses are accepted, whether bytes
 * come back as they went up, and how refusals and broken exchanges are told apart. `anUpload`
 * prepares one object and gives `upload` and `download` for it. Both use the same size and digest,
 * so a download can be compared directly with what was sent.
 */
import { createHash, randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MiB } from '../../../lib/pure/sizes.ts'
import { faults } from '../../../tests/support/services.ts'
import { aDriveAccount } from '../drive.fixture.ts'
import { storageUrl } from './storage-url.ts'

// The cases fail, in order, for missing TLS, a user name, a longer domain, another domain, a
// dotted bucket, no bucket, a bucket named only in the path, no scheme, and no string at all.
test.each([
  'http://b.cos.r.storage.localhost/',
  'https://user@b.cos.r.storage.localhost/',
  'https://b.cos.r.storage.localhost.example.com/',
  'https://b.cos.r.other-storage.localhost/',
  'https://a.b.cos.r.storage.localhost/',
  'https://cos.r.storage.localhost/',
  'https://example.com/b.cos.r.storage.localhost',
  'b.cos.r.storage.localhost',
  undefined,
])('%s is no address of the storage', address => {
  expect(() => storageUrl(address, '无效')).toThrow('无效')
})

async function anUpload(bytes: Buffer) {
  const { services, storage, root } = await aDriveAccount()
  const content = { sizeBytes: bytes.length, md5: createHash('md5').update(bytes).digest('base64') }
  services.office.objects.open('object', 1)
  const urlFor = (method: 'GET' | 'PUT') =>
    storageUrl(services.office.objects.addressFor({ method, objectId: 'object', part: 1, ...content }), '')
  const stop = new AbortController()
  const limits = { timeoutMs: 60_000, signal: stop.signal }
  // Runs `between` once the first half has been taken, so a test can throw or abort in the middle
  // of a body. An empty buffer gives two empty chunks.
  async function* halves(between?: () => void) {
    yield bytes.subarray(0, bytes.length / 2)
    between?.()
    yield bytes.subarray(bytes.length / 2)
  }
  const upload = (between?: () => void, timeoutMs = limits.timeoutMs) =>
    storage.upload(urlFor('PUT'), halves(between), content, { ...limits, timeoutMs })
  const download = async () => {
    const path = join(root, randomUUID())
    const received = await storage.download(urlFor('GET'), path, { ...limits, limitBytes: bytes.length })
    // A refused download gives undefined and writes no file, so the file is read only after a
    // success.
    return received && { ...received, isSame: bytes.equals(await readFile(path)) }
  }
  return { services, content, stop, upload, download }
}

test.each([0, 3 * MiB])('%i bytes go up and come back', async sizeBytes => {
  const { content, upload, download } = await anUpload(Buffer.alloc(sizeBytes, 'acgt'))
  expect(await upload()).toBe(true)
  expect(await download()).toEqual({ ...content, isSame: true })
})

test('a redirect is a refusal, and its target gets no request', async () => {
  const { services, upload, download } = await anUpload(Buffer.from('acgt'))
  // A 307 asks for the same method and body again, so a client that followed it would leave a
  // request at `/elsewhere`.
  services.faults.always(/objects/, faults.answerWith(307, '', { location: `${services.origin}/elsewhere` }))
  expect(await upload()).toBe(false)
  expect(await download()).toBeUndefined()
  expect(services.requests('/elsewhere')).toEqual([])
})

test('each way of breaking off is told by its own error', async () => {
  const { services, stop, upload, download } = await anUpload(Buffer.alloc(3 * MiB))
  // One error object serves for both the throw and the abort, so `toBe` shows that it arrives
  // unwrapped.
  const reason = new Error('the reason')
  services.faults.next(/^PUT/, faults.dropRequest())
  await expect(upload()).rejects.toMatchObject({ code: 'NETWORK_UNAVAILABLE' })
  // Stores the object, so that the next download has a body to be cut.
  await upload()
  services.faults.next(/^GET \/objects/, faults.cutAfter(10))
  await expect(download()).rejects.toMatchObject({ code: 'NETWORK_UNAVAILABLE' })
  await expect(
    upload(() => {
      throw reason
    }),
  ).rejects.toBe(reason)
  // The first upload has 20 ms against a delay of 60 seconds, so its deadline ends it. The second
  // keeps the long limit and is ended by the abort.
  services.faults.always(/^PUT/, faults.delay(60_000))
  await expect(upload(undefined, 20)).rejects.toMatchObject({ name: 'TimeoutError' })
  await expect(upload(() => stop.abort(reason))).rejects.toBe(reason)
})
