/*
 * Runs the four draft operations against an in-memory host and looks at what they leave in its
 * data or in the connection's error. Each case starts from its own host with session s1 open.
 * Refusals are read as text through `outcomeOf`, so success and failure fit in one table column.
 * File references are tried on a real temporary folder, because the check resolves links on disk.
 */
import { symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MiB } from '../../../lib/pure/sizes.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { addAttachment, referToFile, removeAttachment, saveDraft } from './draft-changes.ts'
import { anOpenSession, outcomeOf } from './queue-host.fixture.ts'
import { restoreUnsentAttachments } from './unsent-attachments.ts'

// The draft holds 'a' when the change arrives. An `expectedText` of '' is still compared, and
// differs. Plain objects inherit the name `__proto__`, which a lookup without `hasOwn` would take
// for an existing draft.
test.each([
  [{ text: 'ab', expectedText: 'a' }, 'done', 'ab'],
  [{ text: 'ab', expectedText: '' }, 'DRAFT_CHANGED', 'a'],
  [{ text: 'x'.repeat(50_001) }, 'INVALID_INPUT', 'a'],
  [{ text: 'ab', sessionId: 'unknown' }, 'INVALID_THREAD', 'a'],
  [{ text: 'ab', sessionId: '__proto__' }, 'INVALID_THREAD', 'a'],
])('a change of the draft (%#)', async (fields, expected, text) => {
  const { host } = await anOpenSession()
  // `saveDraft` throws synchronously; the async wrapper turns that into the rejection `outcomeOf`
  // reads.
  const save = async (change: object) => saveDraft(host, { kind: 'draft', sessionId: 's1', ...change })
  await save({ text: 'a', expanded: { plan: true } })
  await save({ expanded: { tools: false } })
  expect(await outcomeOf(save(fields))).toContain(expected)
  expect(host.data.drafts).toEqual({ s1: { text, attachments: [], expanded: { plan: true, tools: false } } })
})

test('a session that could not be loaded takes a draft, or nobody could leave it', async () => {
  const { host } = await anOpenSession()
  host.runtimes.clear()
  saveDraft(host, { kind: 'draft', sessionId: 's1', text: 'a', expectedText: '' })
  expect(host.data.drafts.s1?.text).toBe('a')
})

test.each([
  ['counts.csv', 'done'],
  ['../counts.csv', 'INVALID_PATH 文件引用路径无效。'],
  ['C:\\counts.csv', 'INVALID_PATH 文件引用路径无效。'],
  ['outside', 'INVALID_PATH 文件位于项目目录之外。'],
  ['missing.csv', 'REFERENCE_UNAVAILABLE'],
])('two references to %s', async (path, expected) => {
  const { host } = await anOpenSession()
  await writeFile(join(host.folder, 'counts.csv'), '')
  await symlink(await temporaryFolder(), join(host.folder, 'outside'))
  const refer = () => outcomeOf(referToFile(host, { kind: 'agentReference', sessionId: 's1', path }))
  await refer()
  // Repeating a good reference neither fails nor adds a second line to the draft.
  expect(await refer()).toContain(expected)
  expect(host.data.drafts.s1?.text ?? '').toBe(expected === 'done' ? '本地文件引用："counts.csv"\n' : '')
})

test('the advice to remove what is missing goes with the last missing file', async () => {
  const { host, connection } = await anOpenSession()
  const remove = (id: string) => removeAttachment(host, { kind: 'attachmentRemove', sessionId: 's1', id })
  host.failAt('restore', new Error('ENOENT'))
  await restoreUnsentAttachments(host.data, 's1', connection)
  expect(connection.state.error).toContain('部分附件不可用')

  // `failAt` is used up by one wait, so the second review needs a failure of its own. The third
  // runs without one and clears the error.
  host.failAt('restore', new Error('ENOENT'))
  await remove('sound')
  expect(connection.state.error).toContain('部分附件不可用')
  await remove('missing')
  expect(connection.state.error).toBeUndefined()
})

test('a draft takes attachments up to the size of one message', async () => {
  const { host } = await anOpenSession()
  const attach = (name: string, size: number) =>
    outcomeOf(
      addAttachment(host, { kind: 'attachment', sessionId: 's1', input: { name, bytes: new Uint8Array(size) } }),
    )
  // Two files of 20 MiB reach the limit of 40 MiB exactly and pass; one byte more is refused.
  await attach('a', 20 * MiB)
  await attach('b', 20 * MiB)
  expect(await attach('c', 1)).toContain('ATTACHMENT_LIMIT')
  await removeAttachment(host, { kind: 'attachmentRemove', sessionId: 's1', id: 'a' })
  await attach('d', 1)
  expect(host.data.drafts.s1?.attachments.map(({ name }) => name)).toEqual(['b', 'd'])
  // Removal takes 'a' out of the draft but not out of the managed files, and 'c' was refused
  // before it was staged.
  expect(Object.keys(host.data.managedAttachments)).toEqual(['a', 'b', 'd'])
})
