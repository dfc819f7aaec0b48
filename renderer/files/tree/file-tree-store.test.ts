/*
 * Exercises the file tree store through a started workbench over a fake project, where `pass`
 * moves the time on so that the periodic refresh and the delayed saves take place. The tests read
 * the store's state and listings, and some count the requests that reached the fake desktop.
 * Changes to the folder or to the fake's answers show up in the tree only after the next refresh,
 * hence the waits of 3000 ms.
 */
import { expect, test } from 'vitest'
import { pass } from '../../base/page.fixture.ts'
import { aProject, refusal } from '../file-workbench.fixture.ts'
import type { FileTreeStore } from './file-tree-store.ts'

/**
 * Names f0 to f449 under a prefix that is empty or ends in a slash. At 200 entries a page, 450
 * files leave a third page unread after two.
 */
const manyFiles = (directory: string) =>
  Object.fromEntries(Array.from({ length: 450 }, (_, n) => [`${directory}f${n}`, '']))
const names = (tree: FileTreeStore, path = '') => tree.listings.of(path)?.entries.map(({ name }) => name)

test('a refresh reads again as many pages as were shown, and a page asked for twice comes once', async () => {
  const { fake, start } = aProject(manyFiles(''))
  const { tree } = await start()
  await Promise.all([tree.listings.loadDirectory('', 200), tree.listings.loadDirectory('', 200)])
  const shown = tree.listings.of('')
  await pass(3000)
  // The start asks for offset 0 and the two equal calls share one request for 200; the refresh
  // then repeats both pages.
  expect(fake.askedKind('vrd:file-action', 'list').map(({ offset }) => offset)).toEqual([0, 200, 0, 200])
  expect(shown?.entries).toHaveLength(400)
  // The same object, not just an equal one: a refresh that finds nothing new must not replace the
  // listing.
  expect(tree.listings.of('')).toBe(shown)
})

test('a listing that does not advance is told and keeps the old one, until a refresh succeeds', async () => {
  const { fake, folder, start } = aProject({ a: '' })
  const { tree } = await start()
  // The answer to offset 0 names 0 as the next offset, so following it would never end.
  fake.answerKinds('vrd:file-action', { list: () => ({ entries: [], nextOffset: 0, total: 1 }) })
  await pass(3000)
  expect(tree.state.treeError).toBe('目录分页未前进，请刷新后重试。')
  expect(names(tree)).toEqual(['a'])
  folder.serve()
  await pass(3000)
  expect(tree.state.treeError).toBe('')
})

test('a failure that was dismissed is told again only by a refresh that the user asks for, or after a success', async () => {
  const { fake, folder, start } = aProject({ a: '' })
  const { files, tree } = await start()
  const refused = { list: refusal('DIRECTORY_ACCESS_DENIED', '没有权限读取目录，请检查访问权限。') }
  fake.answerKinds('vrd:file-action', refused)
  await pass(3000)
  expect(tree.state.treeError).toContain('没有权限')
  files.dismissErrors()
  // The second dismissal finds no text on show and must not make the store forget the first.
  files.dismissErrors()
  await pass(6000)
  expect(tree.state.treeError).toBe('')
  // This run clears the dismissed text and is then overtaken, so the second one has to tell the
  // failure.
  void tree.refreshTree({ isAsked: true })
  await tree.refreshTree()
  expect(tree.state.treeError, 'also when the next check overtakes it').toContain('没有权限')

  files.dismissErrors()
  folder.serve()
  await pass(3000)
  fake.answerKinds('vrd:file-action', refused)
  await pass(3000)
  expect(tree.state.treeError).toContain('没有权限')
})

test('a deleted directory goes without a word, with its selection and what was cut from it', async () => {
  // `ab` begins with the same letter as `a` but does not lie below it, so it has to survive.
  const { folder, start } = aProject({ 'a/b/c.txt': '', 'ab/d.txt': '' })
  const { files, tree } = await start()
  await tree.expand('ab')
  await tree.locateInTree('a/b/c.txt')
  files.commands.hold('a/b/c.txt', { move: true })
  folder.remove('a')
  await pass(3000)
  expect(tree.state).toMatchObject({ expanded: new Set(['', 'ab']), selected: '', treeError: '' })
  expect(names(tree)).toEqual(['ab'])
  expect(files.commands.state.clipboard).toBeNull()
})

test('a renamed directory stays open and selected, and what was cut from it can still be pasted', async () => {
  const { folder, start } = aProject({ 'run/raw/c.txt': 'reads', 'run2/d.txt': '' })
  const { files, tree } = await start()
  await tree.expand('run/raw')
  tree.select('run/raw')
  files.commands.hold('run/raw/c.txt', { move: true })
  files.commands.startRename('run')
  await files.commands.commitInlineEdit('done')
  expect(tree.state).toMatchObject({ expanded: new Set(['', 'done', 'done/raw']), selected: 'done/raw', treeError: '' })
  expect(names(tree)).toEqual(['run2', 'done'])
  expect(names(tree, 'done/raw')).toEqual(['c.txt'])
  // The target is a file, so the pasted entry lands beside it in `run2`.
  await files.commands.paste('run2/d.txt')
  expect(folder.textOf('run2/c.txt')).toBe('reads')
})

test('a file that the host asks for is listed as far as its page, hidden or not', async () => {
  const { start } = aProject(manyFiles('.runs/7/'))
  const { files, tree } = await start()
  // Entry 250 is on the second page, so two pages of 200 are listed and the third is not.
  await files.open({ path: '.runs/7/f250', serial: 1 })
  await pass()
  expect(names(tree, '.runs/7')).toHaveLength(400)
  expect(tree.state).toMatchObject({
    showHidden: true,
    selected: '.runs/7/f250',
    scrollRequest: { path: '.runs/7/f250' },
  })
})

test('a directory that was opened just before the workbench ends is open in the next one', async () => {
  const { start } = aProject({ 'a/b.txt': '' })
  const { tree, end } = await start()
  // The end comes before the save delay of 400 ms is over, so ending has to save.
  tree.toggle('a')
  end()
  const next = await start()
  expect(names(next.tree, 'a')).toEqual(['b.txt'])
})

test('the view comes back after a restart, and one that could not be read is never written over', async () => {
  // The name is also a member of every plain object, which a careless lookup by path would find.
  const { fake, start } = aProject({ 'constructor/a': '' })
  const first = await start()
  first.tree.toggle('constructor')
  await pass(400)
  first.end()
  const second = await start()
  expect(names(second.tree, 'constructor')).toEqual(['a'])
  second.end()

  fake.answer('vrd:file-tree-view', refusal('STORE', '无法读取'))
  const { tree } = await start()
  const asked = fake.asked('vrd:file-tree-view').length
  tree.select('constructor')
  // Longer than the save delay, so a save would have been counted by now.
  await pass(1000)
  expect(tree.state.treeError).toBe('无法读取')
  expect(fake.asked('vrd:file-tree-view').length).toEqual(asked)
})
