import * as v from 'valibot'
import { type Answer, call, type Script, say, type Task, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { isUsersOwn } from './replay.ts'
import { answerOf, linesOf, run, ToolRefused } from './tools.ts'

const assignments = [
  { task_name: 'count_files', display_name: '清点文件', message: '数一数项目文件夹里有多少个文件。', work: countFiles },
  {
    task_name: 'find_tables',
    display_name: '查找表格',
    message: '列出项目文件夹里的 CSV 和 TSV 表格。',
    work: findTables,
  },
]

const visibleFiles = `find . -name '.?*' -prune -o -type f`
const mostTables = 5
const mostAttempts = 5

const spawnedSchema = v.object({ threadId: v.string() })
const waitedSchema = v.object({ agents: v.array(v.object({ status: v.string() })) })
const summarySchema = v.object({
  complete: v.boolean(),
  data: v.array(v.object({ name: v.string(), status: v.string(), conclusion: v.string() })),
})

/** A sub-agent is the same model, and knows its part by the message that it was given. */
export function findAssignment(text: string): Script | undefined {
  return assignments.find(({ message }) => message === text)?.work
}

/** Lets two sub-agents look at the project folder side by side, and reports what the summary says of them. */
export function* delegate({ request }: Task): Work<Answer> {
  // A name can be given once in a thread, and every earlier task has made the request longer.
  const round = request.input.findLastIndex(isUsersOwn)
  for (const [index, { task_name, display_name, message }] of assignments.entries()) {
    const spawn = call('collaboration.spawn_agent', { task_name: `${task_name}_${round}`, display_name, message })
    yield* answerOf(spawnedSchema, spawn, index === 0 ? [say('我请两个子智能体分头查看。')] : [])
  }
  for (let isWaiting = true; isWaiting; ) {
    const { agents } = yield* answerOf(waitedSchema, call('collaboration.wait'))
    isWaiting = agents.some(({ status }) => status === 'pendingInit' || status === 'running')
  }
  const results = (yield* readSummary()).map(
    ({ name, status, conclusion }) => `- **${plain(name)}**：${status === 'completed' ? conclusion : '没有完成。'}`,
  )
  return [say(['两个子智能体的结果：', '', ...results].join('\n'))]
}

/** The summary may still be catching up with a child that has just ended. */
function* readSummary() {
  for (let attempt = 1; ; attempt++) {
    const summary = yield* answerOf(summarySchema, call('get_subagent_summary'))
    if (summary.complete) return summary.data
    if (attempt === mostAttempts) throw new ToolRefused(JSON.stringify(summary))
  }
}

function* countFiles(): Work<Answer> {
  const count = yield* run(`${visibleFiles} -print | wc -l`, [say('我来数文件。')])
  return [say(`项目里共有 ${count.trim()} 个文件。`)]
}

function* findTables(): Work<Answer> {
  const command = `${visibleFiles} -iname '*.[ct]sv' -print | sort | head -n ${mostTables + 1}`
  const paths = linesOf(yield* run(command, [say('我来找表格。')])).map(path => plain(path.slice('./'.length)))
  if (paths.length === 0) return [say('项目里没有 CSV 或 TSV 表格。')]
  return [say(`找到表格：${paths.slice(0, mostTables).join('、')}${paths.length > mostTables ? ' 等' : ''}。`)]
}
