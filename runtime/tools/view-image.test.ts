/*
 * Runs turns in which a scripted model calls the tool, then looks at what the model was sent and
 * which items the thread holds.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { aSession, picturesOf, toolNamesOf } from '../../tests/support/runtime/index.ts'
import { callTool, runCommand } from './tool-calls.fixture.ts'

test('a figure reaches the model and the conversation', async () => {
  const session = await aSession()
  const path = join(session.folder, 'volcano.png')
  await sharp({ create: { width: 40, height: 30, channels: 3, background: 'red' } }).toFile(path)

  expect(await callTool(session, 'view_image', { path: 'volcano.png', show: false })).toContain('40 × 30')
  const [picture = ''] = picturesOf(session.model.lastRequest)
  // The base64 text follows the comma of the data URL. Decoding it shows that a readable picture
  // arrived, not just a string.
  expect(await sharp(Buffer.from(picture.split(',')[1] ?? '', 'base64')).metadata()).toMatchObject({ width: 40 })
  expect(await session.thread.items('imageView')).toMatchObject([{ path, show: false, status: 'completed' }])
})

test('what is no picture, or too large to be shown, is refused', async () => {
  const session = await aSession()
  await writeFile(join(session.folder, 'text.png'), 'not a picture')
  // A named pipe isn't a regular file, and opening one to read can wait for a writer without end.
  await runCommand(session, 'mkfifo pipe.png')
  expect(await callTool(session, 'view_image', { path: 'text.png' })).toContain('is not a PNG')
  expect(await callTool(session, 'view_image', { path: 'pipe.png' })).toContain('There is no file')
  // Uncompressed, 2700 × 2700 pixels of 3 bytes take 21,870,000 bytes, just over the limit of
  // 20,971,520. Compression would bring a plain red square far below it.
  await sharp({ create: { width: 2700, height: 2700, channels: 3, background: 'red' } })
    .png({ compressionLevel: 0 })
    .toFile(join(session.folder, 'large.png'))
  expect(await callTool(session, 'view_image', { path: 'large.png' })).toContain('Make a smaller copy')
  expect(await session.thread.items('imageView')).toEqual([])
})

test('a model that takes no pictures is not offered the tool', async () => {
  const { thread, model } = await aSession({ catalogEntry: { input_modalities: ['text'] } })
  await thread.run('Hello.')
  expect(toolNamesOf(model.lastRequest)).not.toContain('view_image')
})
