/*
 * Checks how stored window preferences are read, written and recovered, on real files in a
 * temporary folder. Where a write matters, a second WindowPreferences reads the path again, so the
 * result comes from the disk and not from the first object's memory.
 */
import { mkdir, rmdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { unreadableCopies } from '../../../tests/support/folder-contents.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { WindowPreferences } from './window-preferences.ts'

const aPath = async () => join(await temporaryFolder(), 'window-preferences.json')

// "quit" is accepted but becomes "background". A hint of the wrong type falls back to false alone,
// while an unknown closeAction rejects the whole record, so its hint of true is lost with it.
test.each([
  ['{"closeAction":"quit","backgroundHintSeen":true}', true],
  ['{"closeAction":"background","backgroundHintSeen":"yes"}', false],
  ['{"closeAction":"minimize","backgroundHintSeen":true}', false],
  ['{"closeAct', false],
])('%s is read with the hint seen: %s', async (text, backgroundHintSeen) => {
  const path = await aPath()
  await writeFile(path, text)
  expect(await new WindowPreferences(path).load()).toEqual({ closeAction: 'background', backgroundHintSeen })
})

test('a failed write keeps the old value, fails the flush and does not refuse the next write', async () => {
  const path = await aPath()
  const preferences = new WindowPreferences(path)
  // A folder in the file's place makes the write fail until rmdir takes it away.
  await mkdir(path)

  await expect(preferences.update({ backgroundHintSeen: true })).rejects.toThrow()
  await expect(preferences.flush()).rejects.toThrow()
  expect(preferences.snapshot().backgroundHintSeen).toBe(false)

  await rmdir(path)
  await preferences.update({ backgroundHintSeen: true })
  expect(await new WindowPreferences(path).load()).toMatchObject({ backgroundHintSeen: true })
})

test('a file that was not understood is kept before it is replaced', async () => {
  const folder = await temporaryFolder()
  const path = join(folder, 'window-preferences.json')
  await writeFile(path, '{"closeAction":')
  const preferences = new WindowPreferences(path)
  await preferences.load()

  // The first update copies the broken text and clears the mark, so the second has nothing to
  // keep.
  await preferences.update({})
  await preferences.update({})

  expect(await unreadableCopies(folder)).toEqual(['{"closeAction":'])
})
