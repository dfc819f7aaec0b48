/*
 * Checks the pager together with a real conversation source, with only the service replies made
 * up, and then the rules that choose a preview for a file. `aPager` takes the sequence numbers
 * held in the window, the opened one, and a function that answers each request for later messages
 * by the sequence it starts from. The held history has no older cursor, so nothing before it can
 * be fetched.
 */
import { expect, onTestFinished, test } from 'vitest'
import { aMessage } from '../../../common/collaboration/records.fixture.ts'
import { aReply } from '../../base/page.fixture.ts'
import { aMessengerPage } from '../messenger-page.fixture.ts'
import { previewRenderKind, previewSourceKind } from '../preview/preview-kinds.ts'
import { conversationImageSource } from './gallery-source.ts'
import { ImageGalleryPager } from './image-gallery-pager.ts'

const aPicture = (sequence: number) => aMessage(sequence, { message_type: 'file', file_name: `${sequence}.png` })

async function aPager(held: number[], opened: number, laterPage: (since: number) => object = () => ({ items: [] })) {
  await aMessengerPage(({ path }) => aReply(laterPage(Number(/since_sequence=(\d+)/.exec(path)?.[1]))))
  const history = { items: held.map(aPicture), olderCursor: null }
  const source = conversationImageSource({ kind: 'direct', id: 'a' }, 'scope', aPicture(opened), history)
  const pager = new ImageGalleryPager(source, aPicture(opened))
  onTestFinished(pager.start())
  return pager
}

test('a gallery begins at a gap in the messages, and says why it goes no further back', async () => {
  const pager = await aPager([1, 2, 8, 9, 20], 9)
  // 9 is opened, and only 8 adjoins it: 2 and 20 lie beyond gaps. The step back lands on 8, where
  // neither a neighbour nor a cursor is left.
  expect(pager.state.items.map(item => item.sequence_no)).toEqual([8, 9])
  await pager.move('before')
  expect(pager.message).toBe('这段历史缺少向前分页位置，请从消息列表加载更早消息后打开。')
})

test('ten pages without a picture end a step, the next press searches on, and a new message opens the end again', async () => {
  // The first press reads from 1 and stops after ten pages at 11. The second reads message 12,
  // then picture 13, where the position equals the latest sequence and the end is reached.
  const pager = await aPager([1], 1, since => ({
    items: [since === 12 ? aPicture(13) : aMessage(since + 1)],
    next_since_sequence: since + 1,
    latest_sequence: 13,
  }))
  await pager.move('after')
  expect(pager.message).toBe('这段历史暂无图片，可以继续查找。')
  await pager.move('after')
  expect(pager.state.current.sequence_no).toBe(13)
  expect(pager.message).toBe('已到最后一张')
  pager.notifyLatest(14)
  expect(pager.available('after')).toBe(true)
})

test('a page that claims more without moving on is a failure', async () => {
  // The position stays at 1 although more is claimed, which the source turns into an error.
  const pager = await aPager([1], 1, since => ({ items: [], next_since_sequence: since, has_more: true }))
  await pager.move('after')
  expect(pager.message).toBe('图片分页没有前进，请重试。')
})

// The source kind follows from the name alone, whatever its case or path. The shown kind also
// depends on the fetched type, and an SVG is shown as text despite its image type.
test.each([
  ['report.DOCX', 'derived', 'application/pdf', 'pdf'],
  ['data.tar.gz', 'derived', 'application/vnd.virelo.archive-preview+json', 'archive'],
  ['C:\\src\\Makefile', 'original', '', 'text'],
  ['drawing.svg', 'original', 'image/svg+xml', 'text'],
  ['song.mp3', 'original', 'application/octet-stream', 'unsupported'],
  ['reads.bam', 'unsupported', '', 'unsupported'],
])('%s is fetched as %s, and with the type "%s" shown as %s', (file_name, source, fetchedType, kind) => {
  expect(previewSourceKind({ file_name })).toEqual(source)
  expect(previewRenderKind({ file_name }, fetchedType)).toEqual(kind)
})
