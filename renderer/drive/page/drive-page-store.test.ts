/*
 * Runs a page store against a fixture whose node list, API calls and desktop events the tests
 * control, and compares the rows, paths, tabs and error text that result. The fixture lists two
 * rows a page, which is why the expected strings grow in pairs. Work that is started with void is
 * left running on purpose, to look at the state in between or to let two reads overlap; pass then
 * lets it go on, for as many milliseconds as it is given.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DriveNodeList } from '../../../common/drive/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { DesktopRequestClient, raiseWindowEvent } from '../../base/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { TreeLevelStore } from '../tree/tree-level-store.ts'
import { aDrivePage, aNode, aPreview } from './drive-page.fixture.ts'
import { menuEntries } from './node-actions.ts'

/**
 * One node for each letter, with the letter as its id, so that rows can be compared as short
 * strings.
 */
const files = (ids: string) => [...ids].map(id => aNode(id))
const into = (id: string) => [{ id, name: id }]

test('a refresh reads as many rows as were shown, and unticks those that have gone', async () => {
  const nodes = files('abcdefg')
  const { page, rows } = await aDrivePage({ nodes })
  await page.listing.loadMore()
  for (const id of 'ca') page.listing.tick(id, true)
  nodes.shift()
  void page.refresh()
  // The refresh is still reading, and the old rows stay until it is done. Then four rows are shown
  // again, b to e, since a has gone.
  expect(rows()).toBe('abcd')
  await pass()
  expect(rows()).toBe('bcde')
  expect(page.listing.state.ticked).toEqual(['c'])
})

test('a refresh of the folder tree keeps as many rows as were loaded', async () => {
  const nodes = files('abcdefg')
  const { api } = await aDrivePage({ nodes })
  const level = new TreeLevelStore(api, { parent_id: undefined, status: 'active', scope: 'owned' })
  // What start returns ends the store again when the test is over.
  onTestFinished(level.start())
  await pass()
  await level.loadMore()
  nodes.shift()
  await level.reload()
  expect(level.state.nodes.map(({ id }) => id).join('')).toBe('bcde')
})

test('a refresh doesn’t read every page in search of a selected file that has left the folder', async () => {
  const nodes = files('abcdefg')
  const { page, api, rows } = await aDrivePage({ nodes })
  // The folder loses its first file with each command, as it would on the service: a goes into the
  // bin, then b is moved away.
  vi.spyOn(api, 'applyBinAction').mockImplementation(async () => void nodes.shift())
  vi.spyOn(api, 'move').mockImplementation(async () => void nodes.shift())
  page.listing.select('a')
  await page.commands.applyBinAction(aNode('a'), 'recycle')
  await pass()
  // Two rows mean one page. Had a still been searched for, the refresh would have read on to g.
  expect(rows()).toBe('bc')
  page.listing.select('b')
  await page.commands.move([aNode('b')], 'F')
  await pass()
  expect(rows()).toBe('cd')
})

test('a refresh doesn’t look on every page for a file of another folder whose tab was chosen', async () => {
  const { page, rows } = await aDrivePage({ nodes: files('abcdefg') })
  // The store passes an activated tab on to the listing as its selected file, but x lies in F and
  // the root is shown, so no page of the root could ever contain it.
  page.preview(aNode('x', { parent_id: 'F' }))
  await page.refresh()
  expect(rows()).toBe('ab')
})

// The way is F, then G. Binning G cuts it at depth 1 and leaves F; binning F cuts it at depth 0
// and leaves the root; H isn't on it, so FG stays.
test.each([
  ['the open folder', 'G', 'F'],
  ['a folder around it', 'F', ''],
  ['another folder', 'H', 'FG'],
])('putting %s into the bin shows the folder that it was in', async (_, binned, shown) => {
  const { page, api } = await aDrivePage()
  vi.spyOn(api, 'applyBinAction').mockResolvedValue()
  page.navigate([...into('F'), ...into('G')])
  await page.commands.applyBinAction(aNode(binned, { kind: 'folder' }), 'recycle')
  expect(page.listing.state.paths.owned.map(({ id }) => id).join('')).toBe(shown)
})

test('a new name is also that of the way into the folder, and of the tab of the file', async () => {
  const { page, api } = await aDrivePage()
  vi.spyOn(api, 'rename').mockResolvedValue()
  page.navigate(into('F'))
  page.preview(aNode('a'))
  await pass()
  await page.commands.saveName(aNode('F', { kind: 'folder' }), '数据')
  await page.commands.saveName(aNode('a'), 'b')
  expect(page.listing.state.paths.owned).toEqual([{ id: 'F', name: '数据' }])
  // The text that was loaded before stays in the tab; only the node's name changes.
  expect(page.previews.state.tabs).toMatchObject([{ node: { id: 'a', name: 'b' }, file: { text: 'a' } }])
})

test('a file that another device has moved stays there when it is renamed', async () => {
  const { page } = await aDrivePage({ nodes: [aNode('a', { parent_id: 'F' })] })
  // Watched below the drive API, so that the real rename runs and the body it sends can be
  // checked.
  const patch = vi.spyOn(DesktopRequestClient, 'patch').mockResolvedValue(null)
  await page.commands.saveName(aNode('a'), 'b')
  // The node given to saveName says nothing of F. The request must still name it, or the file
  // would be moved back by its renaming.
  expect(patch.mock.calls[0]?.[1]).toEqual({ name: 'b', parent_id: 'F' })
})

test('a file that is renamed while it loads keeps its new name', async () => {
  const { page, api, fake } = await aDrivePage()
  vi.spyOn(api, 'rename').mockResolvedValue()
  // Keeps the preview's read open, so that the new name is there before the content. The late
  // answer may fill in the text but not bring the old name back.
  const reads = fake.hold('vrd:cloud-preview')
  const node = aNode('a')
  page.preview(node)
  await page.commands.saveName(node, 'b')
  reads[0]?.resolve(aPreview('a'))
  await pass()
  expect(page.previews.state.tabs).toMatchObject([{ node: { name: 'b' }, file: { text: 'a' } }])
})

test('a cursor that does not advance ends the refresh and keeps the rows', async () => {
  const { page, list, rows } = await aDrivePage({ nodes: files('abc') })
  // The first empty page names a cursor, and the second names the same one, at which readNodes
  // throws. The listing keeps its rows and the message reaches the page's error text.
  list.mockResolvedValue({ items: [], next_cursor: 'same' })
  await page.listing.reload()
  expect(rows()).toBe('ab')
  expect(page.operations.state.error).toBe('文件分页没有前进，请重试。')
})

test('a page that comes late is not added to the folder that was opened meanwhile', async () => {
  const { page, list, rows } = await aDrivePage({ nodes: [...files('abc'), aNode('x', { parent_id: 'F' })] })
  const late = deferred<DriveNodeList>()
  // Only the next call gets this promise. The read for F comes after it and is answered as usual.
  list.mockReturnValueOnce(late.promise)
  void page.listing.loadMore()
  page.navigate(into('F'))
  await pass()
  late.resolve({ items: files('c') })
  await pass()
  // The page with c belongs to the folder that was left. It must neither add a row nor leave the
  // page busy.
  expect(rows()).toBe('x')
  expect(page.operations.busy).toBe(false)
})

test('a search waits for a pause, and each scope returns to its own folder without it', async () => {
  const { page, list } = await aDrivePage()
  page.navigate(into('F'))
  // The second text replaces the first within the pause, so q is never asked for, and the spaces
  // around qP are cut off.
  for (const text of ['q', ' qP ']) page.listing.search(text)
  await pass(250)
  page.changeScope('shared')
  await pass()
  page.changeScope('owned')
  await pass()
  // The last three reads are the search in F, the shared root, and F again, now without the search
  // text.
  const asked = list.mock.calls.slice(-3).map(([{ scope, parent_id, q }]) => [scope, parent_id, q])
  expect(asked).toEqual([
    ['owned', 'F', 'qP'],
    ['shared', undefined, undefined],
    ['owned', 'F', undefined],
  ])
})

test('a burst of changes refreshes once, and transfers only while the page is shown', async () => {
  const { page, fake, list } = await aDrivePage()
  async function refreshesAfter(cause: () => void) {
    list.mockClear()
    // The causes come 100 ms apart. Each change starts the wait of 120 ms anew, so one refresh
    // follows the last of them. The first transfer starts a wait of 1500 ms that the others don't
    // prolong, and it ends within the 1800 ms spent here.
    for (const _ of [1, 2, 3]) {
      cause()
      await pass(100)
    }
    await pass(1500)
    return list.mock.calls.length
  }
  const change = () =>
    raiseWindowEvent('vrd:business-changes', { revision: 1, domain: 'drive', generation: 1, online: true })
  const transfer = () => fake.push('vrd:cloud-transfers-changed')
  expect(await refreshesAfter(change)).toBe(1)
  expect(await refreshesAfter(transfer)).toBe(1)
  // A hidden page still follows changes to the drive, but drops the refresh for a transfer when
  // its wait is over.
  page.setActive(false)
  expect(await refreshesAfter(change)).toBe(1)
  expect(await refreshesAfter(transfer)).toBe(0)
})

test('a folder that is read slowly comes, though every refresh finds it still being read', async () => {
  const { page, api, list } = await aDrivePage()
  let name = 'old'
  // The row is made when the read begins, not when it is answered, so its name tells which read it
  // came from.
  list.mockImplementation(() => new Promise(resolve => setTimeout(resolve, 300, { items: [aNode('x', { name })] })))
  page.navigate(into('F'))
  const level = new TreeLevelStore(api, { parent_id: 'F', status: 'active', scope: 'owned' })
  onTestFinished(level.start())
  page.notices.on('refresh', () => void level.reload())
  // Refreshes come every 200 ms while a read takes 300 ms. If each one began the read anew, none
  // would end in this loop and both stores would still be empty.
  for (let change = 0; change < 4; change++) {
    raiseWindowEvent('vrd:business-changes', { revision: 1, domain: 'drive', generation: 1, online: true })
    await pass(200)
  }
  expect([page.listing.state.items, level.state.nodes]).toMatchObject([[{ name }], [{ name }]])
  // No event follows this change. The new name can only come from a read that was owed to a
  // refresh which met another one still running.
  name = 'new'
  await pass(600)
  expect([page.listing.state.items, level.state.nodes]).toMatchObject([[{ name }], [{ name }]])
})

test('while a transfer’s progress is read, the listing stays open for the next upload', async () => {
  const { page, fake, list } = await aDrivePage()
  // This read never ends, so the refresh is still under way when the state is checked.
  list.mockReturnValueOnce(new Promise(() => {}))
  fake.push('vrd:cloud-transfers-changed')
  await pass(1500)
  // One read opened the page, and the other is the refresh that hangs.
  expect(list.mock.calls.length).toBe(2)
  expect(page.listing.state.loading).toBe(false)
})

test('a further page and a refresh that nobody asked for both come, whichever began first', async () => {
  const nodes = files('abcdefg')
  const { page, rows } = await aDrivePage({ nodes })
  // A new first node shows that the refresh came through, and two more rows show the same for the
  // further page. The second round starts the two in the opposite order.
  nodes[0] = aNode('x')
  void page.refresh({ unasked: true })
  void page.listing.loadMore()
  await pass()
  expect(rows()).toBe('xbcd')
  void page.listing.loadMore()
  nodes[0] = aNode('y')
  void page.refresh({ unasked: true })
  await pass()
  expect(rows()).toBe('ybcdef')
})

test('an operation that comes while another runs is ignored, and a failure is told', async () => {
  const { page, fake } = await aDrivePage()
  fake.refuse('vrd:cloud-transfer', 'CLOUD_DRIVE_FAILED', '下载未完成。')
  // The download begins first and holds the runner. The upload finds it busy and asks nothing of
  // the desktop, so a single request is recorded.
  await Promise.all([page.commands.download(aNode('a')), page.commands.upload('upload')])
  expect(fake.asked('vrd:cloud-transfer')).toEqual([{ kind: 'download', nodeId: 'a' }])
  expect(page.operations.state).toEqual({ busyKind: undefined, error: '下载未完成。' })
})

test('a refresh that nobody asked for clears the listing’s failure, but not an operation’s', async () => {
  const { page, fake, list } = await aDrivePage()
  async function errorAfterProgress() {
    fake.push('vrd:cloud-transfers-changed')
    await pass(1500)
    return page.operations.state.error
  }
  // Only one read fails. The next progress event reads the listing with success, which takes the
  // message away.
  list.mockRejectedValueOnce(new Error('连接暂时中断，请重试。'))
  expect(await errorAfterProgress()).toBe('连接暂时中断，请重试。')
  expect(await errorAfterProgress()).toBe('')

  fake.refuse('vrd:cloud-transfer', 'CLOUD_DRIVE_FAILED', '下载未完成。')
  await page.commands.download(aNode('a'))
  expect(await errorAfterProgress()).toBe('下载未完成。')
  // Not awaited: a refresh that was asked for clears even an operation's failure at once, before
  // its read is done.
  void page.refresh()
  expect(page.operations.state.error).toBe('')
})

test.each([{ kind: 'name' }, { kind: 'move', nodes: [] }] as const)(
  'the $kind dialog opens without an earlier failure, and leaves none behind',
  async dialog => {
    const { page } = await aDrivePage()
    const steps = [() => page.showDialog(undefined), () => page.setActive(false)]
    // Gives four steps: open, dismiss, open, leave the page. An error is set before each, and each
    // has to clear it.
    for (const step of steps.flatMap(close => [() => page.showDialog(dialog), close])) {
      page.operations.showError('此目录已有同名项目。')
      step()
      expect(page.operations.state.error).toBe('')
    }
  },
)

test('nothing is deleted for ever when the question is declined', async () => {
  const { page, api } = await aDrivePage()
  const applied = vi.spyOn(api, 'applyBinAction')
  window.confirm = () => false
  await page.commands.applyBinAction(aNode('a'), 'delete')
  expect(applied).not.toHaveBeenCalled()
})

// Each permission keeps the entries of the weaker one: writing adds four to the two for reading,
// and managing adds three more.
test.each([
  ['read', '进入文件夹 引用到智能体'],
  ['write', '进入文件夹 引用到智能体 新建文件夹 上传到此处 重命名 移动到…'],
  ['manage', '进入文件夹 引用到智能体 新建文件夹 上传到此处 重命名 移动到… 分享 移入回收站 权限管理'],
] as const)('a folder that is shared to %s offers: %s', async (permission, offered) => {
  const { page } = await aDrivePage({ view: { scope: 'shared' } })
  const node = aNode('F', { kind: 'folder', effective_permission: permission })
  const entries = menuEntries(page, { x: 0, y: 0, node, path: [{ id: 'F', name: 'F', permission }] })
  expect(entries.flatMap(({ label, disabled }) => (disabled ? [] : label)).join(' ')).toBe(offered)
})

test('what lies in the bin can be restored or deleted, and a folder of the tree beside it is opened as ever', async () => {
  const { page } = await aDrivePage({ nodes: [aNode('gone')], view: { recycled: true } })
  // Both nodes are folders and the view is the bin for both. Only gone is among the listed nodes,
  // so only it is treated as binned.
  const firstEntry = (id: string) => menuEntries(page, { x: 0, y: 0, node: aNode(id, { kind: 'folder' }), path: [] })[0]
  expect(firstEntry('gone')?.label).toBe('恢复')
  expect(firstEntry('kept')?.label).toBe('进入文件夹')
})

// A ref serves where there is no cloudNodeId, which otherwise goes first. A folder or an unknown
// node opens nothing, yet its record is used up. A record of another kind is left for others, and
// a broken one is removed.
test.each([
  ['{"kind":"cloud-file","ref":"a"}', 'a', false],
  ['{"kind":"cloud-file","cloudNodeId":"F","ref":"a"}', undefined, false],
  ['{"kind":"cloud-file","cloudNodeId":"gone"}', undefined, false],
  ['{"kind":"session","ref":"a"}', undefined, true],
  ['{', undefined, false],
])('a plan’s jump %s opens %s', async (record, opened, stays) => {
  const { page } = await aDrivePage({ nodes: [aNode('a'), aNode('F', { kind: 'folder' })] })
  sessionStorage.setItem('vrd-plan-jump', record)
  page.setActive(true)
  // The jump looks its node up first, and setActive doesn't wait for that.
  await pass()
  expect(page.previews.state.activeId).toEqual(opened)
  expect(sessionStorage.getItem('vrd-plan-jump') !== null).toEqual(stays)
})
