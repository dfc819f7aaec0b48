/*
 * These tests run file commands against a fake project and check what each leaves in the store, on
 * the fake disk and in the error text. Several hold one answer back with a deferred promise, so
 * that a second command can start before the first has finished.
 */
import { expect, test } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { pass } from '../../base/page.fixture.ts'
import { aProject, refusal } from '../file-workbench.fixture.ts'

// The empty path is the whole project, so the edit in a.txt blocks it. "a" is only a prefix of
// that name and no folder above it, so it opens.
test.each([
  ['', false],
  ['a.txt', false],
  ['a', true],
])('with unsaved edits in a.txt, "%s" can be shared: %s', async (path, opens) => {
  const { files, documents, editing } = await aProject({ 'a.txt': 'a' }).start()
  await documents.openFile('a.txt')
  editing.edit('a.txt', 'edited')
  await files.commands.openShare(path)
  expect(files.commands.state.shareTarget?.path).toBe(opens ? path : undefined)
  expect(files.access.state.operationError).toBe(opens ? '' : '请先保存此文件或目录中的未保存编辑，再分享。')
})

test('whoever says no to the trash is not told of a failure', async () => {
  const { fake, start } = aProject({ a: '' })
  const { files } = await start()
  fake.answerKinds('vrd:file-action', { trash: refusal('CANCELLED', '已取消。') })
  await files.commands.trash('a')
  expect(files.access.state.operationError).toBe('')
})

test('a slow paste leaves what was copied while it ran', async () => {
  const { fake, start } = aProject({ 'reads/a.fastq': '', 'b.txt': '' })
  const { commands } = (await start()).files
  const slow = deferred<null>()
  fake.answerKinds('vrd:file-action', { copy: () => slow.promise })
  commands.hold('reads', { move: false })
  const pasting = commands.paste('')
  // This puts a new object in the clipboard. The paste compares identity with the one it started
  // from, so it leaves this one alone.
  commands.hold('b.txt', { move: false })
  slow.resolve(null)
  await pasting
  expect(commands.state.clipboard).toEqual({ path: 'b.txt', move: false })
})

test('a file that is begun in a folder while its new name is on the way is made there', async () => {
  const { fake, folder, start } = aProject({ 'reads/a.fastq': '' })
  const { files, tree } = await start()
  const { commands } = files
  const slow = deferred<null>()
  fake.answerKinds('vrd:file-action', { rename: () => slow.promise })
  tree.select('reads')
  commands.startRename('reads')
  const renaming = commands.commitInlineEdit('runs')
  // The selection is still reads, so the new editor starts there and replaces the one whose name
  // was sent.
  commands.startCreate('file')
  await pass()
  // The held answer does no work on the folder, so the test moves the file by hand.
  folder.write('runs/a.fastq', '')
  folder.remove('reads')
  slow.resolve(null)
  await renaming
  await commands.commitInlineEdit('notes.txt')
  expect(folder.textOf('runs/notes.txt')).toBe('')
  expect(commands.state.inlineEditor).toBeNull()
})
