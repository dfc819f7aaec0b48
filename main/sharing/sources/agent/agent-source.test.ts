/*
 * Checks the way from a conversation to the payload of an agent share: hiding local paths, testing
 * pictures, grouping items into candidates and building the snapshot. Most tests make a view from
 * a few items and look at the source built from it; `payloadOf` goes on to the snapshot. Ids such
 * as `t1:2` matter, since the part before the colon is the turn.
 */
import { expect, test } from 'vitest'
import type { DisplayItem } from '../../../../common/conversation/index.ts'
import type { AnswerSelection, ShareDraft } from '../../../../common/sharing/index.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { aShareDraft } from '../../../../tests/support/samples/share-draft.ts'
import { failureOf } from '../../../account/account.fixture.ts'
import { dataUrlOf } from '../../../files/index.ts'
import { aFigure, anItem, aView, gel, gelUrl } from '../../sharing.fixture.ts'
import { redactLocalPaths } from '../redact-local-paths.ts'
import type { SessionView } from '../session-view.ts'
import { buildAgentRecordSnapshot } from './agent-snapshot.ts'
import { buildAgentShareSource, type InspectImage } from './conversation-source.ts'
import { checkShareImage } from './share-image.ts'

const hidden = '[本地路径已隐藏]'
const user = (id: string, more?: Partial<DisplayItem>) => anItem(id, 'userMessage', '问', more)
const agent = (id: string, more?: Partial<DisplayItem>) => anItem(id, 'agentMessage', `答${id}`, more)
/**
 * Zero bytes after the end leave the picture's beginning intact. That gives a picture of a wanted
 * size, or several that differ only in their length.
 */
const paddedGel = (extraBytes: number) => dataUrlOf('image/png', Buffer.concat([gel.bytes, Buffer.alloc(extraBytes)]))

const findGel: InspectImage = async () => ({ name: 'gel.png', dataURL: gelUrl })
const sourceOf = (view: SessionView, answer?: AnswerSelection) => buildAgentShareSource(view, 's', findGel, answer)

/**
 * Uses one friend as recipient, and `given` can replace any field of the draft.
 */
async function payloadOf(items: DisplayItem[], given?: Partial<ShareDraft>) {
  const source = await sourceOf(aView(items))
  const recipients = [{ kind: 'friend', id: 'f' } as const]
  return buildAgentRecordSnapshot(source, aShareDraft(source, { accountRevision: '1', recipients, ...given }))
}

// A path ends before a quote, a backtick or an angle bracket, and needs no space in front of it.
// The paths inside a web address stay, as do a bare `/home/` and the relative `data/a.csv`.
test.each([
  ['见 /home/lin/a.csv 和`/tmp/x`', `见 ${hidden} 和\`${hidden}\``],
  ['文件C:\\Users\\lin\\a.txt "d:/b"', `文件${hidden} "${hidden}"`],
  ['\\\\server\\share <file:///etc/x>', `${hidden} <${hidden}>`],
  ['https://example.org/home/a?b=C:/c /Users/lin 二', `https://example.org/home/a?b=C:/c ${hidden} 二`],
  ['ftp://host a\\\\b /home/ data/a.csv', 'ftp://host a\\\\b /home/ data/a.csv'],
])('paths are hidden in %s', (text, expected) => {
  expect(redactLocalPaths(text)).toBe(expected)
})

test.each([
  [undefined, '图片缺失或超过 8 MiB，请缩小分享范围。'],
  [paddedGel(8 * MiB), '图片缺失或超过 8 MiB，请缩小分享范围。'],
  ['data:image/svg+xml;base64,PHN2Zz4=', '图片原件暂不可用。'],
  [gelUrl.replace('png', 'gif'), '图片格式与原件不一致。'],
  ['data:image/png;base64,iVBORw0KGgp=', '图片格式与原件不一致。'],
])('a picture that is not what it claims is refused: %#', (dataURL, refusal) => {
  expect(() => checkShareImage(dataURL, 'a.png')).toThrow(refusal)
})

test("the agent's words and figures in a row are one candidate, and its work is none", async () => {
  const questions = [{ title: '哪一组？' }] as DisplayItem['questions']
  // The command between `t1:3` and `t1:5` doesn't part them. `t1:6` isn't shown, `t1:7` asks a
  // question and `t1:8` is the reply to it, so none of them is offered. Of the two unfinished
  // items only the user's own message counts.
  const view = aView([
    user('t1:1'),
    anItem('t1:2', 'reasoning', '想'),
    agent('t1:3'),
    anItem('t1:4', 'commandExecution', 'ls'),
    aFigure('t1:5'),
    aFigure('t1:6', false),
    agent('t1:7', { delivery: 'async', questions }),
    user('t1:8', { clientId: 'reply' }),
    agent('t1:9'),
    agent('t2:1'),
    agent('t2:2', { status: 'inProgress' }),
    user('t2:3', { status: 'inProgress' }),
  ])
  // `aView` has no parameter for interactions. The `reply` here matches the `clientId` of `t1:8`
  // and so marks that message as an answer.
  Object.assign(view.state ?? {}, {
    interactions: {
      hitl: {},
      answers: { 't1:7': { status: 'answered', answers: ['甲'], clientUserMessageId: 'reply' } },
    },
  })
  const { candidates } = await sourceOf(view)
  // The number is the position of the candidate's first item in the whole list: `t1:3` is the
  // third item, hence 2.
  expect(candidates.map(({ order, parts }) => [order, ...parts.map(({ id }) => id)].join(' '))).toEqual([
    '0 text:t1:1',
    '2 text:t1:3 image:t1:5',
    '8 text:t1:9',
    '9 text:t2:1',
    '11 text:t2:3',
  ])
})

test('a message that would arrive incomplete is listed, but cannot be chosen', async () => {
  // The second message lacks its picture too, but the attachment is the reason given. The 201
  // answers share one turn and so form a single candidate, one block above the limit.
  const { candidates } = await sourceOf(
    aView([
      user('t1:1', { images: [{ name: 'lost.png' }] }),
      user('t1:2', { images: [{ name: 'lost.png' }], attachments: [{ id: 'a', name: 'a.csv', kind: 'file' }] }),
      ...Array.from({ length: 201 }, (_, index) => agent(`t2:${index}`)),
    ]),
  )
  expect(candidates.map(({ unavailable }) => unavailable)).toEqual([
    '图片原件缺失或超过预览范围，请重新选择其他对话。',
    '这条用户消息包含文件附件，文件转发暂未接通，不能省略附件后发送。',
    '这段对话超过 200 个内容块，暂不能分享。',
  ])
})

test('a long conversation offers its last 100 candidates, and loads no figure past 32 MiB', async () => {
  const large = paddedGel(7 * MiB)
  const asked: string[] = []
  // One figure per turn keeps them apart: 150 candidates, of which the last 100 begin at index 50.
  const items = Array.from({ length: 150 }, (_, turn) => aFigure(`t${turn}:1`))
  const { candidates, title } = await buildAgentShareSource(aView(items, ' '), 's', async (_session, id) => {
    asked.push(id)
    return { name: 'gel.png', dataURL: large }
  })
  expect(title).toBe('对话记录')
  expect(candidates.length).toBe(100)
  expect(candidates[0]?.order).toBe(50)
  // Four figures of 7 MiB make 28 MiB, and a fifth would make 35. The later ones aren't even asked
  // for.
  expect(asked).toEqual(['t50:1', 't51:1', 't52:1', 't53:1'])
})

test('while a turn runs, an earlier answer can be shared and the whole conversation cannot', async () => {
  // `t1:2` is commentary, so it's left out of the answer, and naming it as one is refused below.
  const view = aView([user('t1:1'), agent('t1:2', { phase: 'commentary' }), agent('t1:3'), user('t2:1')])
  Object.assign(view.state ?? {}, { status: 'running', turnId: 't2' })
  const { candidates } = await sourceOf(view, { turnId: 't1', itemIds: ['t1:3'] })
  expect(candidates.map(({ id }) => id)).toEqual(['t1:1', 't1:3'])
  expect(await failureOf(sourceOf(view))).toMatch(/^SHARE_SOURCE_RUNNING/)
  expect(await failureOf(sourceOf(view, { turnId: 't1', itemIds: ['t1:2'] }))).toMatch(/^SHARE_SOURCE_CHANGED/)
  // This view is running as well, yet the wrong session is what gets reported.
  expect(await failureOf(sourceOf({ ...view, sessionId: 'other' }))).toMatch(/^SHARE_SOURCE_UNAVAILABLE/)
})

test('a picture that is used twice is sent once, and a choice without pictures is plain text', async () => {
  // The same bytes come once with the user's message and once as a figure. The one image listed
  // has the name from the first, cut to its last segment and without the colon.
  const twice = await payloadOf([
    user('t1:1', { images: [{ name: '/home/lin/a:b.png', dataURL: gelUrl }] }),
    aFigure('t1:2'),
  ])
  expect(twice).toMatchObject({ schema_version: 'vrd.agent-record-snapshot/v1', images: [{ name: 'ab.png' }] })
  expect(await payloadOf([agent('t1:1'), agent('t1:2')])).toMatchObject({
    schema_version: 'vrd.agent-text-snapshot/v1',
    messages: [{ role: 'agent', text: '答t1:1\n\n答t1:2' }],
  })
})

test('too many pictures or too much text is refused', async () => {
  // Each is padded by a different length. Equal pictures would be sent as one and never reach the
  // limit of 20.
  const images = Array.from({ length: 21 }, (_, index) => ({ name: 'a.png', dataURL: paddedGel(index) }))
  await expect(payloadOf([user('t1:1', { images })])).rejects.toThrow('每次最多分享 20 张图片')
  // The character takes three bytes in UTF-8, so this is 3 MiB of text though only 1 MiB of
  // characters.
  const long = agent('t1:2', { text: '字'.repeat(MiB) })
  await expect(payloadOf([long])).rejects.toThrow('所选文字超过 2 MiB')
  await expect(payloadOf([aFigure('t1:1'), long])).rejects.toThrow('所选内容超过分享容量')
})

test('a title or a note that grows by its hidden paths is cut to what a recipient accepts', async () => {
  // Each `C:/a ` of 5 characters becomes 10 once its path is hidden. The title grows from 240 to
  // about 480 and the note from 1000 to about 2000 before they are cut.
  const { title, note } = await payloadOf([agent('t1:1')], { title: 'C:/a '.repeat(48), note: 'C:/a '.repeat(200) })
  expect(title.length).toBe(240)
  expect(note.length).toBe(1000)
})
