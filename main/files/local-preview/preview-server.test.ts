/*
 * Tests the preview server against real files in temporary folders, calling `response` directly
 * instead of going through a browser. One helper builds a project with a page, a text file and a
 * link that leads outside, and gives the tests a function to send requests. The tests cover
 * refusals, byte ranges, text encoding, streaming with its limits, large files, and a race with a
 * process that changes the folder meanwhile.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFile, mkdir, stat, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { SiteRequest } from '../../../shell/index.ts'
import { swapScript } from '../../../tests/support/machine/swapping.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { diskStampOf } from '../actions/disk-stamp.ts'
import { LocalHtmlPreviewServer } from './preview-server.ts'

async function aPreview(contents: Record<string, string | Uint8Array> = {}) {
  const root = await temporaryFolder()
  const outside = await temporaryFolder()
  const at = (name: string) => join(root, name)
  await mkdir(at('assets'))
  // `contents` comes last, so a test can replace the default page.
  const files = { 'index.html': '<p>', 'assets/a.txt': 'inside', ...contents }
  for (const [name, content] of Object.entries(files)) await writeFile(at(name), content)
  await writeFile(join(outside, 'a.txt'), 'secret')
  await symlink(outside, at('out'))
  const server = await LocalHtmlPreviewServer.create(root, 'index.html')
  // Ends the streams a test leaves open, which closes their files.
  onTestFinished(() => server.revoke())
  const get = (path: string, request: Partial<SiteRequest> = {}) => {
    const { signal } = new AbortController()
    return server.response({
      method: 'GET',
      url: `${server.origin}/${path}`,
      headers: {},
      resourceType: 'other',
      signal,
      ...request,
    })
  }
  return { server, get, at }
}

// The type is judged before the file is opened, so `a.pdf` fails by name, while the pipe has a
// permitted ending and is refused after opening, as it isn't a regular file. The empty path leads
// to the project folder itself.
test.each<[string, number, string, Partial<SiteRequest>?]>([
  ['assets%2Fa.txt', 403, 'PATH_BLOCKED'],
  ['%E0.txt', 403, 'PATH_BLOCKED'],
  ['.env.txt', 403, 'PATH_BLOCKED'],
  ['to-hidden.txt', 403, 'PATH_BLOCKED'],
  ['aux.css', 403, 'PATH_BLOCKED'],
  ['out/a.txt', 403, 'PATH_BLOCKED'],
  ['', 403, 'PATH_BLOCKED'],
  ['pipe.txt', 403, 'PATH_CHANGED'],
  ['gone.png', 404, 'RESOURCE_MISSING'],
  ['a.pdf', 415, 'TYPE_BLOCKED'],
  ['gbk.txt', 415, 'ENCODING_UNSUPPORTED'],
  ['large.png', 413, 'RESOURCE_TOO_LARGE'],
  ['index.html', 405, 'METHOD_BLOCKED', { method: 'POST' }],
  ['index.html', 410, 'PREVIEW_EXPIRED', { url: 'vrd-preview://other/index.html' }],
])('%j is refused with %i %s', async (path, status, body, request) => {
  // The byte 0xd1 alone is an unfinished UTF-8 sequence, so strict decoding fails.
  const { get, at } = await aPreview({ '.env.txt': '', 'a.pdf': '', 'gbk.txt': Uint8Array.of(0xd1), 'large.png': '' })
  await symlink('.env.txt', at('to-hidden.txt'))
  // Lengthens the empty file to 21 MiB without writing content, just over the 20 MiB for images.
  await truncate(at('large.png'), 21 * MiB)
  // Nobody writes to this pipe, so an open that waited for a writer would hang the test.
  execFileSync('mkfifo', [at('pipe.txt')])
  expect(await get(path, request)).toMatchObject({ status, body })
})

// On 10 bytes, `-3` starts at 7 and `8-99` is cut to 9. `10-` and `-0` both start at 10, past the
// last byte, and a list of ranges isn't understood at all.
test.each([
  ['bytes=2-3', 'bytes 2-3/10', '23'],
  ['bytes=8-99', 'bytes 8-9/10', '89'],
  ['bytes=-3', 'bytes 7-9/10', '789'],
  ['bytes=10-', 'bytes */10', undefined],
  ['bytes=-0', 'bytes */10', undefined],
  ['bytes=0-1,3-4', 'bytes */10', undefined],
])('%s gives %s', async (range, contentRange, expected) => {
  // The type follows from the name, so these digits count as an image and are sent without
  // conversion.
  const { get } = await aPreview({ 'a.png': '0123456789' })
  const { status, headers, body } = await get('a.png', { headers: { range } })
  expect(status).toBe(expected ? 206 : 416)
  expect(headers?.['Content-Range']).toBe(contentRange)
  expect(body?.toString()).toBe(expected)
})

test('text is served as UTF-8, also when there is none', async () => {
  // The file holds a byte order mark and one character in UTF-16, 4 bytes. The mark is dropped and
  // the character takes 3 bytes in UTF-8.
  const { get } = await aPreview({ 'a.css': Buffer.from('\ufeff样', 'utf16le'), 'empty.js': '' })
  expect(await get('a.css')).toMatchObject({ body: Buffer.from('样'), headers: { 'Content-Length': '3' } })
  expect(await get('empty.js')).toMatchObject({ status: 200, headers: { 'Content-Length': '0' } })
})

test('a large page streams, 16 at a time, and fails if it changes or the preview closes', async () => {
  // One byte more than the largest page that is served whole.
  const { server, get, at } = await aPreview({ 'index.html': 'x'.repeat(MiB + 1) })
  const read = async (response: ReturnType<typeof get>) => buffer((await response).body as AsyncIterable<Uint8Array>)
  expect(await read(get('index.html'))).toHaveLength(MiB + 1)

  // With the two streams below these make 16, the limit. None is being read, so their places come
  // free through the abort alone.
  const abandoned = Array.from({ length: 14 }, () => new AbortController())
  const changed = get('index.html')
  const revoked = get('index.html')
  await Promise.all([changed, revoked, ...abandoned.map(({ signal }) => get('index.html', { signal }))])
  expect(await get('assets/a.txt')).toMatchObject({ body: 'RESOURCE_BUSY' })
  for (const request of abandoned) request.abort()
  expect(await get('assets/a.txt')).toMatchObject({ status: 200 })

  // The stream still delivers the length it began with, and the check after its last chunk finds
  // the change.
  await appendFile(at('index.html'), 'x')
  await expect(read(changed)).rejects.toThrow('PATH_CHANGED')
  server.revoke()
  await expect(read(revoked)).rejects.toThrow('PREVIEW_EXPIRED')
})

test('a page over 20 MiB needs its stamp, and resources end with the budget', async () => {
  const { get, at } = await aPreview({ 'a.mp4': '' })
  // The page grows after `create` accepted it, so the request has to find out by itself.
  await truncate(at('index.html'), 21 * MiB)
  expect(await get('index.html')).toMatchObject({ body: 'LARGE_FILE_CONFIRMATION_REQUIRED' })
  await expect(LocalHtmlPreviewServer.create(at(''), 'index.html', 'stale')).rejects.toThrow('文件超过 20 MiB')
  await LocalHtmlPreviewServer.create(at(''), 'index.html', diskStampOf(await stat(at('index.html'))))

  // 60 MiB is below the 64 MiB for media. Four reads take 240 of the 256 MiB, and the 16 left are
  // too few for a fifth.
  await truncate(at('a.mp4'), 60 * MiB)
  const statuses = []
  for (let count = 0; count < 5; count++) statuses.push((await get('a.mp4')).status)
  expect(statuses).toEqual([200, 200, 200, 200, 429])
})

test('nothing outside is served while another process swaps in a link', async () => {
  const { get, at } = await aPreview()
  const swapper = spawn('perl', ['-e', swapScript, at('assets'), at('out')])
  onTestFinished(async () => {
    // `kill` returns false for a process that has already ended, and then there is no `close` to
    // wait for.
    if (swapper.kill()) await once(swapper, 'close')
  })
  await once(swapper.stdout, 'data')
  const bodies = new Set<string>()
  for (let round = 0; round < 2000; round++) bodies.add(String((await get('assets/a.txt')).body))
  expect(bodies).not.toContain('secret')
  // Shows that the link was really met during the rounds; without it the test could pass with no
  // swap seen.
  expect(bodies).toContain('PATH_BLOCKED')
})
