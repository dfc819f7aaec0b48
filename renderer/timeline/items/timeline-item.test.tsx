/*
 * Renders timeline items and a patch diff to static markup and compares the texts or the class
 * names in it. Effects don't run in such a rendering, so the tests see the first state, before any
 * click or selection. Tables of cases cover the summary lines, the note on long details and the
 * kinds of diff lines.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { anItem, aUserMessage } from '../../../common/conversation/conversation.fixture.ts'
import type { DisplayItem, ToolDisplay } from '../../../common/conversation/index.ts'
import { PatchDiff } from '../changes/patch-diff.tsx'
import { StableTimelineItem } from './timeline-item.tsx'
import type { TimelineItemProps } from './timeline-item-props.ts'

/** The texts of the view, parted by bars. */
function textsOf(props: TimelineItemProps): string {
  // Splitting at the tags leaves the texts between them, and the filter drops the empty pieces
  // where two tags touch. A bold a followed by a span with b reads `a|b`.
  const markup = renderToStaticMarkup(<StableTimelineItem {...props} />)
  return markup
    .split(/<[^>]+>/)
    .filter(Boolean)
    .join('|')
}

/**
 * Without a value the card has no fields, which gives the case of a summary line with a title and
 * no excerpt.
 */
const aCard = (value?: string): ToolDisplay => ({
  title: '查询',
  state: 'completed',
  status: '已完成',
  fields: value ? [{ label: '词', value }] : [],
})

// Each row holds the item's fields, whether it is streaming, and the texts expected. `▸` marks a
// closed item and `▾` one that is open by default. The 300 characters show that an excerpt ends at
// 90, and the type `constructor` shows that a lookup of titles doesn't hit what plain objects
// inherit.
test.each<[Partial<DisplayItem>, boolean, string]>([
  [{ type: 'commandExecution', detail: 'ls\na.csv' }, false, '▸|命令执行|ls'],
  [{ type: 'mcpToolCall', toolDisplay: aCard('x'.repeat(300)) }, false, `▸|查询|${'x'.repeat(90)}`],
  [{ type: 'mcpToolCall', toolDisplay: aCard() }, false, '▸|查询'],
  [{ type: 'constructor', text: 'a\nb' }, false, '▸|constructor|a'],
  [{ type: 'reasoning', text: 'a', reasoning: { content: [' '], summary: ['a'] } }, false, '▸|思考摘要|a'],
  [{ type: 'reasoning', text: ' ', status: 'inProgress' }, true, '正在思考…'],
  [{ type: 'reasoning', text: '', status: 'interrupted' }, true, '已停止，未返回思考内容'],
  [{ type: 'reasoning', text: '', status: 'inProgress' }, false, '本次未返回可展示的思考内容'],
  [{ type: 'imageView', imageView: { path: '', name: 'a.png', show: false } }, false, '▸|图片|a.png'],
  [{ type: 'imageView', status: 'inProgress' }, true, '▾|图片|正在生成图片…'],
  [{ type: 'imageView' }, false, '▾|图片|图片加载失败，历史图像暂不可用。'],
  [
    { type: 'fileChange', status: 'inProgress', fileChange: { changes: [], truncated: true } },
    false,
    '文件修改|0+ 个文件|结果未确认|未返回文件差异。|内容达到显示上限，差异不完整。|未收到最终执行结果，请核对文件当前内容。',
  ],
])('item %# reads as it should before anybody opens it', (fields, streaming, texts) => {
  expect(textsOf({ item: anItem(fields), streaming })).toBe(texts)
})

// The two lengths sit on either side of the limit: the note appears at exactly 200,000 characters,
// not only above.
test.each([
  [199_999, false],
  [200_000, true],
])('a detail of %d characters says that it may be cut: %s', (length, says) => {
  // The note is part of the details, so the item has to be expanded for it to be drawn at all.
  const item = anItem({ type: 'webSearch', detail: 'x'.repeat(length) })
  expect(textsOf({ item, expanded: true }).includes('可能已截断')).toBe(says)
})

test('the status of a user message stands before its text, or before its files when it has none', () => {
  // 1536 bytes read as 1.5 KB, which is 1536 / 1024, and only the last extension of the name is
  // shown.
  const attachments = [{ id: 'a', kind: 'file' as const, name: 'data.tar.gz', size: 1536 }]
  const read = (text: string) => textsOf({ item: aUserMessage({ text, attachments }), userStatus: '发送中' })
  expect(read('看看')).toBe('data.tar.gz|GZ · 1.5 KB|发送中|看看|复制')
  expect(read('')).toBe('发送中|data.tar.gz|GZ · 1.5 KB|复制')
})

// One patch is read as two kinds of change. For an update the `+++` line is context and the `@@`
// line a hunk. For an added file all five lines are content, so even `-a` counts as added. The
// final line break makes no sixth line.
test.each([
  ['update', 'context hunk delete add context'],
  ['add', 'add add add add add'],
] as const)('the lines of the diff of an %s are %s', (type, kinds) => {
  const change = { path: 'a.R', kind: { type }, diff: '+++ b/a.R\n@@ -1 +1 @@\n-a\n+b\n c\n' }
  // The lookbehind keeps only the word after the class prefix, in the order of the lines.
  const lines = renderToStaticMarkup(<PatchDiff change={change} />).match(/(?<=vrd-patch-line-)\w+/g)
  expect(lines?.join(' ')).toBe(kinds)
})
