/*
 * Writes real files and looks at what remains: the content and permission bits after success, the
 * folder's entries after failure.
 */
import { mkdir, readdir, readFile, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { writeAtomic } from './write-atomic.ts'

test('the file and the folders made for it are private', async () => {
  const path = join(await temporaryFolder(), 'account', 'state.json')

  await writeAtomic(path, 'old')
  // The second write finds the folder in place and has to replace a file.
  await writeAtomic(path, 'new')

  expect(await readFile(path, 'utf8')).toBe('new')
  expect((await stat(path)).mode & 0o777).toBe(0o600)
  expect((await stat(dirname(path))).mode & 0o777).toBe(0o700)
})

test('a write that fails leaves nothing behind', async () => {
  const folder = await temporaryFolder()
  // A folder in the target's place lets the temporary file be written and fails only the rename.
  await mkdir(join(folder, 'taken'))

  await expect(writeAtomic(join(folder, 'taken'), 'new')).rejects.toThrow()

  expect(await readdir(folder)).toEqual(['taken'])
})
