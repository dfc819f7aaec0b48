/*
 * Lets the model call `apply_patch` in a full session and checks the files on disk, the answer to
 * the call and what the client is told. The tests share one patch builder and `callTool`, but each
 * has its own session and folder. Files that a patch updates or deletes must be written before the
 * call.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { MiB } from '../../lib/pure/sizes.ts'
import { aSession } from '../../tests/support/runtime/index.ts'
import { callTool, patchOf } from '../tools/tool-calls.fixture.ts'

const patch = patchOf('*** Add File: new.R\n+1\n*** Update File: a.R\n*** Move to: b.R\n-a\n+b\n*** Delete File: old.R')

// The catalog entry decides how the tool is declared: a function takes the patch inside an object,
// a custom tool takes it as bare text.
test.each([
  { form: 'function', catalogEntry: {}, input: { patch } },
  { form: 'custom', catalogEntry: { apply_patch_tool_type: 'freeform' }, input: patch },
])('a patch as a $form call changes the files and tells how', async ({ form, catalogEntry, input }) => {
  const session = await aSession({ catalogEntry })
  const at = (name: string) => join(session.folder, name)
  await writeFile(at('a.R'), 'a\n')
  await writeFile(at('old.R'), 'old\n')

  expect(await callTool(session, 'apply_patch', input)).toContain('The patch was applied.')
  expect(session.model.lastRequest.body.tools).toContainEqual(
    expect.objectContaining({ name: 'apply_patch', type: form }),
  )
  expect(await readFile(at('b.R'), 'utf8')).toBe('b\n')
  // The diff differs by kind: the new content for an added file, hunks for an update, the old
  // content for a deleted one. A moved file keeps its old path here and names the new one in
  // `move_path`.
  const changes = [
    { path: at('new.R'), kind: { type: 'add' }, diff: '1\n' },
    { path: at('a.R'), kind: { type: 'update', move_path: at('b.R') }, diff: '@@ -1,1 +1,1 @@\n-a\n+b' },
    { path: at('old.R'), kind: { type: 'delete' }, diff: 'old\n' },
  ]
  // The changes must already be known when the item starts, not only once it is completed.
  expect(session.client.all('item/started').map(({ item }) => item)).toContainEqual(
    expect.objectContaining({ changes }),
  )
  expect(await session.thread.items('fileChange')).toMatchObject([{ status: 'completed', changes }])
})

test('a patch can’t write into the home, though it lies in a writable folder', async () => {
  const session = await aSession()
  const root = dirname(session.home)
  const add = (path: string) =>
    callTool(session, 'apply_patch', { patch: patchOf(`*** Add File: ${path}\n+x`) }, { approvalPolicy: 'never' })

  // This write shows that the folder around the home is writable, so the refusal below can only
  // come from the home itself.
  expect(await add(join(root, 'beside'))).toContain('was applied')
  expect(await add(join(session.home, 'planted'))).toContain('Not done')
  // The answer alone would not prove that nothing was written.
  expect(existsSync(join(session.home, 'planted'))).toBe(false)
})

test('the example that the model is shown is a patch that works', async () => {
  const session = await aSession()
  await session.thread.run('Hello.')
  // The example is cut out of serialized JSON, where a line end is a backslash and an n. Parsing
  // it as a JSON string below restores the real line ends and quotes.
  const example = JSON.stringify(session.model.lastRequest.body.tools).match(/\*\*\* Begin Patch\\n.*?End Patch/)?.[0]
  const script =
    'def volcano(table):\n    hits = table[table.padj < 0.05]\n    plt.xlabel("FC")\n    plt.ylabel("-log10 p")\n'
  await mkdir(join(session.folder, 'scripts'))
  // Both scripts get the same content, so the example finds its lines in either.
  for (const name of ['plot.py', 'draft.py']) await writeFile(join(session.folder, 'scripts', name), script)
  expect(await callTool(session, 'apply_patch', { patch: JSON.parse(`"${example}"`) })).toContain('was applied')
})

test('deleting a table that is larger than a message does not break the connection', async () => {
  const session = await aSession()
  // Four bytes repeated 3 × 1,048,576 times make 12 MiB. Size matters here because a deletion
  // reports the old content as its diff.
  await writeFile(join(session.folder, 'counts.csv'), '1,2\n'.repeat(3 * MiB))
  expect(await callTool(session, 'apply_patch', { patch: patchOf('*** Delete File: counts.csv') })).toContain('Deleted')
})
