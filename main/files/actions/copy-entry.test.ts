/*
 * Makes the write to a copy's target fail and checks that only the source is left in the folder.
 */
import { open, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { copyEntry } from './copy-entry.ts'

vi.mock('node:fs/promises', { spy: true })

test('a copy that the disk has no room for leaves no part of the file', async () => {
  const folder = await temporaryFolder()
  const actual = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises')
  await writeFile(join(folder, 'a'), 'acgt')
  // Calls the real `open`, since the mocked one would call itself. Only the target is opened with
  // `wx`, so the source still reads normally and the failure comes after the target exists.
  vi.mocked(open).mockImplementation(async (path, flags, mode) => {
    const file = await actual.open(path, flags, mode)
    if (flags === 'wx') vi.spyOn(file, 'writeFile').mockRejectedValue(new Error('ENOSPC'))
    return file
  })
  await expect(copyEntry(join(folder, 'a'), join(folder, 'b'))).rejects.toThrow('ENOSPC')
  expect(await readdir(folder)).toEqual(['a'])
})
