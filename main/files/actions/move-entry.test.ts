/*
 * Checks on real files in a temporary folder how `moveEntry` and `respellEntry` end, by their
 * result and by what is left on disk. The file functions are spied on, so they still work, but one
 * call can be made to fail and calls can be counted.
 */
import { link, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { moveEntry, respellEntry } from './move-entry.ts'

vi.mock('node:fs/promises', { spy: true })

async function moveWhereLinksFail(code: string) {
  const root = await temporaryFolder()
  await writeFile(join(root, 'a'), 'acgt')
  // Only the next `link` fails, which is the one that `moveEntry` tries for a plain file.
  vi.mocked(link).mockRejectedValueOnce(Object.assign(new Error(code), { code }))
  const outcome = await moveEntry({ root, path: join(root, 'a') }, { root, path: join(root, 'b') }).catch(
    error => error.code,
  )
  return [outcome, await folderContents(root)]
}

test('a file is also renamed on a disk without hard links', async () => {
  expect(await moveWhereLinksFail('EPERM')).toEqual([undefined, { b: 'acgt' }])
})

// `b` and `B` differ only in case but are two files, so neither may replace the other. `c` is the
// same file as `a`, but not the same letters.
test.each([
  ['a', 'A', true],
  ['a', 'a', false],
  ['a', 'c', false],
  ['b', 'B', false],
])('where both spellings lead to the same file, %s can become %s: %s', async (name, newName, isRespelt) => {
  const root = await temporaryFolder()
  const at = (name: string) => ({ root, path: join(root, name) })
  for (const file of ['a', 'b', 'B']) await writeFile(at(file).path, file)
  // A second link stands for a disk that ignores case.
  for (const spelling of ['A', 'c']) await link(at('a').path, at(spelling).path)
  vi.mocked(rename).mockClear()
  expect(await respellEntry(at(name), at(newName))).toBe(isRespelt)
  expect(rename).toHaveBeenCalledTimes(Number(isRespelt))
})

test('a file stays when its target is on another disk', async () => {
  expect(await moveWhereLinksFail('EXDEV')).toEqual(['CROSS_VOLUME', { a: 'acgt' }])
})
