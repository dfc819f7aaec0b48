/*
 * Runs `ProjectFiles` against real folders, links and a named pipe to show which paths it refuses
 * and what it leaves on the disk. Each test builds its own project beside an outside folder that
 * links in the project point to. The first tests try fixed paths and renames. The last one races
 * each kind of access against a separate process that swaps a real name with a link, and then
 * looks for traces of the outside folder in the results.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { folderContents } from '../../tests/support/folder-contents.ts'
import { swapScript } from '../../tests/support/machine/swapping.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { withEntry, withFolder } from './guarded-path.ts'
import { ProjectFiles } from './project-files.ts'
import { readFileBounded } from './read-file-bounded.ts'

async function aProject() {
  const root = await temporaryFolder()
  const outside = await temporaryFolder()
  const at = (name: string) => join(root, name)
  await mkdir(at('docs'))
  for (const name of ['docs/a', 'docs/b']) await writeFile(at(name), name)
  // The word stands both in a file's content and in a file's name, so a read and a listing that
  // get outside each give themselves away.
  for (const name of ['a', 'secret']) await writeFile(join(outside, name), 'secret')
  await symlink(outside, at('out'))
  await symlink(join(outside, 'a'), at('out-file'))
  await symlink('docs', at('in'))
  const files = new ProjectFiles({ readProject: () => ({ roots: [{ path: root }] }) })
  return { files, at, outside, docs: () => folderContents(at('docs')) }
}

const fine = async () => {}
const read = async (files: ProjectFiles, path: string) => withEntry(await files.path('p', path), readFileBounded)

test.each([
  ['docs/../docs/a', '无效的项目内路径。'],
  ['docs\\..\\a', '无效的项目内路径。'],
  ['/etc/passwd', '无效的项目内路径。'],
  ['a\0', '无效的项目内路径。'],
  ['out/a', '文件位于项目目录之外。'],
  ['in', '请直接选择真实目录中的文件。'],
  ['in/', '请直接选择真实目录中的文件。'],
  ['missing/a', 'ENOENT'],
  ['docs', '文件超过 20 MiB 限制或不是普通文件。'],
  ['pipe', '不是普通文件'],
])('%j is not read', async (path, message) => {
  const { files, at } = await aProject()
  execFileSync('mkfifo', [at('pipe')])
  await expect(read(files, path)).rejects.toThrow(message)
  // A path with a missing parent must fail without the guard making that folder.
  expect(await readdir(at('.'))).not.toContain('missing')
})

test('a link that stays inside is followed, but not for sharing', async () => {
  const { files, at } = await aProject()
  expect(await files.localPath('p', './in/a')).toBe(at('docs/a'))
  // `new` doesn't exist, which is allowed here because `true` asks for a path to create; its
  // parent `in` is resolved to `docs`.
  expect((await files.path('p', 'in/new', true)).path).toBe(at('docs/new'))
  await expect(files.sharingPath('p', 'in/a')).rejects.toThrow('符号链接不能分享')
  await expect(files.sharingPath('p', 'C:a')).rejects.toThrow('无效的分享路径。')
})

test.each([
  ['docs/a', 'docs/b', '同名文件已存在'],
  ['docs/a', 'c', '不能更改文件目录'],
  ['docs/a', 'docs/c:d', '相对文件路径'],
  ['docs/a', 'docs/con.txt', '文件名无效'],
  ['docs/a', 'docs/a.', '文件名无效'],
  ['docs/a', `docs/${'样'.repeat(86)}`, '文件名无效'],
  ['docs', 'notes', '请选择普通文件。'],
])('%s is not renamed to %s', async (from, to, message) => {
  const { files, docs } = await aProject()
  await expect(files.renameFile('p', from, to, fine)).rejects.toThrow(message)
  // Each file holds its own first name, so this shows that neither was moved, overwritten or left
  // with a second name.
  expect(await docs()).toEqual({ a: 'docs/a', b: 'docs/b' })
})

test('a rename that is called off half-way keeps both names and says so', async () => {
  const { files, docs } = await aProject()
  await files.renameFile('p', 'docs/a', 'docs/c', fine)
  let checks = 0
  // The first check comes before the new name is linked and the second before the old one is
  // removed, so failing the second stops the rename between the two steps.
  const failsSecond = async () => {
    if (++checks === 2) throw new Error('signed out')
  }
  await expect(files.renameFile('p', 'docs/b', 'docs/d', failsSecond)).rejects.toThrow('重命名结果待确认')
  // `c` holds `docs/a` from the rename that went through, while `b` and `d` are two names of the
  // same file.
  expect(await docs()).toEqual({ b: 'docs/b', c: 'docs/a', d: 'docs/b' })
})

/**
 * With `wx` a name that exists is an error, so each round of the race below has to create a new
 * one.
 */
const create = async (files: ProjectFiles, path: string) =>
  withEntry(await files.path('p', path, true), pinned => writeFile(pinned, '', { flag: 'wx' }))
const list = async (files: ProjectFiles, path: string) =>
  withFolder(await files.path('p', path), folder => readdir(folder.child('.')))

// Each case gives the real name, the link it is swapped with, and one attempt. The rename goes
// back from `c` to `a` when the way there fails, so that later rounds still have a file to move.
test.each<[string, [string, string], (files: ProjectFiles, round: number) => Promise<unknown>]>([
  ['read through a folder', ['docs', 'out'], files => read(files, 'docs/a')],
  ['read through a file', ['docs/a', 'out-file'], files => read(files, 'docs/a')],
  ['listed', ['docs', 'out'], files => list(files, 'docs')],
  ['created', ['docs', 'out'], (files, round) => create(files, `docs/${round}`)],
  [
    'renamed',
    ['docs', 'out'],
    files =>
      files.renameFile('p', 'docs/a', 'docs/c', fine).catch(() => files.renameFile('p', 'docs/c', 'docs/a', fine)),
  ],
])('nothing outside is %s while another process swaps in a link', async (_, names, attempt) => {
  const { files, at, outside } = await aProject()
  const swapper = spawn('perl', ['-e', swapScript, ...names.map(at)])
  onTestFinished(async () => {
    // `kill` returns false when the process is already gone, and waiting for its `close` would
    // then never end.
    if (swapper.kill()) await once(swapper, 'close')
  })
  // Perl needs time to start, and rounds that ran before its first output would meet no swapping.
  await once(swapper.stdout, 'data')

  const outcomes = new Set<string>()
  for (let round = 0; round < 2000; round++) {
    // Turning results into strings makes file contents and lists of names searchable alike, and
    // the set keeps each different outcome once.
    outcomes.add(await attempt(files, round).then(String, () => 'refused'))
  }
  expect([...outcomes].join()).not.toContain('secret')
  // Creating and renaming return nothing telling, so a file that was made or moved outside can
  // only be seen here.
  expect(await folderContents(outside)).toEqual({ a: 'secret', secret: 'secret' })
  // Without a single refusal, the race may never have hit the link and the checks above would
  // prove little.
  expect(outcomes).toContain('refused')
})
