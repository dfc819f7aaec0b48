/*
 * Runs the preview tabs inside a whole page, with the fake desktop counting and holding the
 * content reads. Access checks go to the `node` spy instead, so the two kinds of request can be
 * told apart. Passing 15 seconds brings about one round of the access watch, and changing `nodes`
 * before it decides what that round finds.
 */
import { expect, test } from 'vitest'
import { pass } from '../../base/page.fixture.ts'
import { aDrivePage, aNode, aPreview } from '../page/drive-page.fixture.ts'
import { selectActiveTab } from './preview-tabs-store.ts'

// Closing the active tab shows its right neighbour, as c for b, or the left one at the end, as b
// for c. Closing a while b is active changes nothing on show.
test.each([
  ['b', 'b', 'c'],
  ['c', 'c', 'b'],
  ['b', 'a', 'b'],
])('with %s of three tabs active, closing %s shows %s without reading it again', async (active, closed, shown) => {
  const { page, fake } = await aDrivePage()
  // The fourth call goes back to a tab whose read is still under way, so it starts none and three
  // reads remain.
  for (const id of `abc${active}`) page.preview(aNode(id))
  await pass()
  page.previews.close(closed)
  expect(selectActiveTab(page.previews.state)?.file?.text).toEqual(shown)
  expect(page.listing.state.selectedFile).toEqual(shown)
  expect(fake.asked('vrd:cloud-preview')).toHaveLength(3)
})

test('a file that has been replaced since is read again when it is opened from its row', async () => {
  const { page, fake } = await aDrivePage()
  // The first opening reads the file, the second finds the same version and keeps it, and the
  // third brings a newer one into the same tab: two reads.
  for (const updated_at of ['1', '1', '2']) {
    page.preview(aNode('a', { updated_at }))
    await pass()
  }
  expect(page.previews.state.tabs.length).toBe(1)
  expect(fake.asked('vrd:cloud-preview').length).toBe(2)
})

test('a shared file is read again when its rights change, and a read under way can’t bring it back once it is withheld', async () => {
  const nodes = [aNode('a')]
  const { page, fake } = await aDrivePage({ nodes, view: { scope: 'shared', previewTabs: nodes, previewNodeId: 'a' } })
  const tab = () => selectActiveTab(page.previews.state)
  await pass(15_000)
  expect(tab()?.file?.text).toBe('a')
  expect(fake.asked('vrd:cloud-preview').length).toBe(1)

  // Holding the answers keeps the second read under way, so the loading state can be seen and the
  // answer released after access is lost.
  const reads = fake.hold('vrd:cloud-preview')
  nodes[0] = aNode('a', { acl_revision: '2' })
  await pass(15_000)
  expect(tab()).toEqual({ node: nodes[0], loading: true, error: '' })

  nodes.pop()
  await pass(15_000)
  reads[0]?.resolve(aPreview('secret'))
  await pass()
  expect(tab()?.file).toBeUndefined()
  expect(tab()?.error).toBe('当前文件已不可访问。')
})

test('a shared file that a failed check has taken away comes back with the next check', async () => {
  const nodes = [aNode('a')]
  const { page, readNode } = await aDrivePage({
    nodes,
    view: { scope: 'shared', previewTabs: nodes, previewNodeId: 'a' },
  })
  const tab = () => selectActiveTab(page.previews.state)
  // The check made at the start has already passed, so this refusal meets the one after 15
  // seconds.
  readNode.mockRejectedValueOnce(new Error('连接中断。'))
  await pass(15_000)
  expect(tab()?.file).toBeUndefined()
  expect(tab()?.error).toBe('连接中断。')
  await pass(15_000)
  expect(tab()?.file?.text).toBe('a')
  expect(tab()?.error).toBe('')
})

test('the rights are not watched behind the listing or another page', async () => {
  const { page, readNode } = await aDrivePage({ nodes: [aNode('a')], view: { scope: 'shared' } })
  page.preview(aNode('a'))
  page.setActive(false)
  await pass(15_000)
  page.setActive(true)
  page.previews.leave()
  await pass(15_000)
  // The one check is from the opening of the preview. The next round finds the page inactive, and
  // leaving the preview stops the rounds.
  expect(readNode).toHaveBeenCalledTimes(1)
})

test('a remembered preview without a tab opens once its row has come, on whatever page that is', async () => {
  const nodes = [...'abcdefg'].map(id => aNode(id))
  const { page, rows } = await aDrivePage({ nodes, view: { selectedFile: 'e', previewNodeId: 'e' } })
  // At two rows a page, e lies on the third. Reading went on until it came and then stopped, so g
  // is missing.
  expect(rows()).toBe('abcdef')
  expect(selectActiveTab(page.previews.state)?.file?.text).toBe('e')
})
