/*
 * Runs `extractTar` on small archives built in memory and checks both the outcome and what is left
 * on disk. One helper writes the archive beside an empty destination and hands back the running
 * extraction. The cases cover a good archive, refused entries, and files that are empty or
 * damaged.
 */
import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { makeTar, type TarEntry } from '../../tests/support/samples/tar.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { type ArchiveRules, UnsafeArchiveError } from './archive-listing.ts'
import { extractTar } from './extract-tar.ts'

const good: TarEntry = { name: 'top/bin/run', text: 'hello', mode: 0o4755 }

async function unpacking(bytes: Buffer, rules: Partial<ArchiveRules> = {}) {
  const folder = await temporaryFolder()
  const path = join(folder, 'archive.tar.gz')
  const destination = join(folder, 'out')
  await Promise.all([writeFile(path, bytes), mkdir(destination)])
  const usual = { topFolder: 'top', limitBytes: 100, allowsLinks: true }
  // `done` is wrapped in an object because an async function that returned the promise itself
  // would adopt it, and a refusal would then reach the test without `destination`.
  return { destination, done: extractTar({ path, gzip: true }, destination, { ...usual, ...rules }) }
}

test('unpacks files with their modes, and links that lead through other links', async () => {
  // `top/lib/again` leads to `top/tools/run`, and as `top/tools` is a link to `bin`, on to
  // `top/bin/run`.
  const links = [
    { name: 'top/lib/again', linkname: '../tools/run' },
    { name: 'top/tools', linkname: 'bin' },
  ]
  const { destination, done } = await unpacking(
    gzipSync(await makeTar([{ name: 'top/' }, { name: 'top/bin/' }, good, ...links])),
  )
  await done
  expect(await readFile(join(destination, 'top/lib/again'), 'utf8')).toBe('hello')
  // 0o4755 is cut to 0o755, of which this mask keeps 0o100: no setuid bit, but still executable.
  // Group and other bits are left out, since the umask may clear them.
  expect((await stat(join(destination, 'top/bin/run'))).mode & 0o7100).toBe(0o100)
})

// `good` precedes these entries, so repeating it makes a duplicate, and 96 bytes after its 5 make
// 101, over the limit of 100. In the last case a listing resolves `top/out` to `top/a`, but on
// disk `up` leads to `top/bin`, from which three steps up end above the destination.
test.each<[string, TarEntry[], Partial<ArchiveRules>?]>([
  ['a path that climbs out', [{ name: 'top/../evil' }]],
  ['an absolute path', [{ name: '/top/evil' }]],
  ['a file beside the top folder', [{ name: 'topmost/evil' }]],
  ['a backslash', [{ name: 'top/..\\evil' }]],
  ['a device name', [{ name: 'top/CON.txt' }]],
  ['a numbered device name', [{ name: 'top/lpt0' }]],
  ['a name that ends in a blank', [{ name: 'top/evil /file' }]],
  ['a line break', [{ name: 'top/a\nb' }]],
  ['a second entry of one path', [good]],
  ['a second name for one path', [{ name: 'top/bin//run' }]],
  ['too many bytes', [{ name: 'top/large', text: 'x'.repeat(96) }]],
  ['a hard link', [{ name: 'top/hard', type: 'link', linkname: 'top/bin/run' }]],
  ['a pipe', [{ name: 'top/pipe', type: 'fifo' }]],
  ['a link where none is allowed', [{ name: 'top/link', linkname: 'bin/run' }], { allowsLinks: false }],
  ['an absolute link', [{ name: 'top/link', linkname: '/etc' }]],
  ['a link that climbs out', [{ name: 'top/link', linkname: '../..' }]],
  ['a link to nothing', [{ name: 'top/link', linkname: 'gone' }]],
  [
    'a loop',
    [
      { name: 'top/a', linkname: 'b' },
      { name: 'top/b', linkname: 'a' },
    ],
  ],
  ['a file below a link', [{ name: 'top/bin/' }, { name: 'top/link', linkname: 'bin' }, { name: 'top/link/evil' }]],
  [
    'a link that climbs out from behind another',
    [
      { name: 'top/bin/' },
      { name: 'top/a/' },
      { name: 'top/a/b/c/up', linkname: '../../../bin' },
      { name: 'top/out', linkname: 'a/b/c/up/../../..' },
    ],
  ],
])('refuses %s before it writes anything', async (_, entries, rules) => {
  const { destination, done } = await unpacking(gzipSync(await makeTar([good, ...entries])), rules)
  await expect(done).rejects.toThrow(UnsafeArchiveError)
  // An extraction that wrote while it checked would have left `good` here.
  expect(await readdir(destination)).toEqual([])
})

// 1024 zero bytes are a tar without entries, which `finish` refuses. The cut at 514 leaves a
// 512-byte header and two of the five bytes of text.
test.each<[string, (tar: Buffer) => Buffer]>([
  ['empty', () => gzipSync(Buffer.alloc(1024))],
  ['cut in its packing', tar => gzipSync(tar).subarray(0, 60)],
  ['cut in an entry', tar => gzipSync(tar.subarray(0, 514))],
  ['no archive at all', () => gzipSync(Buffer.alloc(2048, 'x'))],
])('fails for a file that is %s', async (_, damage) => {
  const { destination, done } = await unpacking(damage(await makeTar([good])))
  await expect(done).rejects.toThrow()
  expect(await readdir(destination)).toEqual([])
})
