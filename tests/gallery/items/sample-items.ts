/*
 * Builds the conversation samples, grouped by heading, as ready props for timeline items. `shown`
 * is the common path: it merges fields into a fixture item and derives `streaming` from the
 * status. The helpers for searches, sub-agent calls, patches and images shape the payload that
 * each item type carries. Everything is built once at load and is meant to be read, not changed.
 */
import { anItem, aUserMessage } from '../../../common/conversation/conversation.fixture.ts'
import type { CollabToolCall, DisplayItem, ToolDisplay } from '../../../common/conversation/index.ts'
import type { FileChange } from '../../../common/runtime/index.ts'
import type { TimelineItemProps } from '../../../renderer/timeline/index.ts'
import { diff, drawFigure, numberedLines, report } from './sample-texts.ts'

/**
 * Shared by the user message, the image items and the image viewer, so they all show the same
 * drawing.
 */
export const figure = { name: 'volcano.svg', dataURL: drawFigure(), imageVersion: 2 }

/** An item in progress belongs to a running turn, unless `props` say otherwise. */
function shown(fields: Partial<DisplayItem>, props: Partial<TimelineItemProps> = {}): TimelineItemProps {
  // The fixture's text is blanked first, so only samples that set `text` have any. `props` comes
  // last and can override the derived `streaming`: status `inProgress` with `{ streaming: false }`
  // gives an unfinished item in a turn that no longer runs.
  return { item: anItem({ text: '', ...fields }), streaming: fields.status === 'inProgress', ...props }
}

const opened = { expanded: true }

function aCard(title: string, fields: Record<string, string>): ToolDisplay {
  // Rows keep the order in which the fields were written. An empty object gives a card with a
  // title and no rows.
  const rows = Object.entries(fields).map(([label, value]) => ({ label, value }))
  return { title, state: 'completed', status: '已完成', fields: rows }
}

function aWebSearch(success: boolean, answer: object): TimelineItemProps {
  // The answer is encoded twice: it is a JSON string inside `text`, and the whole call is then
  // encoded again into `detail`. A reader has to parse `detail` first and that text second.
  const result = [{ type: 'inputText', text: JSON.stringify(answer) }]
  const detail = JSON.stringify({ tool: 'vrd_web_search', success, result }, null, 2)
  return shown({ type: 'dynamicToolCall', detail, toolDisplay: aCard('搜索网页', { 搜索词: 'Cidea 脂滴' }) }, opened)
}

function aCollabCall(call: Pick<CollabToolCall, 'input' | 'output' | 'pending'>): TimelineItemProps {
  // The defaults describe a spawn with no receivers. The `Pick` type limits callers to input,
  // output and pending, so the spread is not meant to replace the other fields.
  const collabToolCall = { tool: 'spawn', receiverThreadIds: [], respondingThreadIds: [], ...call }
  const toolDisplay = aCard('启动子智能体', { 任务: '检查样本质量' })
  return shown({ type: 'collabAgentToolCall', toolDisplay, collabToolCall }, opened)
}

/**
 * Order matters, because `aPatch` takes entries from the front. One gives an ordinary update, two
 * add a new file, and four also bring in a move with an empty diff and a deletion.
 */
const changes: FileChange[] = [
  { path: 'scripts/volcano.R', kind: { type: 'update' }, diff },
  { path: 'scripts/deseq2.R', kind: { type: 'add' }, diff: 'library(DESeq2)\n' },
  { path: 'notes.md', kind: { type: 'update', move_path: 'reports/notes.md' }, diff: '' },
  { path: 'tmp/counts.csv', kind: { type: 'delete' }, diff: 'gene,count\n' },
]

/**
 * A count of 0 produces a patch without changes, and leaving out `truncated` passes it on as
 * undefined.
 */
const aPatch = (status: string, count: number, truncated?: boolean) => ({
  type: 'fileChange',
  status,
  fileChange: { changes: changes.slice(0, count), truncated },
})

const anImage = (show: boolean) => ({ type: 'imageView', imageView: { path: '', name: figure.name, show } })
/**
 * One long line, so that wrapping or clipping shows both in the card and in the detail text.
 */
const command = 'Rscript scripts/deseq2.R --design "~ batch + diet" --counts data/counts.csv --out results/deseq2.csv'
/**
 * The trailing newline makes `repeat(7)` give seven separate lines instead of one run-on line.
 */
const thought = 'M07 的文库只有其他样本的一半，先看 PCA 再决定是否保留。\n'

/**
 * The keys become the section headings, in this order. `sentAt` is parsed without a zone, hence as
 * local time, and reads 09:07 wherever it runs. Some samples are incomplete on purpose of display:
 * `gel.png` has no image data, the running plan stops inside a code span, and `somethingNew`
 * stands for an item type without a card or text.
 */
export const sampleItems: Record<string, TimelineItemProps[]> = {
  用户消息: [
    shown(
      aUserMessage({
        text: '比较高脂饮食与对照组的肝脏表达，按 `batch` 校正，给出差异基因表和火山图。',
        sentAt: Date.parse('2026-03-05T09:07'),
        attachments: [
          { id: 'a', kind: 'file', name: 'metadata.csv', size: 2150 },
          { id: 'b', kind: 'file', name: 'reads.tar.gz', unavailable: true },
        ],
        images: [figure, { name: 'gel.png' }],
      }),
    ),
    shown(aUserMessage({ text: numberedLines(16) })),
    shown(aUserMessage({ text: '把配色改成色盲友好' }), { userStatus: '正在发送引导…' }),
  ],
  回答: [
    shown({ text: report }),
    shown({ type: 'plan', status: 'inProgress', text: '1. 取基因表\n2. 运行 `clusterPro' }),
  ],
  思考: [
    shown({ type: 'reasoning', text: thought, reasoning: { content: [], summary: [thought] } }),
    shown({ type: 'reasoning', text: thought.repeat(7), reasoning: { content: [thought], summary: [] } }, opened),
    ...['inProgress', 'completed', 'failed', 'interrupted'].map(status => shown({ type: 'reasoning', status })),
  ],
  命令与工具: [
    shown({ type: 'commandExecution', status: 'inProgress', toolDisplay: aCard('运行命令', { 命令: command }) }),
    shown(
      {
        type: 'commandExecution',
        status: 'failed',
        detail: `${command}\nError: object 'batch' not found`,
        toolDisplay: aCard('运行命令', { 命令: command, 目录: '/projects/rna-seq', 退出码: '1' }),
      },
      opened,
    ),
    shown({ type: 'commandExecution', detail: `ls reads\n${numberedLines(9)}` }, opened),
    shown({ type: 'webSearch', text: 'MitoCarta 3.0' }),
    shown(
      { type: 'mcpToolCall', toolDisplay: aCard('下载产物', {}), files: [{ path: 'out/kegg.csv', diff: '' }] },
      opened,
    ),
    shown({ type: 'somethingNew' }, opened),
  ],
  网页来源: [
    aWebSearch(true, {
      sources: [
        { source_id: '1', title: 'Cidea 促进脂滴融合', url: 'https://example.org/cidea', snippet: thought.repeat(5) },
        { source_id: '2', title: '', url: 'https://example.org/cidec' },
      ],
    }),
    aWebSearch(true, { sources: [] }),
    aWebSearch(false, { code: 'WEB_SEARCH_RATE_LIMITED' }),
  ],
  子智能体调用: [
    aCollabCall({
      input: { text: '{\n  "prompt": "检查样本质量"\n}', source: 'recorded', truncated: true },
      output: { text: '', source: 'missing', truncated: false },
      pending: true,
    }),
    aCollabCall({
      input: { text: '', source: 'missing', truncated: false },
      output: { text: '{ "status": "completed" }', source: 'summary', truncated: false },
      pending: false,
    }),
  ],
  文件修改: [
    shown(aPatch('completed', 4)),
    shown(aPatch('inProgress', 1)),
    shown(aPatch('failed', 1, true)),
    shown(aPatch('declined', 2), { expanded: false }),
    shown(aPatch('inProgress', 0), { streaming: false }),
  ],
  图片: [
    shown(anImage(true)),
    shown(anImage(false)),
    shown({ ...anImage(true), status: 'inProgress' }),
    shown(anImage(true), { onInspectImage: () => Promise.reject(new Error('此条记录未提供图像。')) }),
  ],
}
