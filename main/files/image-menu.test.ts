/*
 * Runs both image handlers against a core whose shell records its calls and lets the test answer
 * dialogs and menus. Covered are the name offered for saving, the replacing of an existing file,
 * and the edges of the area in which an image can be copied.
 */
import { link, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { aRunningCore } from '../core/desktop-core.fixture.ts'
import { copyImageAtPoint, showImageMenu } from './image-menu.ts'

/**
 * The name has a folder, a forbidden character and the wrong extension, and `x` has a fraction, so
 * each correction shows in the results.
 */
const request = { dataURL: 'data:image/gif;base64,R0lGODlh', name: 'a\\b:c.jpeg', x: 1.6, y: 2 }

test('the menu saves the image under a safe name, and refuses bytes of another type', async () => {
  const core = await aRunningCore()
  const path = join(await temporaryFolder(), 'saved.gif')
  core.shell.dialogs.saveDialogs.answer(path)
  // Not awaited here, because the promise settles only after the menu is answered on the next
  // line.
  const shown = showImageMenu(core, request)
  core.shell.popups[0]?.choose('另存为…')
  await shown
  expect(core.shell.dialogs.saveDialogs.shown).toMatchObject([{ defaultPath: 'b_c.gif' }])
  expect(await readFile(path, 'utf8')).toBe('GIF89a')
  const mislabelled = { ...request, dataURL: request.dataURL.replace('gif', 'png') }
  await expect(showImageMenu(core, mislabelled)).rejects.toThrow('图像内容不可用。')
})

test('a picture that was there before is replaced whole, not written over', async () => {
  const core = await aRunningCore()
  const folder = await temporaryFolder()
  const path = join(folder, 'saved.gif')
  const sameFile = join(folder, 'same.gif')
  await writeFile(path, 'old')
  // Both names now lead to the same file. Writing in place would change `same.gif` too.
  await link(path, sameFile)
  core.shell.dialogs.saveDialogs.answer(path)
  const shown = showImageMenu(core, request)
  core.shell.popups[0]?.choose('另存为…')
  await shown
  expect(await readFile(path, 'utf8')).toBe('GIF89a')
  expect(await readFile(sameFile, 'utf8')).toBe('old')
})

test('an image is copied only from the visible page', async () => {
  const core = await aRunningCore()
  await copyImageAtPoint(core, request)
  expect(core.shell.calls).toContainEqual(['clipboard.copyImageAt', { x: 2, y: 2 }])
  // Positions count from 0, so the width itself is the first one outside.
  await expect(copyImageAtPoint(core, { x: core.shell.window.contentSize().width, y: 0 })).rejects.toThrow('可见区域')
  await expect(copyImageAtPoint(core, { x: -1, y: 0 })).rejects.toThrow('图片位置无效。')
})
