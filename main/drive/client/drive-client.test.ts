/*
 * Runs DriveClient against a test drive account and checks what its tools and its preview return,
 * refuse and leave on disk. Tests that need a drive build their own with `aClient`, whose helpers
 * send tool calls through `execute` under one turn, so the leases of those calls gather there
 * until `releaseRun`. The test services record requests, and can also hold back or replace an
 * answer, which lets a test act between two steps of a read. Argument checks need no drive and
 * call the validator directly.
 */
import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { MiB } from '../../../lib/pure/sizes.ts'
import { faults } from '../../../tests/support/services.ts'
import { aDriveAccount } from '../drive.fixture.ts'
import { DriveClient } from './drive-client.ts'
import { validateCloudDriveToolArgs } from './tool-arguments.ts'

type Result = Record<string, unknown> & { cache_path: string; text_preview: string; next_cursor: string }

/**
 * The context's `check` does nothing, so no tool call here is stopped by its turn. Its turn id is
 * the one to pass to `releaseRun`.
 */
async function aClient() {
  const made = await aDriveAccount()
  const client = new DriveClient({ ...made, requests: made.businessRequests })
  const context = { owner: 'owner', threadId: 'thread', turnId: 'turn', callId: 'call', check() {} }
  const call = (tool: string, args: object) =>
    client.execute(`vrd_cloud_drive_${tool}`, args, context) as Promise<Result>
  // `more` is spread last, so a test can add limits or replace the run id.
  const fetch = (tool: string, node_id: string, more = {}) => call(tool, { node_id, agent_run_id: 'run', ...more })
  return { ...made, client, call, fetch }
}

const needed = { node_id: 'node', agent_run_id: 'run' }

// The rows fail at successive checks: not a record, longer than 32,768 characters as JSON, a
// missing key, an unknown key, then values that the schema turns down. `constructor` is a name
// that plain objects inherit, so a lookup that counts inherited names would take it for a known
// argument.
test.each([
  [[], '无效的云盘工具参数。'],
  [{ node_id: 'x'.repeat(40_000) }, '云盘工具参数过大。'],
  [{ node_id: 'node' }, '缺少参数：agent_run_id'],
  [{ ...needed, constructor: 1 }, '不允许的参数：constructor'],
  [{ ...needed, depth: 9 }, '参数不合法：depth'],
  [{ ...needed, purpose: 'sell' }, '参数不合法：purpose'],
  [{ ...needed, version_id: 'a\0' }, '参数不合法：version_id'],
])('wrong arguments (%#) are refused', (args, message) => {
  expect(() => validateCloudDriveToolArgs('vrd_cloud_drive_materialize', args)).toThrow(message)
})

test.each(['a'.repeat(31), `${'a'.repeat(32)}/acl`, `${'a'.repeat(32)}?x=1`])(
  'the id %s reaches no route',
  async id => {
    // Both ways in must refuse the id, the tool by its schema check and the preview by its own.
    // The empty list of requests shows that this happens before anything is sent, so the suffixes
    // never become part of a path.
    const { client, fetch, services } = await aClient()
    await expect(fetch('read', id)).rejects.toMatchObject({ code: 'INVALID_INPUT' })
    await expect(client.preview(id)).rejects.toThrow('云盘文件标识无效。')
    expect(services.requests(/drive/)).toEqual([])
  },
)

test('a folder of more than one page is listed by its cursor, and never materialized as if it were whole', async () => {
  const { call, fetch, addFolder, addFile } = await aClient()
  const folder = addFolder('many')
  addFile('a.txt', 'a', folder)
  // With the file this makes 101 children, one more than a page holds, and the file comes on the
  // second page.
  for (let count = 0; count < 100; count++) addFolder(`folder ${count}`, folder)
  const first = await call('list', { parent_id: folder })
  expect(first).toMatchObject({ items: { length: 100 }, complete: false, scope: 'owned' })
  expect(await call('list', { parent_id: folder, cursor: first.next_cursor })).toMatchObject({
    items: [{ name: 'a.txt' }],
    complete: true,
  })
  // Depth 1 lists the folder but enters none of its subfolders. The first page holds folders only,
  // so no file is fetched, and `truncated` comes from the unread page alone.
  expect(await fetch('materialize', folder, { depth: 1 })).toMatchObject({ files: [], truncated: true })
})

test('a folder is materialized up to each limit', async () => {
  const { fetch, addFolder, addFile } = await aClient()
  const folder = addFolder('top')
  addFile('deep', '1234', addFolder('sub', folder))
  addFile('flat', '1234', folder)
  // Each row holds the limits, the expected paths, the bytes fetched and `truncated`. With
  // `total_bytes: 5` the first file brings 4 and the second 8: the second is counted but not
  // listed. With `depth: 0` the folder is not even listed, and that does not count as truncated.
  const cases = [
    [{}, ['sub/deep', 'flat'], 8, false],
    [{ depth: 1 }, ['flat'], 4, false],
    [{ depth: 0 }, [], 0, false],
    [{ file_count: 1 }, ['sub/deep'], 4, true],
    [{ total_bytes: 5 }, ['sub/deep'], 8, true],
  ] as const
  for (const [limits, paths, total_bytes, truncated] of cases) {
    const files = paths.map(relative_path => ({ relative_path }))
    expect(await fetch('materialize', folder, limits)).toMatchObject({ files, total_bytes, truncated })
  }
})

test('a long text is cut so that the result fits, and its whole copy stays until the turn ends', async () => {
  const { client, cache, clock, fetch, addFile } = await aClient()
  // One line is 8 UTF-16 units but 12 characters in JSON, since quotes, tab and newline are
  // escaped. A cut by the text's own length would therefore overshoot the limit.
  const text = '"基因"\t🧬\n'.repeat(20_000)
  const result = await fetch('read', addFile('long.tsv', text))
  expect(text.startsWith(result.text_preview)).toBe(true)
  // A character here costs one or two, so at most one is left over when the next no longer fits.
  expect(60_000 - JSON.stringify(result).length).toBeOneOf([0, 1])

  await cache.sweep()
  // Eight days on, the sweep still has to leave the file, because the turn's lease is not
  // released. Only after `releaseRun` may it go.
  clock.aheadMs = 8 * 86_400_000
  await cache.sweep()
  expect(await readFile(result.cache_path, 'utf8')).toBe(text)
  client.releaseRun('turn')
  await cache.sweep()
  expect(existsSync(result.cache_path)).toBe(false)
})

test('a preview is made by the name and the content, and not once the file is out of reach', async () => {
  const { client, services, addFile, addFolder } = await aClient()
  const table = addFile('data.CSV', 'a,b')
  // The upper-case extension is matched in lower case, while the size is counted in bytes.
  expect(await client.preview(table)).toMatchObject({ path: `cloud://${table}`, kind: 'csv', text: 'a,b', size: 3 })
  expect(await client.preview(addFile('a.png', 'png'))).toMatchObject({
    kind: 'image',
    dataURL: 'data:image/png;base64,cG5n',
  })
  expect(await client.preview(addFile('a.bam', 'a\0'))).toMatchObject({ kind: 'binary', text: '' })
  // This file begins like text but is larger than 20 MiB. It must come out as binary, not as PDF
  // source.
  const largePdf = Buffer.concat([Buffer.from('%PDF-1.4\n'), Buffer.alloc(20 * MiB, ' ')])
  expect(await client.preview(addFile('a.pdf', largePdf))).toMatchObject({ kind: 'binary', text: '' })
  // 400,000 characters are far beyond what a tool result can carry, yet the preview has to return
  // them uncut.
  const protein = 'ATOM'.repeat(100_000)
  expect((await client.preview(addFile('a.pdb', protein))).text === protein).toBe(true)
  await expect(client.preview(addFolder('folder'))).rejects.toThrow('请选择可预览的云盘文件。')
  // The table was previewed above, so this shows that an earlier read gives no right to a later
  // one.
  services.office.drive.folders.recycle(services.trial.id, table)
  await expect(client.preview(table)).rejects.toMatchObject({ code: 'CLOUD_NODE_NOT_FOUND' })
})

test('an address on another host gets no request', async () => {
  const { client, services, addFile } = await aClient()
  // The replaced ticket has every field that the schema asks for, so the refusal has to come from
  // the check of its address.
  const ticket = { download_url: `${services.origin}/elsewhere`, name: 'a', size_bytes: 1 }
  services.faults.next(/content-ticket/, faults.answerWith(200, ticket))
  await expect(client.preview(addFile('a', 'a'))).rejects.toMatchObject({ code: 'CLOUD_STORAGE_INVALID' })
  expect(services.requests('/elsewhere')).toEqual([])
})

// The three patterns stop the preview at each of its requests in turn: the node, the ticket and
// the content.
test.each([/GET .*nodes/, /content-ticket/, /objects/])('a sign-out during %s shows and leaves nothing', async wait => {
  const { client, cache, account, services, root, addFile } = await aClient()
  const { arrived, release } = services.hold(wait)
  // The handler is attached at once, so a rejection that comes while the test waits elsewhere is
  // not reported as unhandled.
  const outcome = client.preview(addFile('a', 'a')).catch(() => 'failed')
  await arrived
  // The cache is cleared before the account goes, so an answer can arrive in between.
  await cache.clearAccount()
  release()
  expect(await outcome).toBe('failed')
  await account.logout()
  expect(await readdir(root)).toEqual([])
})
