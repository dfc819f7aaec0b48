/*
 * Drives a project's file actions through `ProjectFiles.action` on a real temporary folder, with
 * stubs where a test needs an outside program or an account. Each test builds its own project,
 * asks for actions by kind and relative path, and checks results, error codes or the disk. Where
 * actions are asked for without waiting in between, the test is about their order, and a promise
 * held open may keep one of them running.
 */
import { execFileSync } from 'node:child_process'
import { appendFile, chmod, mkdir, readlink, rm, stat, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { FileActionResults } from '../../../common/files/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { bundleProgram } from '../../../tests/support/machine/programs.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { ProjectFiles } from '../project-files.ts'
import type { ActionDependencies, ProjectFileRequest } from './file-actions.ts'

/**
 * Makes a project with one root and an empty `docs` folder, which exists before the contents are
 * written so that names such as `docs/x` work. `act` types its result by the kind asked for, and
 * `callbacks` replace the dependencies that a test is about.
 */
async function aProject(contents: Record<string, string | Uint8Array> = {}, callbacks: ActionDependencies = {}) {
  const root = await temporaryFolder()
  const at = (name: string) => join(root, name)
  await mkdir(at('docs'))
  for (const [name, content] of Object.entries(contents)) await writeFile(at(name), content)
  const files = new ProjectFiles({ readProject: () => ({ roots: [{ path: root }] }), ...callbacks })
  const act = <Kind extends ProjectFileRequest['kind']>(kind: Kind, path: string, fields = {}) =>
    files.action({ kind, projectId: 'p', path, ...fields } as ProjectFileRequest) as Promise<FileActionResults[Kind]>
  return { act, at, contents: () => folderContents(root) }
}

const pdf = Buffer.from('%PDF-1.7')

test('a folder is listed in pages, folders first and numbers by their value', async () => {
  // In plain text order `a10` would come before `a2`; the listing has to give them in the order
  // made here.
  const names = Array.from({ length: 250 }, (_, index) => `a${index}`)
  const { act, at } = await aProject(Object.fromEntries([...names, '.git', 'docs/x'].map(name => [name, ''])))
  await symlink('docs', at('b'))

  const first = await act('list', '', { offset: -3 })
  // The 252 are `docs`, the 250 numbered files and the link `b`; `.git` is left out until hidden
  // names are asked for, which makes 253. An offset of -3 counts as 0, so the page of 200 ends at
  // 200.
  expect(first).toMatchObject({ total: 252, nextOffset: 200 })
  const second = await act('list', '', { offset: 200.7 })
  // The offset 200.7 was cut to 200, so the two pages join with no gap and no repeat. The link
  // comes after the files although it leads to a folder.
  expect([...first.entries, ...second.entries].map(({ path }) => path)).toEqual(['docs', ...names, 'b'])
  expect(second.nextOffset).toBeNull()
  expect(second.entries.at(-1)?.kind).toBe('link')
  expect((await act('list', '', { hidden: true })).total).toBe(253)
  expect((await act('list', 'docs')).entries).toEqual([{ name: 'x', path: 'docs/x', kind: 'file' }])
})

test('a large folder is sorted in the worker, and again only when it may have changed', async () => {
  const names = Array.from({ length: 2100 }, (_, index) => `a${index}`)
  const sortWorkerPath = await bundleProgram('workers/sort-folder.ts')
  const { act, at } = await aProject(Object.fromEntries(names.map(name => [name, ''])), { sortWorkerPath })
  const started = vi.fn()
  process.on('worker', started)
  // The clock stands at the folder's last change, so the first listing is made at a time when
  // another change could still bear the same stamp.
  const now = vi.spyOn(Date, 'now').mockReturnValue((await stat(at(''))).ctimeMs)
  onTestFinished(() => {
    process.off('worker', started)
    now.mockRestore()
  })
  const lastPage = async () => (await act('list', '', { offset: 2099 })).entries.map(({ name }) => name)

  // With `docs` first, `a2098` is at index 2099 and `a2099` at 2100, so this page holds the last
  // two of 2101 entries.
  expect(await lastPage()).toEqual(['a2098', 'a2099'])
  now.mockReturnValue(Date.now() + 600_000)
  await lastPage()
  await lastPage()
  // Three listings, two workers: the first result was too close to the folder's change to be kept
  // in use, while the second, made ten minutes later by the mocked clock, serves the third.
  expect(started).toHaveBeenCalledTimes(2)
  await rm(at('a2099'))
  expect(await lastPage()).toEqual(['a2098'])
})

test('a listing tells a missing folder from a missing project', async () => {
  const { act, at } = await aProject({ a: '' })
  // A file in the place of a folder is answered like a path that doesn't exist.
  for (const path of ['a', 'gone'])
    await expect(act('list', path)).rejects.toMatchObject({ code: 'DIRECTORY_NOT_FOUND' })
  await rm(at(''), { recursive: true })
  await expect(act('list', 'docs')).rejects.toMatchObject({ code: 'PROJECT_ROOT_UNAVAILABLE' })
})

// The UTF-16 text loses its mark when decoded and can't be edited; `long.txt` is one byte over the
// size that can. For the RTF, size and version are those of the four bytes on disk, not of the PDF
// that the stub returns.
test.each([
  ['a.csv', 'x,y', { kind: 'csv', editable: true, version: sha256Hex('x,y') }],
  ['wide.txt', Buffer.from('\ufeff样本', 'utf16le'), { text: '样本', editable: false }],
  ['long.txt', 'x'.repeat(MiB + 1), { kind: 'text', editable: false }],
  ['a.fasta', '>a', { text: '>a', editable: false }],
  ['a.RTF', 'word', { kind: 'pdf', format: 'RTF', size: 4, version: sha256Hex('word'), notice: expect.any(String) }],
])('%s is read', async (name, content, expected) => {
  const { act } = await aProject({ [name]: content }, { office: async () => pdf })
  expect(await act('read', name)).toMatchObject(expected)
})

test('a sequence file is granted and not read', async () => {
  const sequence = { token: 't', version: 'v', format: 'fasta', parserVersion: 'vrd-sequence-1' } as const
  const previewSequence: ActionDependencies['previewSequence'] = async (name, _, path) => ({
    name,
    path,
    kind: 'sequence',
    text: '',
    sequence,
  })
  const { act } = await aProject({ 'docs/a.fa': '>a' }, { previewSequence })
  // The version is the one granted with the sequence, not a hash of the content.
  expect(await act('read', 'docs/a.fa')).toMatchObject({ path: 'docs/a.fa', text: '', version: 'v', editable: false })
})

test('a large file is read once it is confirmed, until it changes or the account does', async () => {
  let generation = 1
  const { act, at } = await aProject({ 'a.bin': '', 'a.html': 'x'.repeat(21 * MiB) }, { generation: () => generation })
  // Gives the file its length without writing 21 MiB.
  await truncate(at('a.bin'), 21 * MiB)
  // The first read has to ask, and its stamp is then sent back as the confirmation, so it holds
  // for that state of the file only.
  const confirm = async (name: string) => {
    const { requiresLargeFileConfirmation, diskStamp } = await act('read', name)
    expect(requiresLargeFileConfirmation).toBe(true)
    return act('read', name, { confirmedLargeFileStamp: diskStamp })
  }

  const binary = await confirm('a.bin')
  expect(binary).toMatchObject({ kind: 'binary', size: 21 * MiB, version: binary.diskStamp })
  // No stamp is sent this time: the confirmation is remembered until the file's stamp or the
  // generation changes, as the next steps show.
  expect(await act('read', 'a.bin')).toEqual(binary)
  await appendFile(at('a.bin'), 'x')
  await confirm('a.bin')
  generation++
  await confirm('a.bin')
  expect(await confirm('a.html')).toMatchObject({ sourceDeferred: true })
  expect(await act('read', 'a.html', { includeSource: true })).toMatchObject({ sourceDeferred: false })
})

test('a document is converted once while it is unchanged, and refused if it changes meanwhile', async () => {
  const office = vi.fn(async () => pdf)
  const { act, at } = await aProject({ 'a.docx': 'one' }, { office })
  // Two reads at once share one conversion, and the third, made after they ended, reuses its
  // result.
  await Promise.all([act('read', 'a.docx'), act('read', 'a.docx')])
  await act('read', 'a.docx')
  expect(office).toHaveBeenCalledTimes(1)

  await appendFile(at('a.docx'), 'two')
  // The stub changes the source while it converts, so the PDF would no longer belong to the file
  // on disk.
  office.mockImplementation(() => appendFile(at('a.docx'), 'three').then(() => pdf))
  await expect(act('read', 'a.docx')).rejects.toMatchObject({ code: 'FILE_CHANGED' })
})

test('a save keeps the byte order mark and the permissions, and returns the stamp that the disk has', async () => {
  const { act, at, contents } = await aProject({ 'run.sh': '\ufeffold' })
  // A file created with this mode would lose bits to the usual umask, so a save that only passed
  // the mode on would fail here.
  await chmod(at('run.sh'), 0o777)
  const saved = await act('save', 'run.sh', { text: 'new', version: (await act('read', 'run.sh')).version })
  expect(await act('read', 'run.sh')).toMatchObject(saved)
  // The three characters before `new` are the UTF-8 bytes of the mark, which the saved text didn't
  // include.
  expect(await contents()).toEqual({ 'run.sh': '\xef\xbb\xbfnew' })
  expect((await stat(at('run.sh'))).mode & 0o777).toBe(0o777)
})

/**
 * Matches the content of `a`, so that a save with it is refused for the reason under test and not
 * as a conflict.
 */
const version = sha256Hex('a')

// The limit on a save counts bytes: `样` takes three in UTF-8, so half a Mi of them is 1.5 MiB. A
// dangling link counts as an existing name, and `up` leads out of the project although the path
// has no `..` in it.
test.each<[ProjectFileRequest['kind'], string, object, string]>([
  ['read', 'pipe', {}, 'FORMAT'],
  ['read', 'a.docx', {}, 'OFFICE_UNAVAILABLE'],
  ['save', 'a', { text: 'new', version: 'stale' }, 'FILE_CONFLICT'],
  ['save', 'a', { text: '样'.repeat(MiB / 2), version }, 'FILE_LIMIT'],
  ['save', 'a', { text: 'zero\0', version }, 'PREVIEW_LIMIT'],
  ['save', 'a.fa', { text: 'new', version }, 'FORMAT'],
  ['save', 'a.pdf', { text: 'new', version: sha256Hex(pdf) }, 'FORMAT'],
  ['save', 'pipe', { text: 'new', version }, 'PREVIEW_LIMIT'],
  ['create', 'a', {}, 'FILE_EXISTS'],
  ['create', 'dangling', {}, 'FILE_EXISTS'],
  ['create', 'missing/b', {}, 'DIRECTORY_NOT_FOUND'],
  ['create', '../a', {}, 'INVALID_PATH'],
  ['copy', 'pipe', { target: 'b' }, 'FORMAT'],
  ['copy', 'a', { target: 'dangling' }, 'FILE_EXISTS'],
  ['copy', 'a', { target: 'up/b' }, 'INVALID_PATH'],
  ['copy', 'a', {}, 'INVALID_INPUT'],
  ['move', 'a', { target: 'a.fa' }, 'FILE_EXISTS'],
  ['rename', 'a', { target: 'missing/b' }, 'DIRECTORY_NOT_FOUND'],
  ['move', 'docs', { target: 'docs/inner' }, 'INVALID_PATH'],
  ['move', '.', { target: 'docs/all' }, 'ROOT_PROTECTED'],
  ['external', 'a', {}, 'OPEN_FAILED'],
])('%s of %s is refused and changes nothing (%#)', async (kind, path, fields, code) => {
  const external = () => Promise.reject(new Error('No application'))
  const { act, at, contents } = await aProject({ a: 'a', 'a.fa': 'a', 'a.docx': 'a', 'a.pdf': pdf }, { external })
  execFileSync('mkfifo', [at('pipe')])
  await symlink('missing', at('dangling'))
  await symlink('..', at('up'))
  const before = await contents()
  await expect(act(kind, path, fields)).rejects.toMatchObject({ code })
  expect(await contents()).toEqual(before)
})

test('changes asked for at once happen in their order, and a copy keeps links as links', async () => {
  const { act, at, contents } = await aProject({ 'docs/a': 'a'.repeat(MiB + 1) })
  await symlink('../../elsewhere', at('docs/link'))
  // Each step needs the one before: the move needs `docs/inner` and `b`, the copy has to include
  // the moved file, and the rename would take the source away from a copy still running.
  await Promise.all([
    act('create', 'docs/inner', { directory: true }),
    act('create', 'b', { directory: false }),
    act('move', 'b', { target: 'docs/inner/b' }),
    act('copy', 'docs', { target: 'copy' }),
    act('rename', 'docs', { target: 'notes' }),
  ])
  const { 'copy/a': copy, 'notes/a': original, ...rest } = await contents()
  expect(copy?.length).toBe(MiB + 1)
  // Compared as a boolean, which keeps a megabyte of text out of a failure's message.
  expect(copy === original).toBe(true)
  expect(rest).toEqual({ 'copy/inner/b': '', 'notes/inner/b': '' })
  // The link's target doesn't exist, and its relative text is kept as it was, not resolved.
  expect(await readlink(at('copy/link'))).toBe('../../elsewhere')
})

test('a read after a save never gets the result of one before it', async () => {
  const { act } = await aProject({ a: 'a' })
  const before = act('read', 'a')
  const saved = act('save', 'a', { text: 'new', version })
  // This is the same request as `before`, so without the save in between it could share that
  // pending result.
  expect((await act('read', 'a')).text).toBe('new')
  // The first read may end either way; waiting for it keeps its work from outliving the test.
  await Promise.allSettled([before, saved])
})

test('reads wait behind a change, 32 at most, and none is served to the next account', async () => {
  let generation = 1
  const question = deferred<void>()
  const { act } = await aProject({ a: 'a' }, { generation: () => generation, trash: () => question.promise })
  // The unanswered trash holds up the reads, and their different offsets keep them from sharing
  // one result, so they fill all 32 places.
  const waiting = [act('trash', 'a'), ...Array.from({ length: 32 }, (_, offset) => act('list', '', { offset }))]
  await expect(act('stat', 'a')).rejects.toMatchObject({ code: 'READ_BUSY' })

  generation++
  // The new generation drops the old reads from the count, so this one is accepted while they are
  // still waiting.
  const next = act('stat', 'a')
  question.resolve()
  const codes = await Promise.all(waiting.map(result => result.catch(error => error.code)))
  expect(new Set(codes)).toEqual(new Set(['SESSION_CHANGED']))
  // The trash stub removes nothing, so `a` is still there with its one byte.
  expect(await next).toMatchObject({ size: 1 })
})
