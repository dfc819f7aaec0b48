/*
 * Runs patches against a small project in a temporary folder and compares what is on disk
 * afterwards. The tests go through the parser, the planner and the writer together, so a refusal
 * may come from any of them. Planning and writing can also be called apart, which lets a test
 * change the disk in between, as a user or a running command might.
 */
import { chmod, mkdir, readdir, rename, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderContents } from '../../tests/support/folder-contents.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { parsePatch } from './parse-patch.ts'
import { planPatch } from './plan-patch.ts'
import { writePlan } from './write-plan.ts'

/**
 * Both helpers wrap the body in the begin and end lines. `plan` leaves the disk alone, while
 * `apply` makes a new plan at each call and so sees what the last one wrote.
 */
async function aProject() {
  const root = await temporaryFolder()
  const at = (name: string) => join(root, name)
  await mkdir(at('data'))
  await writeFile(at('a.txt'), 'a\n')
  await writeFile(at('data/b.txt'), 'b\n')
  const plan = async (body: string) => planPatch(parsePatch(`*** Begin Patch\n${body}\n*** End Patch`), root)
  const apply = async (body: string) => writePlan((await plan(body)).files)
  return { at, plan, apply, contents: () => folderContents(root) }
}

const untouched = { 'a.txt': 'a\n', 'data/b.txt': 'b\n' }

// A blank line inside an added file counts as an empty line even without its "+". Moving onto
// `./a.txt` resolves to the same path and becomes a plain update, where a real move would fail
// because the target exists. A file added and deleted in one patch has neither a before nor an
// after, so it drops out of the plan.
test.each([
  ['adds into new folders', '*** Add File: x/y/c.txt\n+c\n\n+d', { ...untouched, 'x/y/c.txt': 'c\n\nd\n' }],
  ['adds an empty file', '*** Add File: c.txt', { ...untouched, 'c.txt': '' }],
  ['deletes', '*** Delete File: a.txt', { 'data/b.txt': 'b\n' }],
  ['moves', '*** Update File: a.txt\n*** Move to: c.txt', { 'c.txt': 'a\n', 'data/b.txt': 'b\n' }],
  ['moves onto itself', '*** Update File: a.txt\n*** Move to: ./a.txt\n-a\n+A', { ...untouched, 'a.txt': 'A\n' }],
  ['replaces', '*** Delete File: a.txt\n*** Add File: a.txt\n+new', { ...untouched, 'a.txt': 'new\n' }],
  ['updates twice', '*** Update File: a.txt\n+1\n*** Update File: a.txt\n+2', { ...untouched, 'a.txt': 'a\n1\n2\n' }],
  ['adds and takes back', '*** Add File: c.txt\n+c\n*** Delete File: c.txt', untouched],
])('a patch %s', async (_, body, expected) => {
  const project = await aProject()
  await project.apply(body)
  expect(await project.contents()).toEqual(expected)
})

// Each body follows a valid update of `a.txt`. That the file still holds "a" shows that a later
// failure also holds back the edits before it.
test.each([
  ['*** Add File: data/b.txt\n+x', 'already exists'],
  ['*** Update File: a.txt\n*** Move to: data/b.txt', 'already exists'],
  ['*** Delete File: missing.txt', 'does not exist'],
  ['*** Delete File: data', 'is a folder'],
  ['*** Update File: data/b.txt\n-z', 'were not found'],
  ['*** Update File: data/b.txt', 'has no lines'],
  ['*** Update File: data/b.txt\nb', 'must begin with " "'],
  ['*** Add File: c.txt\nforgot the sign', 'must begin with "+"'],
  ['*** Add File: c\n+c\n*** Add File: c/d\n+d', 'cannot both be files'],
])('nothing is changed by a patch that ends with %j', async (body, message) => {
  const project = await aProject()
  await expect(project.apply(`*** Update File: a.txt\n-a\n+A\n${body}`)).rejects.toThrow(message)
  expect(await project.contents()).toEqual(untouched)
})

// These call the parser directly, because the project helpers would supply the very lines that are
// missing here.
test.each([
  ['*** Add File: a\n+a\n*** End Patch', 'first line'],
  ['*** Begin Patch\n*** Add File: a\n+cut o', 'last line'],
  ['*** Begin Patch\n--- a\n+++ a\n*** End Patch', 'Expected "*** Add File:"'],
  ['*** Begin Patch\n*** End Patch', 'names no file'],
])('%j is no patch', (text, message) => {
  expect(() => parsePatch(text)).toThrow(message)
})

// The bytes are not valid UTF-8, so the entry is read without a text and the update is refused.
// For the other file, 0o444 & 0o222 is 0: the mode bits decide, not whether this process could
// write.
test('a table in another encoding and a protected file are left alone', async () => {
  const { at, apply } = await aProject()
  await writeFile(at('gbk.csv'), Buffer.from([0xd1, 0xf9, 0xb1, 0xbe, 0x0a]))
  await chmod(at('a.txt'), 0o444)
  await expect(apply('*** Update File: gbk.csv\n+1')).rejects.toThrow('not a plain UTF-8')
  await expect(apply('*** Update File: a.txt\n+1')).rejects.toThrow('write-protected')
})

// The content goes into a new temporary file each time, so the mode has to be carried over. An
// update and a move pass on the mode they read; a replacement takes it from the deleted file that
// the plan remembers.
test('a script stays executable when it is updated, moved and replaced', async () => {
  const { at, apply } = await aProject()
  await chmod(at('a.txt'), 0o750)
  await apply('*** Update File: a.txt\n+1')
  await apply('*** Update File: a.txt\n*** Move to: run.sh')
  await apply('*** Delete File: run.sh\n*** Add File: run.sh\n+2')
  expect((await stat(at('run.sh'))).mode & 0o777).toBe(0o750)
})

test('an update goes through a link and says where, and a deletion takes only the link', async () => {
  const { at, plan, apply, contents } = await aProject()
  await symlink('data/b.txt', at('link'))
  // An update without a move follows the last name as well, so the plan names the file behind the
  // link. A deletion resolves only the folder.
  expect((await plan('*** Update File: link\n+1')).changes[0]?.path).toBe(at('data/b.txt'))
  await apply('*** Update File: link\n+1')
  await apply('*** Delete File: link')
  expect(await contents()).toEqual({ ...untouched, 'data/b.txt': 'b\n1\n' })
  expect(await readdir(at('.'))).not.toContain('link')
})

// `data/b.txt` is staged first and passes its check; then `a.txt` fails its own. The first file
// keeps its old content because no replacement starts until every file is staged.
test('what the user saved while the patch waited is not overwritten', async () => {
  const { at, plan, contents } = await aProject()
  const { files } = await plan('*** Update File: data/b.txt\n+1\n*** Update File: a.txt\n+1')
  await writeFile(at('a.txt'), 'by hand\n')
  await expect(writePlan(files)).rejects.toThrow('has changed since')
  expect(await contents()).toEqual({ ...untouched, 'a.txt': 'by hand\n' })
})

// The planned path still reads the same, but `data` now leads elsewhere. The empty listing shows
// that not even the missing folder `deeper` was made on the other side.
test('a folder that became a link after the check leads nowhere', async () => {
  const { at, plan } = await aProject()
  const outside = await temporaryFolder()
  const { files } = await plan('*** Add File: data/deeper/c.txt\n+c')
  await rename(at('data'), at('aside'))
  await symlink(outside, at('data'))
  await expect(writePlan(files)).rejects.toThrow('replaced by a link')
  expect(await readdir(outside)).toEqual([])
})
