/*
 * Checks how a message is summed up for a quote, how sticker markers are turned into plain text,
 * and when a recall is allowed. The summary cases pair message fields with the expected text and
 * picture names, where undefined means that the draft has no picture list at all.
 */
import { expect, test } from 'vitest'
import type { CollaborationMessage } from '../../../common/collaboration/index.ts'
import { aMessage } from '../../../common/collaboration/records.fixture.ts'
import { replyDraftFromMessage, stripStickerMarkers } from './quotes.ts'
import { canRecallNow } from './recall-window.ts'

/**
 * The picture is missing from the expected text because it is listed under `images` instead.
 */
const parts = [
  { kind: 'text', text: 'a' },
  { kind: 'image', part_index: 1, file_name: 'gel.png' },
  { kind: 'file', part_index: 2, file_name: 'x.pdf' },
  { kind: 'sticker', pack_id: 'p', pack_version: 1, sticker_id: 's', label: '赞' },
] as const

test.each<[Partial<CollaborationMessage>, string, string[] | undefined]>([
  [{ composition: { parts: [...parts] } }, 'a [文件] x.pdf 赞', ['gel.png']],
  [{ message_type: 'file', file_name: 'blot.TIFF' }, '', ['blot.TIFF']],
  [
    { body: null, object_refs: [{ safe_title: 'n.txt' }], object_ref_actions: [{ ref_index: 4 }, { ref_index: 0 }] },
    'n.txt',
    [],
  ],
  [{ body: null, object_refs: [{ safe_title: 'a.png' }] }, '[消息]', []],
  [{ recalled: true, file_name: 'blot.png' }, '原消息已不可用', undefined],
])('a quote sums up its message (%#)', (fields, summary, images) => {
  const draft = replyDraftFromMessage(aMessage(1, fields), '周晴')
  expect(draft.summary).toEqual(summary)
  expect(draft.images?.map(image => image.file_name)).toEqual(images)
})

test('a sticker marker reads as its name', () => {
  // The last marker has no name, so it doesn't match and stays as written. Both colon forms and a
  // missing space are accepted.
  expect(stripStickerMarkers('好[VL 表情：赞]，[VL表情: 收到][VL 表情：]')).toBe('好赞，收到[VL 表情：]')
})

test('only its sender recalls a message, for ten minutes from its own time', () => {
  const message = aMessage(1)
  const after = (ms: number, who = 'anna') => canRecallNow(message, who, Date.parse(message.created_at) + ms)
  expect(after(-1)).toBe(false)
  expect(after(0)).toBe(true)
  // The end is exclusive: 599,999 ms is the last moment allowed, and 600,000 ms is too late.
  expect(after(599_999)).toBe(true)
  expect(after(600_000)).toBe(false)
  expect(after(0, 'ben')).toBe(false)
})
