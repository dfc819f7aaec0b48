/*
 * Checks the stamp against the hardest exchange, a file replaced by one that looks the same, and
 * against a symbolic link.
 */
import { rename, symlink, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { fileIdentity } from './file-identity.ts'

test('a file is told from its double, and a link to it is refused', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, 'file')
  const double = join(folder, 'double')
  for (const path of [file, double]) {
    await writeFile(path, 'same')
    // Both files now have size 4 and a modification time of 1000 ms, so only the inode can tell
    // them apart.
    await utimes(path, 1, 1)
  }
  const stamp = await fileIdentity(file)
  expect(await fileIdentity(file)).toBe(stamp)

  // The rename puts the double's inode at the old path and frees the name double, without which
  // creating the link would fail.
  await rename(double, file)
  await symlink(file, double)

  expect(await fileIdentity(file)).not.toBe(stamp)
  await expect(fileIdentity(double)).rejects.toMatchObject({ code: 'FILE_UNAVAILABLE' })
})
