/*
 * Pins the limit of the bounded readers as inclusive: exactly that many bytes pass, one more
 * throws. Streams in memory cover the counting, real files cover what is refused before any
 * reading.
 */
import { symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { readBounded, readFileBounded, TooLargeError } from './read-bounded.ts'

const streamOf = (...texts: string[]) => Readable.from(texts.map(text => Buffer.from(text)))

test.each([
  [[], ''],
  [['ab', 'cd'], 'abcd'],
])('%j fits into four bytes', async (chunks, text) => {
  expect(String(await readBounded(streamOf(...chunks), 4))).toBe(text)
})

test('one byte too many ends the source', async () => {
  // The count goes from 2 to 5, over the limit of 4. Throwing inside `for await` destroys the
  // stream, so the third chunk is never asked for.
  const source = streamOf('ab', 'cde', 'never read')
  await expect(readBounded(source, 4)).rejects.toThrow(TooLargeError)
  expect(source.destroyed).toBe(true)
})

test('a file is read within its limit, but no link and no folder', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, 'file')
  const link = join(folder, 'link')
  await writeFile(file, 'abcd')
  await symlink(file, link)
  expect(String(await readFileBounded(file, 4))).toBe('abcd')
  await expect(readFileBounded(file, 3)).rejects.toThrow(TooLargeError)
  // The link already fails to open; the folder opens, but is no regular file.
  await expect(readFileBounded(link, 4)).rejects.toThrow()
  await expect(readFileBounded(folder, 4)).rejects.toThrow()
})
