/*
 * Follows staged attachments through a real temporary folder: added, restored by a second
 * instance, refused, limited in number, and cleaned up after a failed write.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { AttachmentStaging } from './attachment-staging.ts'

vi.mock('node:fs/promises', { spy: true })

const bytes = Buffer.from('{}')

// The JSON name is the delicate one, as its data file takes the name that metadata otherwise has.
test.each(['counts.CSV', 'notes', 'samples.json'])('%s is staged, restored and discarded', async name => {
  const folder = await temporaryFolder()
  const record = await new AttachmentStaging(folder).add({ name, bytes })
  // A fresh instance has nothing in memory, so the record must come from disk. `../other` isn't an
  // id and is passed over without an error.
  const staging = new AttachmentStaging(folder)
  await staging.restore([{ id: '../other' }, record])
  const [entry] = staging.resolve([record.id])
  expect(entry?.record).toEqual(record)
  expect(await readFile(entry?.path ?? '')).toEqual(bytes)
  expect(() => staging.resolve([record.id, record.id])).toThrow('附件列表无效。')
  await staging.discard()
  expect(await readdir(folder)).toEqual([])
})

test.each([
  ['a/b', '有效文件'],
  ['photo.PNG', '图片格式与内容不匹配。'],
])('%s is refused', async (name, message) => {
  await expect(new AttachmentStaging(await temporaryFolder()).add({ name, bytes })).rejects.toThrow(message)
})

// All nine start together, so the limit of eight holds only if each addition sees those before it.
test.each([
  [false, 8],
  [true, 9],
])('of nine files added at once, retained: %s keeps %i', async (retained, kept) => {
  const staging = new AttachmentStaging(await temporaryFolder(), retained)
  const results = await Promise.allSettled(Array.from({ length: 9 }, () => staging.add({ name: 'a', bytes })))
  expect(results.filter(({ status }) => status === 'fulfilled')).toHaveLength(kept)
})

test('a file that the disk has no room for leaves nothing behind', async () => {
  const folder = await temporaryFolder()
  const { writeFile: write } = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises')
  // Leaves a data file of one byte and then fails, so the clean-up has something to remove.
  vi.mocked(writeFile).mockImplementationOnce(async path => {
    await write(path, '{')
    throw new Error('ENOSPC')
  })
  await expect(new AttachmentStaging(folder).add({ name: 'a', bytes })).rejects.toThrow('ENOSPC')
  expect(await readdir(folder)).toEqual([])
})
