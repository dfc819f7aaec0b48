/*
 * These tests drive the document store through a fake project and check which tabs are open, which
 * is active and how often the disk was read. Slow reads are held back with deferred promises, so
 * that a tab choice, a mode switch or a rename can overtake them. A reload is played by ending one
 * start and starting the same project again, which keeps the remembered view.
 */
import { expect, test } from 'vitest'
import type { ProjectPreviewFile } from '../../../common/files/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { pass } from '../../base/page.fixture.ts'
import { aProject } from '../file-workbench.fixture.ts'
import type { DocumentStore } from './document-store.ts'

/**
 * Writes the tabs as one line with previews in parentheses: a pinned b and a preview c give "b
 * (c)".
 */
const strip = ({ state }: DocumentStore) => state.tabs.map(({ path, fixed }) => (fixed ? path : `(${path})`)).join(' ')

test('a preview gives way to the next file, a pinned tab stays, and an open file is not read again', async () => {
  const { fake, start } = aProject({ a: '', b: '', c: '' })
  const { documents, editing } = await start()
  await documents.openFile('a')
  await documents.openFile('b')
  expect(strip(documents)).toBe('(b)')
  await documents.openFile('b', { fixed: true })
  await documents.openFile('c')
  expect(strip(documents)).toBe('b (c)')
  // Four opens make three reads, for a, b and c. The second open of b only pins its tab.
  expect(fake.askedKind('vrd:file-action', 'read').length).toBe(3)
  editing.closeTab('c')
  // With the active tab gone, the first one left takes over.
  expect(documents.state.activePath).toBe('b')
})

test.each([
  ['a.txt', undefined, 30_000],
  ['a.DOCX', undefined, 150_000],
  ['large.txt', 'its stamp', 150_000],
])('the read of %s times out, and can be retried', async (path, stamp, limitMs) => {
  const { fake, folder, start } = aProject({ [path]: '' })
  const { documents } = await start()
  fake.answerKinds('vrd:file-action', { read: () => deferred<never>().promise })
  void documents.openFile(path, { stamp })
  // One millisecond short of the limit the read must still be waiting, and the next one ends it.
  await pass(limitMs - 1)
  expect(documents.state.phase).toBe('loading')
  await pass(1)
  expect(documents.state).toMatchObject({ phase: 'timedOut', openError: '读取超时，请重试或取消。' })
  folder.serve()
  await documents.retryLoad()
  // The retry repeats the options of the last open, so the user's consent to a large file goes
  // along and is not asked for again.
  expect(fake.askedKind('vrd:file-action', 'read').at(-1)?.confirmedLargeFileStamp).toBe(stamp)
  expect(documents.state).toMatchObject({ phase: 'ready', activePath: path })
})

test('choosing a tab abandons a slow read', async () => {
  const { fake, folder, start } = aProject({ a: '' })
  const { documents } = await start()
  await documents.openFile('a')
  const slow = deferred<ProjectPreviewFile>()
  fake.answerKinds('vrd:file-action', { read: () => slow.promise })
  const opening = documents.openFile('b')
  documents.selectTab('a')
  // This answer comes under an older serial than the tab choice, so b gets no tab.
  slow.resolve(folder.write('b', ''))
  await opening
  expect(strip(documents)).toBe('(a)')
  expect(documents.state.phase).toBe('ready')
})

test('who asks to edit while the next file is still being read gets that file’s editor', async () => {
  const { fake, folder, start } = aProject({ a: '', b: '' })
  const { documents, editing } = await start()
  await documents.openFile('a')
  const slow = deferred<ProjectPreviewFile>()
  fake.answerKinds('vrd:file-action', { read: () => slow.promise })
  const opening = documents.openFile('b')
  const [shown] = documents.state.tabs
  // The preview of a was in render mode when b was asked for and is in edit mode when b arrives.
  // That change is what carries the editor over to b.
  if (shown) await editing.switchMode(shown, 'edit')
  slow.resolve(folder.write('b', ''))
  await opening
  expect(documents.state.tabs).toMatchObject([{ path: 'b', mode: 'edit' }])
  folder.serve()
  await documents.openFile('a')
  // Here b was already in edit mode when a was asked for, so nothing changed during the read and a
  // opens rendered.
  expect(documents.state.tabs).toMatchObject([{ path: 'a', mode: 'render' }])
})

test('a link that leads out of the project opens nothing', async () => {
  const { start } = aProject({ 'a.md': '' })
  const { documents } = await start()
  await documents.openFile('a.md')
  await documents.followPreviewLink('/etc/passwd', '/projects/rna-seq')
  // The parentheses show that the refused link did not even pin the page it is on.
  expect(strip(documents)).toBe('(a.md)')
  expect(documents.state.openError).toBe('此文件不在当前项目目录内，请先切换到对应项目。')
})

test('tabs follow a renamed directory, and the active one is opened again after a reload', async () => {
  const { start } = aProject({ 'run/a': '', 'run2/b': '' })
  const { files, documents, end } = await start()
  await documents.openFile('run2/b', { fixed: true })
  await documents.openFile('run/a')
  files.commands.startRename('run')
  await files.commands.commitInlineEdit(' done ')
  // The spaces around the name are trimmed, and run2 stays as it is, since it only begins with the
  // same letters as run.
  expect(strip(documents)).toBe('run2/b (done/a)')
  end()
  const reloaded = await start()
  await reloaded.documents.reopenLastFile()
  // Only the active tab is remembered, and it comes back pinned.
  expect(strip(reloaded.documents)).toBe('done/a')
})

test('a file that was closed last stays closed after a reload', async () => {
  const { start } = aProject({ a: '' })
  const { documents, editing, end } = await start()
  await documents.openFile('a')
  editing.closeTab('a')
  end()
  const reloaded = await start()
  await reloaded.documents.reopenLastFile()
  expect(strip(reloaded.documents)).toBe('')
})

test('a renamed file is read again, and takes the place of a deleted one’s tab unless that holds edits', async () => {
  const { fake, folder, start } = aProject({ a: 'a', b: 'b', c: 'c' })
  const { files, documents, editing } = await start()
  for (const path of ['a', 'b', 'c']) await documents.openFile(path, { fixed: true })
  editing.edit('c', 'unsaved')
  for (const path of ['b', 'c']) folder.remove(path)
  async function rename(path: string, name: string) {
    files.commands.startRename(path)
    await files.commands.commitInlineEdit(name)
    // The command does not wait for its check of the open files, so the test gives that check time
    // to read.
    await pass()
    return documents.state.tabs.map(tab => `${tab.path}=${tab.buffer}`)
  }
  // The clean tab of the deleted b gives way to the renamed file, whose content is "a".
  expect(await rename('a', 'b')).toEqual(['b=a', 'c=unsaved'])
  expect(fake.askedKind('vrd:file-action', 'read').map(({ path }) => path)).toEqual(['a', 'b', 'c', 'b'])
  // The tab of c holds an unsaved edit, so it is not replaced and the renamed file's tab keeps the
  // path b.
  expect(await rename('b', 'c')).toEqual(['b=a', 'c=unsaved'])
})

test('a file that is renamed while it is being read opens under its new name', async () => {
  const { fake, folder, start } = aProject({ 'a.docx': '' })
  const { files, documents } = await start()
  const slow = deferred<ProjectPreviewFile>()
  fake.answerKinds('vrd:file-action', { read: () => slow.promise })
  const opening = documents.openFile('a.docx')
  await pass()
  folder.serve()
  files.commands.startRename('a.docx')
  await files.commands.commitInlineEdit('b.docx')
  // The rename has already started a second read for b.docx. This answer to the first one arrives
  // under an old serial and is dropped.
  slow.resolve(folder.write('a.docx', ''))
  await opening
  expect(strip(documents)).toBe('(b.docx)')
  expect(documents.state.phase).toBe('ready')
})
