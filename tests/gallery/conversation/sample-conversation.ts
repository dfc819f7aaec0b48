/*
 * Builds a conversation with five turns: one completed, one failed, one interrupted, one with
 * sub-agents and one still running. Small builders make the items, and `turn` gives them their
 * ids. Timings, plans and searches are kept apart from the items and find their turn by its id
 * alone, so an id must be spelled the same in all of them. Times are relative to the moment the
 * module is loaded.
 */
import { aConversation, anItem } from '../../../common/conversation/conversation.fixture.ts'
import type { DisplayItem, PlanUpdateRecord, ToolSearchRecord, TurnTiming } from '../../../common/conversation/index.ts'
import type { FileChange } from '../../../common/runtime/index.ts'
import { diff, numberedLines } from '../items/sample-texts.ts'
import { aCall, anActivity } from './sample-agents.ts'

type Fields = Partial<DisplayItem>

const root = '/projects/rna-seq'

/**
 * Puts the user's request first and numbers the items from there: `completed:0` is the request,
 * `completed:1` the reasoning after it. The fields are spread last, so the empty text holds only
 * for items that bring none.
 */
function turn(id: string, request: string, ...items: Fields[]): DisplayItem[] {
  const all = [{ type: 'userMessage', text: request }, ...items]
  return all.map((fields, position) => anItem({ id: `${id}:${position}`, text: '', ...fields }))
}

/**
 * The command appears both as the detail and as a field of the tool display. The item's own status
 * carries the outcome, while the display's state stays `unknown`.
 */
function command(value: string, status = 'completed'): Fields {
  const toolDisplay = { title: '运行命令', state: 'unknown' as const, status: '', fields: [{ label: '命令', value }] }
  return { type: 'commandExecution', status, detail: value, toolDisplay }
}

/**
 * Only an update has a diff with context; for an added or deleted file the content is plain
 * numbered lines.
 */
function patch(path: string, kind: FileChange['kind'], status = 'completed', truncated = false): Fields {
  const change = { path: `${root}/${path}`, kind, diff: kind.type === 'update' ? diff : numberedLines(24) }
  return { type: 'fileChange', status, fileChange: { changes: [change], truncated } }
}

/**
 * The name is what follows the last slash, so `liver/report.md` and `muscle/report.md` both become
 * `report.md` and differ only by their path.
 */
function delivery(...paths: string[]): Fields {
  const deliverables = paths.map(path => ({ path: `${root}/${path}`, name: path.replace(/.*\//, '') }))
  return { type: 'dynamicToolCall', deliverables }
}

/**
 * The order is that of the timeline, and the page shows reasoning for its first turn only, so the
 * turn with a reasoning text has to stay in front. The failed turn gathers the rarer outcomes: a
 * move, a deletion, a cut-off change, and patches that failed, were declined or never finished.
 */
const items = [
  ...turn(
    'completed',
    '比较高脂饮食与对照组的肝脏表达，给出差异基因表和火山图。',
    { type: 'reasoning', text: '先看样本表，再决定设计公式。' },
    { text: '我先检查样本，再做差异分析。', phase: 'commentary' },
    ...['head metadata.csv', 'Rscript scripts/deseq2.R', 'Rscript scripts/volcano.R'].map(line => command(line)),
    patch('scripts/deseq2.R', { type: 'add' }),
    patch('scripts/volcano.R', { type: 'update' }),
    delivery('results/volcano.svg', 'liver/report.md', 'muscle/report.md'),
    { text: '高脂饮食组共有 **1,284** 个差异基因，其中 731 个上调。' },
  ),
  ...turn(
    'failed',
    '整理目录，再补上通路分析。',
    { type: 'contextCompaction' },
    command('Rscript scripts/kegg.R', 'failed'),
    command('rm -r tmp', 'declined'),
    { type: 'webSearch', text: 'MitoCarta 3.0' },
    patch('notes.md', { type: 'update', move_path: `${root}/reports/notes.md` }),
    patch('tmp/counts.csv', { type: 'delete' }, 'completed', true),
    patch('scripts/kegg.R', { type: 'update' }, 'failed'),
    patch('data/counts.csv', { type: 'update' }, 'declined'),
    patch('README.md', { type: 'add' }, 'inProgress'),
  ),
  ...turn(
    'interrupted',
    '把图都换成 PDF。',
    command('Rscript scripts/export.R', 'interrupted'),
    delivery('volcano.pdf'),
  ),
  ...turn(
    'delegated',
    '让两个子智能体分头检查。',
    aCall('spawnAgent', ['quality']),
    anActivity('started', 'quality'),
    anActivity('started', 'pathways'),
    aCall('sendMessage', ['pathways'], 'failed'),
    anActivity('completed', 'quality'),
    { text: '质量控制已通过；通路富集没有完成。' },
  ),
  ...turn(
    'running',
    '核对文献，再重画火山图。',
    patch('scripts/volcano.R', { type: 'update' }),
    command('Rscript scripts/volcano.R', 'inProgress'),
    aCall('wait', ['papers'], 'inProgress'),
    { type: 'contextCompaction', status: 'inProgress' },
    { type: 'reasoning', status: 'inProgress' },
  ),
]

/**
 * The plan of the running turn, with one step in each state; the plans of two other turns are
 * derived from it.
 */
const plan: PlanUpdateRecord = {
  explanation: '先确认数据，再分析。',
  plan: [
    { step: '检查样本', status: 'completed' },
    { step: '差异分析', status: 'in_progress' },
    { step: '作图', status: 'pending' },
  ],
}

/**
 * One search for each status. The one that has only started belongs to the running turn, the
 * others to the failed one. Only the successful search lists a tool, and it is also marked as
 * truncated.
 */
const searches = (['success', 'empty', 'failed', 'unconfirmed', 'started'] as const).map(
  (status): ToolSearchRecord => ({
    id: `search:${status}`,
    turnId: status === 'started' ? 'running' : 'failed',
    query: '通路数据库',
    status,
    count: 1,
    tools: status === 'success' ? [{ source: 'kegg', name: 'find_pathway', description: '按基因查找通路' }] : [],
    truncated: status === 'success',
  }),
)

/**
 * The turn's end is set to the time of loading; the duration is given separately and not worked
 * out from a start.
 */
const ended = (status: TurnTiming['status'], durationMs: number) => ({ status, durationMs, completedAt: Date.now() })

/**
 * The durations cover different magnitudes: 3,725,000 ms is 1 h 2 min 5 s, 95,000 ms is 1 min 35
 * s, and 8000 ms is 8 s. The running turn has a start 42 seconds back and no duration. In the
 * plans, `completed` has all three steps done, and `failed` adds a fourth with no text and an
 * unknown status, marked as invalid.
 */
export const sampleConversation = aConversation({
  status: 'running',
  turnId: 'running',
  items,
  turnTimings: {
    completed: ended('completed', 3_725_000),
    failed: ended('failed', 95_000),
    interrupted: ended('interrupted', 8000),
    delegated: ended('completed', 240_000),
    running: { status: 'inProgress', startedAt: Date.now() - 42_000 },
  },
  interactions: {
    answers: {},
    searches: Object.fromEntries(searches.map(record => [record.id, record])),
    plans: {
      completed: { plan: plan.plan.map(({ step }) => ({ step, status: 'completed' })) },
      failed: { plan: [...plan.plan, { step: '', status: 'unknown' }], invalid: true },
      running: plan,
    },
  },
})
