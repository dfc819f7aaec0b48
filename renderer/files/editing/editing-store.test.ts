/*
 * Runs the editing store together with the other stores of a workbench, against a project folder
 * that the fixture fakes. Most tests open file `a`, type into it, change the folder or the answers
 * to requests, and let time go by with `pass`. They then compare the tab, the text on disk and the
 * edits stored for recovery. Several tests hold a request open or yield for a moment, in order to
 * type while a save or a read is under way.
 */
import { describe, expect, test } from 'vitest'
import type { ProjectPreviewFile } from '../../../common/files/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { pass } from '../../base/page.fixture.ts'
import { aProject, refusal } from '../file-workbench.fixture.ts'

/**
 * `tab` is a function because it has to look the tab up at the time of the check. Without `typed`
 * the tab stays clean.
 */
async function anOpenFile({ typed }: { typed?: string } = {}) {
  const project = aProject({ a: '原稿' })
  const workbench = await project.start()
  await workbench.documents.openFile('a')
  if (typed) workbench.editing.edit('a', typed)
  return { ...project, ...workbench, tab: () => workbench.documents.findTab('a') }
}

test('text typed during a save stays unsaved, and the own save is no foreign change', async () => {
  const { folder, editing, tab } = await anOpenFile({ typed: '一' })
  const saving = editing.saveTab('a')
  // Yields once, so that the save is under way with '一' before more is typed.
  await Promise.resolve()
  editing.edit('a', '一二')
  await saving
  await pass(3000)
  // The disk has the text from the start of the save, and the tab stays dirty for the rest. The
  // wait before leaves time for a check of the disk, which must not take the new stamp for someone
  // else's change.
  expect([folder.textOf('a'), tab()]).toMatchObject(['一', { buffer: '一二', dirty: true, conflict: false }])
})

// Cancelling doesn't take back a save that has begun, so '一' reaches the disk in the rows with a
// save. In each row the later text must remain in the tab, unsaved.
test.each([
  ['closing', true, '一'],
  ['leaving', true, '一'],
  ['leaving', false, '原稿'],
])('%s (with a save: %s) that is cancelled before its end keeps what is typed next', async (way, save, onDisk) => {
  const { folder, editing, leave, tab } = await anOpenFile({ typed: '一' })
  if (way === 'closing') editing.closeTab('a')
  else void leave()
  const ending = way === 'closing' ? editing.finishClose('a', { save }) : editing.finishLeave({ save })
  await Promise.resolve()
  editing.closeDialog()
  editing.edit('a', '一二')
  await ending
  // The recovery stores edits after 250 ms without a change, so the wait lets '一二' get there.
  await pass(250)
  expect([folder.textOf('a'), tab()]).toMatchObject([onDisk, { buffer: '一二', dirty: true }])
  expect(folder.recovery).toMatchObject({ a: { text: '一二' } })
})

// The first attempt comes 250 ms after the edit and fails. The next follows 15000 ms later, at
// about 15250 ms, and the two waits together reach 16000 ms.
test('edits that could not be kept for a restart are kept later, and the notice goes', async () => {
  const { fake, folder, files, editing } = await anOpenFile()
  fake.answerKinds('vrd:file-action', { recovery: refusal('NETWORK_UNAVAILABLE', '账户服务连接中断。') })
  editing.edit('a', '我的')
  await pass(1000)
  expect(files.access.state.operationError).toBe('账户服务连接中断。')
  expect(folder.recovery).toEqual({})
  folder.serve()
  await pass(15_000)
  expect([files.access.state.operationError, folder.recovery]).toMatchObject(['', { a: { text: '我的' } }])
})

// Caps Lock turns the key into a capital 'S' without Shift. The second press finds the tab clean,
// so there is one save request in all.
test('the shortcut saves under Caps Lock too, and writes nothing that is saved already', async () => {
  const { fake, folder } = await anOpenFile({ typed: '一' })
  for (const _ of ['save', 'save again']) {
    window.dispatchEvent(Object.assign(new Event('keydown'), { key: 'S', ctrlKey: true }))
    await pass()
  }
  expect(folder.textOf('a')).toBe('一')
  expect(fake.askedKind('vrd:file-action', 'save')).toHaveLength(1)
})

// The second save is asked for while the first is still running, and with newer text. Were it to
// compare the disk with the state from before the first save, it would meet its own write as a
// conflict.
test('a second save does not collide with the first', async () => {
  const { folder, editing } = await anOpenFile({ typed: '一' })
  const first = editing.saveTab('a')
  await Promise.resolve()
  editing.edit('a', '一二')
  await Promise.all([first, editing.saveTab('a')])
  expect(folder.textOf('a')).toBe('一二')
})

// A clean tab takes the new content, or keeps the old with a refresh error if the file has gone. A
// dirty tab keeps its text and is marked as in conflict. In the 'touched' row the same text is
// written again, so the content's version still matches and no conflict arises.
test.each([
  ['changed', undefined, { buffer: '新', conflict: false, refreshError: false }],
  ['changed', '我的', { buffer: '我的', conflict: true }],
  ['deleted', undefined, { buffer: '原稿', conflict: false, refreshError: true }],
  ['deleted', '我的', { buffer: '我的', conflict: true }],
  ['touched', '我的', { buffer: '我的', conflict: false }],
])('a file is %s on disk, with the edit %s', async (change, typed, expected) => {
  const { folder, files, tab } = await anOpenFile({ typed })
  if (change === 'deleted') folder.remove('a')
  else folder.write('a', change === 'touched' ? '原稿' : '新')
  await pass(3000)
  // These checks run in the background, so even the deleted file must leave the operation error
  // empty.
  expect([tab(), files.access.state.operationError]).toMatchObject([expected, ''])
})

// The listing never settles, so the tab could not close here if the save waited for it.
test('a save does not wait for a folder that cannot be listed', async () => {
  const { fake, editing, tab } = await anOpenFile({ typed: '一' })
  fake.answerKinds('vrd:file-action', { list: () => new Promise(() => {}) })
  editing.closeTab('a')
  void editing.finishClose('a', { save: true })
  await pass()
  expect(tab()).toBeUndefined()
})

test('a save tells that its file has gone', async () => {
  const { folder, editing, tab } = await anOpenFile({ typed: '我的' })
  folder.remove('a')
  await expect(editing.saveTab('a')).rejects.toThrow('文件或项目目录不可用')
  expect(tab()).toMatchObject({ buffer: '我的', dirty: true })
})

// The refused `stat` marks the dirty tab as in conflict. Once it answers again with the stamp that
// the tab already has, the mark is taken off.
test('a file that is back as it was is no longer in conflict with the edits', async () => {
  const { fake, folder, tab } = await anOpenFile({ typed: '我的' })
  fake.answerKinds('vrd:file-action', { stat: refusal('UNAVAILABLE', '无法读取。') })
  await pass(3000)
  expect(tab()).toMatchObject({ buffer: '我的', conflict: true })
  folder.serve()
  await pass(3000)
  expect(tab()).toMatchObject({ buffer: '我的', conflict: false })
})

test('typing right after a rename is no conflict', async () => {
  const { files, editing, documents } = await anOpenFile()
  // Types as soon as the renamed tab appears, before a check has given it a stamp again. The test
  // for a clean tab also keeps the edit from setting off another one through its own notification.
  documents.subscribe(() => documents.findTab('b')?.dirty === false && editing.edit('b', '我的'))
  files.commands.startRename('a')
  await files.commands.commitInlineEdit('b')
  await pass(3000)
  expect(documents.findTab('b')).toMatchObject({ buffer: '我的', dirty: true, conflict: false })
})

// The check sees the new stamp and starts to read while the tab is still clean. By the time the
// content arrives the tab is dirty, so it is marked and not replaced.
test('typing while a changed file is being read keeps the typed text', async () => {
  const { fake, folder, editing, tab } = await anOpenFile()
  const slow = deferred<ProjectPreviewFile>()
  fake.answerKinds('vrd:file-action', { read: () => slow.promise })
  const changed = folder.write('a', '新')
  await pass(3000)
  editing.edit('a', '我的')
  slow.resolve(changed)
  await pass()
  expect(tab()).toMatchObject({ buffer: '我的', conflict: true })
})

test('overwriting brings a deleted file back', async () => {
  const { folder, editing, tab } = await anOpenFile({ typed: '我的' })
  folder.remove('a')
  await editing.overwrite('a')
  expect(folder.textOf('a')).toBe('我的')
  expect(tab()?.dirty).toBe(false)
})

describe('leaving with unsaved edits', () => {
  // A failed save leaves both the question and the promise of `leave` open. Closing the dialog is
  // what settles that promise, with false.
  test('waits while the save fails, and is refused by cancelling', async () => {
    const { folder, editing, leave, tab } = await anOpenFile({ typed: '我的' })
    folder.write('a', '新')
    const leaving = leave()
    await expect(editing.finishLeave({ save: true })).rejects.toMatchObject({ code: 'FILE_CONFLICT' })
    expect(editing.state.dialog).toEqual({ kind: 'leave' })
    editing.closeDialog()
    expect(await leaving).toBe(false)
    expect(tab()?.buffer).toBe('我的')
    expect(folder.textOf('a')).toBe('新')
  })

  test.each([
    [true, '我的'],
    [false, '原稿'],
  ])('with save: %s, tab and disk agree and nothing is left to recover', async (save, text) => {
    const { folder, editing, leave, tab } = await anOpenFile({ typed: '我的' })
    // Lets the edits reach the recovery store first. Otherwise the empty record at the end would
    // prove nothing about clearing it.
    await pass(250)
    const leaving = leave()
    await editing.finishLeave({ save })
    expect(await leaving).toBe(true)
    expect(tab()?.buffer).toEqual(text)
    expect(folder.textOf('a')).toEqual(text)
    expect(folder.recovery).toEqual({})
  })
})

describe('after a restart', () => {
  // Of the four files only 'same' still has the content that the edits began from. 'grown' can be
  // read but not edited, so its tab is built from the stored text, as for the missing file, and
  // stays editable.
  test('edits come back, in conflict where the file changed, went or can no longer be edited', async () => {
    const paths = ['same', 'changed', 'gone', 'grown']
    const { folder, start } = aProject(Object.fromEntries(paths.map(path => [path, '原稿'])))
    const before = await start()
    for (const path of paths) {
      await before.documents.openFile(path)
      before.editing.edit(path, '我的')
    }
    await pass(250)
    before.end()
    folder.write('changed', '新')
    folder.remove('gone')
    folder.write('grown', '', { editable: false, requiresLargeFileConfirmation: true })

    const { documents, editing } = await start()
    await pass(3000)
    const restored = { buffer: '我的', dirty: true, editable: true, mode: 'edit' }
    expect(documents.state.tabs).toMatchObject(paths.map(path => ({ ...restored, path, conflict: path !== 'same' })))
    // The conflict outlasts the check that ran during the wait, so a plain save must not replace
    // the changed file.
    await expect(editing.saveTab('changed')).rejects.toMatchObject({ code: 'FILE_CONFLICT' })
  })

  // While the stored edits are unread, nothing may be written over them. Typing in `b` and leaving
  // would both do so, the one with a new record and the other with an empty one.
  test('stored edits that could not be read outlast typing and leaving, and a late read of their file', async () => {
    const { fake, folder, start } = aProject({ a: '原稿', b: '' })
    folder.recovery = { a: { text: '我的', version: 'old' } }
    fake.answerKinds('vrd:file-action', { recovery: refusal('STORE', '无法读取。') })
    const { files, documents, editing } = await start()
    expect(files.recovery.state.recoveryError).toBe('编辑恢复未完成，已保存的草稿仍保留。无法读取。')
    folder.serve()
    await documents.openFile('b')
    editing.edit('b', '别的')
    await pass(250)
    await editing.finishLeave({ save: false })

    const slow = deferred<ProjectPreviewFile>()
    fake.answerKinds('vrd:file-action', { read: () => slow.promise })
    // This read began before the recovery and ends after it. By then the recovered tab is dirty,
    // so the late content must not take its place.
    const opening = documents.openFile('a')
    folder.serve()
    await files.recovery.restoreEditRecovery()
    slow.resolve(folder.write('a', '原稿'))
    await opening
    expect(documents.findTab('a')).toMatchObject({ buffer: '我的', dirty: true })
  })
})
