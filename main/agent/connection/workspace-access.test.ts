/*
 * Checks on real folders what a connection lists, reads and refuses, and which workspace it
 * returns to after a close. The path tests share one folder that holds a case for each rule.
 */
import { mkdir, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { aConnection } from './scripted-connection.fixture.ts'

async function aFilledFolder() {
  const { connection, folder } = await aConnection()
  await mkdir(join(folder, 'data'))
  for (const path of ['notes.md', '.hidden', 'data/large.txt', '../secret.txt'])
    await writeFile(join(folder, path), 'text')
  // Grows the file to 21 MiB without writing the content, which is enough to pass the preview
  // limit.
  await truncate(join(folder, 'data/large.txt'), 21 * 1024 * 1024)
  // The link leads to the parent folder, so `link/secret.txt` is the same outside file as
  // `../secret.txt`, but without any `..` in its path.
  await symlink(dirname(folder), join(folder, 'link'))
  return connection
}

test('a folder is listed without hidden names and links, and its files can be read', async () => {
  const connection = await aFilledFolder()
  expect((await connection.files('')).map(({ name }) => name).sort()).toEqual(['data', 'notes.md'])
  expect(await connection.readFile('notes.md')).toMatchObject({ path: 'notes.md' })
})

test.each([
  ['../secret.txt', 'INVALID_PATH'],
  ['link/secret.txt', 'INVALID_PATH'],
  ['/etc/passwd', 'INVALID_PATH'],
  [7, 'INVALID_PATH'],
  ['data/large.txt', 'PREVIEW_LIMIT'],
])('%s is refused with %s', async (path, code) => {
  await expect((await aFilledFolder()).readFile(path)).rejects.toMatchObject({ code })
})

test('the last folder comes back after a close, unless it is gone', async () => {
  const { connection, folder } = await aConnection()
  await connection.close()
  expect(await connection.snapshot()).toMatchObject({ workspace: { path: folder } })
  await connection.close()
  // Removed while closed, so the restore fails, yet the snapshot still resolves and carries the
  // error.
  await rm(folder, { recursive: true })
  expect(await connection.snapshot()).toMatchObject({
    workspace: null,
    error: '上次工作区不可用，请重新选择本地文件夹。',
  })
})
