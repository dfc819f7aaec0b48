/*
 * Runs the summaries against a scripted runtime and a real temporary folder. A shared setup
 * creates one running root turn, and each test adds children and then queries, changes or breaks
 * the history. The cases cover what counts as a review, how lists and records are paged, which
 * queries are refused, how file changes are merged, and how gaps show.
 */
import { realpath, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { FileChange, ItemStatus, RuntimeItem, RuntimeTurn } from '../../../../common/runtime/index.ts'
import { aRuntimeItem, aRuntimeTurn, ScriptedRuntime } from '../../../../tests/support/scripted-runtime/index.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { addChild } from '../family.fixture.ts'
import { SubAgentSummaries } from './sub-agent-summaries.ts'

const said = (text: string) => aRuntimeItem('agentMessage', { text, phase: 'final_answer' })
/**
 * The diff has 6000 characters, so the full record of a change doesn't fit in one detail piece of
 * 4000.
 */
const changed = (path: string, kind: FileChange['kind'], status: ItemStatus = 'completed') =>
  aRuntimeItem('fileChange', { changes: [{ path, kind, diff: '+x'.repeat(3000) }], status })
const added = (path: string) => changed(path, { type: 'add' })

/** The root's turn is called `turn`, and still runs. */
async function aRootTurn(rootItems: RuntimeItem[] = []) {
  // The summaries resolve their directory too. With the real path here, paths joined in a test
  // equal those in the records.
  const directory = await realpath(await temporaryFolder())
  const runtime = new ScriptedRuntime()
  runtime.addThread({ id: 'root', turns: [aRuntimeTurn({ id: 'turn', status: 'inProgress', items: rootItems })] })
  const client = runtime.createClient({ binary: '', home: '', cwd: '' })
  await client.start()
  const link = { rootThreadId: 'root', rpc: client.request.bind(client), check: async () => {}, changed() {} }
  const summaries = new SubAgentSummaries({ ...link, directory })
  // Closes the timers, so that no planned rebuild outlives the test.
  onTestFinished(() => summaries.dispose())
  // The child's turn is linked to the root's turn unless `given` says otherwise. The returned
  // object is the one the runtime serves, so a test can change the history through it.
  function childTurn(name: string, items: RuntimeItem[], given: Partial<RuntimeTurn> = {}) {
    const turn = aRuntimeTurn({ id: `${name}-turn`, rootTurnId: 'turn', items, ...given })
    addChild(runtime, 'root', name, { turns: [turn] })
    return turn
  }
  const list = async (args: object = {}) =>
    (await summaries.query('turn', args)) as { data: unknown[]; nextCursor: string | null; complete: boolean }
  return { runtime, summaries, directory, childTurn, list, review: () => summaries.registrationReview('turn', true) }
}

test('only the whole list, read without a filter at the present content, counts as a review', async () => {
  const { summaries, childTurn, list, review } = await aRootTurn()
  const [first] = ['a', 'b', 'c'].map(name => childTurn(name, [said('长'.repeat(2000))]))
  await list({ threadId: 'a' })
  // This covers record 0 only. The rebuild inside the failing review finds the same content and
  // keeps the revision, so the cursor still works and the next page closes the gap.
  const { nextCursor: cursor } = await list({ limit: 1 })
  await expect(review()).rejects.toThrow('SUMMARY_REVIEW_REQUIRED')
  expect(await list({ cursor })).toMatchObject({ data: [{ textTruncated: true }, { name: 'c' }], nextCursor: null })
  expect(await review()).toHaveLength(3)

  first?.items.push(added('late.md'))
  // Drops the remembered items of this turn, so that the next rebuild reads the added one.
  summaries.invalidate('a', 'a-turn')
  await expect(review()).rejects.toThrow('SUMMARY_REVIEW_REQUIRED')
  // The review of `b` and `c` outlives the new revision, because only `a` has changed since.
  expect(await summaries.registrationReview('turn', false)).toMatchObject([{ threadId: 'b' }, { threadId: 'c' }])
  await expect(list({ cursor })).rejects.toThrow('SUMMARY_CURSOR_EXPIRED')
})

test('a list page stays short, and a long record is read in pieces', async () => {
  const { summaries, childTurn, list, directory } = await aRootTurn()
  for (const name of 'abcde') childTurn(name, [added(`${name}.md`), said('长'.repeat(2000))])
  // Each conclusion is cut to 1500 characters. Three child records fit below the limit of 6000, a
  // fourth would exceed it.
  expect((await list()).data).toHaveLength(3)

  const file = join(directory, 'a.md')
  const pages = await Promise.all([0, 4000].map(diffOffset => summaries.query('turn', { file, diffOffset })))
  expect(pages).toMatchObject([{ nextDiffOffset: 4000 }, { nextDiffOffset: null }])
  // A piece is a slice of JSON text and can't be parsed before all pieces are joined.
  const whole = pages.map(page => ('detail' in page ? page.detail : '')).join('')
  expect(JSON.parse(whole)).toEqual(summaries.snapshot.turns[0]?.files[0])
})

test.each([
  [{ limit: 51 }, 'SUMMARY_INVALID_ARGUMENTS'],
  [{ other: 1 }, 'SUMMARY_INVALID_ARGUMENTS'],
  [{ threadId: 'stranger' }, 'SUMMARY_AGENT_NOT_IN_TURN'],
  [{ childTurnId: 'other' }, 'SUMMARY_AGENT_NOT_IN_TURN'],
  [{ file: '/etc/passwd' }, 'SUMMARY_FILE_NOT_IN_TURN'],
])('the query %j fails with %s', async (args, code) => {
  const { childTurn, list } = await aRootTurn()
  childTurn('a', [])
  await expect(list(args)).rejects.toThrow(code)
})

// The columns are the case, the child's change, the end of the expected path, its availability and
// the number of operations. In the first three rows the child's operation joins the root's in one
// record; the link leads to a record of its own.
test.each<[string, RuntimeItem, string, string, number]>([
  ['deletes it', changed('draft.md', { type: 'delete' }), 'draft.md', 'deleted', 2],
  ['moves it', changed('draft.md', { type: 'update', move_path: 'gone.md' }), 'gone.md', 'missing', 2],
  ['fails to change it', changed('draft.md', { type: 'update' }, 'failed'), 'draft.md', 'readable', 2],
  ['writes through a link', added('link/x.md'), 'x.md', 'outside_project', 1],
])('the root adds a file and a child %s', async (_, change, name, availability, operationCount) => {
  const { summaries, childTurn, directory } = await aRootTurn([added('draft.md')])
  // The file stays on disk in every row, so `deleted` must come from the recorded change and not
  // from the disk.
  await writeFile(join(directory, 'draft.md'), 'x')
  await symlink(await temporaryFolder(), join(directory, 'link'))
  childTurn('a', [change])
  const record = (await summaries.refresh()).turns[0]?.files.at(-1)
  expect(record).toMatchObject({ path: expect.stringContaining(name), availability, needsReview: true })
  expect(record?.operations).toHaveLength(operationCount)
})

test('a turn without its link, or a history that cannot be read, is never passed off as no work', async () => {
  const { runtime, summaries, childTurn, list, review } = await aRootTurn()
  childTurn('a', [said('完成')])
  const unlinked = childTurn('b', [], { rootTurnId: null })
  expect(await summaries.refresh()).toMatchObject({ complete: false, issues: ['b：轮次关联尚未同步'] })
  // With the link in place the content is complete; its revision is what the last line compares
  // with.
  unlinked.rootTurnId = 'turn'
  const { revision } = await summaries.refresh()

  // Only the next listing fails. The list keeps its two old records but is marked incomplete, so
  // reading it to the end is no review.
  runtime.refuseNext('thread/list', 'busy')
  expect(await list()).toMatchObject({ complete: false, issues: ['汇总未完整，正在补读原生记录'], totalRecords: 2 })
  await expect(review()).rejects.toThrow('SUMMARY_REVIEW_REQUIRED')
  // The review's own refresh has succeeded by now. Equal content keeps the old revision despite
  // the failure in between.
  expect(summaries.snapshot).toMatchObject({ complete: true, revision })
})
