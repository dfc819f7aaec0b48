/*
 * Runs image inspection, search, sharing and attachment preview against one small conversation
 * with a fake runtime. `aReader` builds a fresh host, account and request mock for each test, and
 * the tests then change these to play a lost picture, a bad page, a running turn or a change of
 * account. Snapshots and attachments are real files in a temporary folder.
 */
import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { aConversation } from '../../../common/conversation/conversation.fixture.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { displayItem } from '../display/display-item.ts'
import { ImageSnapshots } from '../images/image-snapshots.ts'
import { aBrowserCapture, aPng, pngUrlOf } from '../images/images.fixture.ts'
import type { UserMessageRecords } from '../messages/internal-control.ts'
import { inspectImage } from './inspect-image.ts'
import { previewAttachment } from './preview-attachment.ts'
import type { ReadingHost } from './reading-host.ts'
import { searchConversation } from './search-conversation.ts'
import { sharingState } from './sharing-state.ts'

const attachment = { id: randomUUID(), name: 'counts.csv', kind: 'file' } as const
/**
 * The client id equals the item id, which lets `userMessages` below mark the 'control' message as
 * internal by that name.
 */
const said = (id: string, text: string) => ({
  id,
  type: 'userMessage',
  clientId: id,
  content: [{ type: 'text', text }],
})
const question = said('question', '分析 p53')
const shot = aBrowserCapture('shot', aPng())
/**
 * Both the question and the internal message contain 'p53', so a search that failed to hide the
 * latter would find two matches.
 */
const history = [
  question,
  said('control', '继续 p53'),
  { id: 'run', type: 'commandExecution', command: 'cat key' },
  shot,
]

/** A conversation of one turn, of which the first message and the screenshot are loaded. */
async function aReader() {
  const home = await temporaryFolder()
  // The file is named by the attachment's id with the extension of its original name.
  await writeFile(join(home, `${attachment.id}.csv`), 'a,b')
  // An object, so that a test can change the sign-in after the host is built while `host.owner`
  // stays 'ada'.
  const account = { key: 'ada' }
  const request = vi.fn()
  // The whole history fits on one page, and each request gets that same page unless a test
  // replaces it.
  request.mockResolvedValue({ data: history.map(item => ({ turnId: 't', item })), nextCursor: null })
  // Loaded items carry the turn in their id, as in 't:shot', whereas the runtime's own items are
  // just 'shot'.
  const items = [
    { ...displayItem({ ...question, id: 't:question' }), attachments: [attachment] },
    displayItem({ ...shot, id: 't:shot' }),
  ]
  const host = {
    state: aConversation({
      threadId: 'thread',
      status: 'completed',
      items,
      navigation: { turnIds: ['t'], entries: [] },
    }),
    owner: 'ada',
    epoch: 1,
    attachmentRoot: home,
    imageSnapshots: new ImageSnapshots({ home, clock: systemClock }),
    userMessages: { control: { internalControl: { visibility: 'internal_control' } } } as unknown as UserMessageRecords,
    authorize: async () => account.key,
    guard: async () => {},
    connect: async () => ({ request }),
    projectItem: displayItem,
    projectWithMedia: async item => displayItem(item),
    settleImageCaptures: async () => {},
  } satisfies ReadingHost
  return { host, account, request }
}

test('a lost screenshot is fetched from the history once, however many ask', async () => {
  const { host, request } = await aReader()
  // No snapshot is stored yet, so both calls fail to find one and meet in the same recovery.
  const images = await Promise.all([inspectImage(host, 't:shot'), inspectImage(host, 't:shot')])

  expect(images.map(image => image.dataURL)).toEqual([pngUrlOf(aPng()), pngUrlOf(aPng())])
  expect(request).toHaveBeenCalledTimes(1)
  await expect(inspectImage(host, 't:question')).rejects.toThrow('此条记录未提供图像。')
})

test("a search finds the user's own words, and ends at a page that leads in a circle", async () => {
  const { host, request } = await aReader()
  // The query differs in case from the text. All four entries count as scanned, though only one
  // matches.
  expect(await searchConversation(host, 'P53')).toMatchObject({ matches: [{ id: 't:question' }], scanned: 4 })

  // The page names the very cursor it was asked for, so following it would never end.
  request.mockResolvedValue({ data: [{ turnId: 't', item: question }], nextCursor: 'same' })
  await expect(searchConversation(host, 'p53', 'same')).rejects.toThrow('搜索历史分页异常')
})

test('a conversation that is loaded whole is searched without the runtime', async () => {
  const { host, request } = await aReader()
  // Without `navigation` the loaded items count as the whole conversation, and a cursor has no
  // page to refer to.
  delete host.state.navigation

  expect(await searchConversation(host, 'p53')).toMatchObject({ matches: { length: 1 }, nextCursor: null })
  await expect(searchConversation(host, 'p53', 'more')).rejects.toThrow('搜索分页已失效。')
  expect(request).not.toHaveBeenCalled()
})

test('a copy for sharing has messages and pictures, but no command and no internal message', async () => {
  const { host } = await aReader()
  // Sharing only reads stored pictures and fetches none, so the screenshot must be there
  // beforehand.
  await host.imageSnapshots.captureBytes('thread', 't:shot', aPng())

  const { items } = await sharingState(host)

  // The command keeps its place and id, but its text is gone. The internal message is missing
  // altogether.
  expect(items).toMatchObject([{ text: '分析 p53' }, { id: 't:run' }, { images: [{ dataURL: pngUrlOf(aPng()) }] }])
  expect(JSON.stringify(items)).not.toContain('cat key')
  host.state.status = 'running'
  await expect(sharingState(host)).rejects.toMatchObject({ code: 'SHARE_SOURCE_CHANGED' })
})

test('an attachment is shown only through its own message', async () => {
  const { host } = await aReader()
  expect((await previewAttachment(host, 't:question', attachment.id)).text).toBe('a,b')
  await expect(previewAttachment(host, 't:shot', attachment.id)).rejects.toThrow('此消息未包含该附件。')
})

test.each<[string, (host: ReadingHost) => Promise<unknown>]>([
  ['SESSION_CHANGED', host => inspectImage(host, 't:shot')],
  ['SESSION_CHANGED', host => searchConversation(host, 'p53')],
  ['SHARE_SOURCE_CHANGED', sharingState],
  ['ACCOUNT_CHANGED', host => previewAttachment(host, 't:question', attachment.id)],
])('a reading that another account or a closing overtakes returns nothing (%#)', async (codeOfClosing, read) => {
  const switched = await aReader()
  // The connection still believes in 'ada', so only the question to `authorize` can reveal the
  // change.
  switched.account.key = 'bob'
  await expect(read(switched.host)).rejects.toMatchObject({ code: 'ACCOUNT_CHANGED' })

  const { host } = await aReader()
  // The account check passes here, and the connection changes during that very wait. Only a fence
  // check made after it can notice.
  host.authorize = async () => {
    host.epoch++
    return 'ada'
  }
  await expect(read(host)).rejects.toMatchObject({ code: codeOfClosing })
})
