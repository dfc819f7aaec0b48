/*
 * Covers a download whose target lies on another disk, where the plain rename fails and the
 * content is copied into a temporary sibling first. The same download is moved twice, so a failed
 * attempt must leave both it and the old target intact.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { smallDisk } from '../../tests/support/machine/small-disk.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { moveToChosenFile } from './move-to-chosen-file.ts'

test('a file on another disk is replaced by the whole download, or stays as it was', async context => {
  const disk = await smallDisk(context)
  const taken = join(await temporaryFolder(), 'taken')
  const path = join(disk.folder, 'reads.csv')
  await writeFile(taken, 'new'.repeat(30_000))
  await writeFile(path, 'old')

  await disk.fill()
  await expect(moveToChosenFile(taken, path)).rejects.toThrow('ENOSPC')
  expect(await readFile(path, 'utf8')).toBe('old')
  // The sibling is removed even when writing it failed.
  expect(await readdir(disk.folder)).toEqual(expect.not.arrayContaining([expect.stringContaining('.vrd')]))

  await disk.repair()
  await moveToChosenFile(taken, path)
  expect(await readFile(path, 'utf8')).toBe('new'.repeat(30_000))
  expect(await readdir(disk.folder)).toEqual(['reads.csv'])
})
