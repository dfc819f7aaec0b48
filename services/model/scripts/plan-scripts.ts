/*
 * Turns a sentence such as “每天9点，…” into a proposed plan, and carries out a plan's run when a
 * message with the run context arrives. `findPlanScript` tests for that context first and gets the
 * lookup of other scripts as a parameter. A plan is proposed only if the lookup knows its note; a
 * run looks the script up again, lets it work and records the outcome before it returns the
 * answer.
 */
import * as v from 'valibot'
import { textOf } from '../model-request.ts'
import { type Answer, call, type Script, say, type Task, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { answerOf, discover, linesOf, run } from './tools.ts'

const targetSchema = v.object({
  id: v.string(),
  kind: v.string(),
  state: v.string(),
  projects: v.array(v.object({ id: v.string(), name: v.nullish(v.string(), '') })),
})
const listSchema = v.object({ execution_targets: v.array(targetSchema) })

const wish =
  /^(?<days>每天|每个?工作日)\s*(?<hour>[01]?\d|2[0-3])\s*(?:点\s*(?:(?<half>半)|(?<minute>[0-5]?\d)\s*分)?|[:：](?<digits>[0-5]\d))[\s，,]*(?<note>.+)$/u
const runContext =
  /(?:\n\n关联资源：.*)?\n\n【(?:本机)?计划执行上下文】计划 (?<plan_id>\S+?)，本次执行 (?<execution_id>\S+?)。/su

const unknownTask = '演示模型只会照脚本做事，读不懂这个计划的事项，什么也没有做。'

type FindScript = (text: string) => Script | undefined

/** For "every day at nine, do this", and for the message with which a plan's run begins. */
export function findPlanScript(text: string, findScript: FindScript): Script | undefined {
  // The match begins at the optional list of linked resources, so cutting there leaves the script
  // only the text before it. The group names are also the field names of the later report.
  const context = runContext.exec(text)
  if (context)
    return task => runPlan({ ...task, text: text.slice(0, context.index) }, { ...context.groups }, findScript)
  // The defaults build on each other: 9点半 gives minute 30 and so 09:30, 9点5分 gives 09:05, a bare
  // 9点 gives 09:00, and 21:15 brings its own digits.
  const {
    days,
    hour = '',
    half,
    minute = half ? '30' : '0',
    digits = minute,
    note = '',
  } = wish.exec(text.trim())?.groups ?? {}
  if (!days || !findScript(note)) return undefined
  const time = `${hour.padStart(2, '0')}:${digits.padStart(2, '0')}`
  return task =>
    proposePlan(task, { title: note.slice(0, 100), note, time, repeat: days === '每天' ? 'daily' : 'workdays' })
}

function* proposePlan(task: Task, plan: object): Work<Answer> {
  const [date] = linesOf(yield* run('date +%F', [say('我先确认日期和执行位置。')]))
  yield* discover(task, ['vrd_local_plan_list', 'vrd_local_plan_create'])
  const { execution_targets } = yield* answerOf(listSchema, call('vrd.vrd_local_plan_list', { limit: 1 }))
  const place = findOwnPlace(execution_targets, task)
  if (!place) return [say('我没有找到可以执行计划的电脑和项目。请在设置里开启多端互联，并在一个项目里再说一次。')]
  const propose = call('vrd.vrd_local_plan_create', { ...plan, ...place.ids, date })
  yield* answerOf(v.object({ proposalId: v.string() }), propose)
  return [say(`我拟好了计划，它将在项目“${plain(place.name)}”里执行。请在卡片上确认，确认之后才会保存。`)]
}

function findOwnPlace(targets: v.InferOutput<typeof targetSchema>[], { request }: Task) {
  const told = [request.instructions, ...request.input.map(textOf)].join('\n')
  // Without this sentence in the instructions or messages the id is undefined, no project matches
  // and no plan is proposed.
  const project_id = /project_id of this conversation is "(.+?)"/.exec(told)?.[1]
  for (const { id: target_id, kind: execution_kind, state, projects } of targets) {
    const project = state === 'ready' && projects.find(({ id }) => id === project_id)
    if (project) return { name: project.name, ids: { execution_kind, target_id, project_id } }
  }
  return undefined
}

function* runPlan(task: Task, ids: object, findScript: FindScript): Work<Answer> {
  const script = findScript(task.text)
  const answer = script ? yield* script(task) : [say(unknownTask)]
  // Takes the messages of the final answer only, not what the script said along with its earlier
  // tool calls.
  const said = answer.flatMap(step => (step.kind === 'message' ? step.text : [])).join('\n\n')
  yield* discover(task, ['vrd_local_plan_record_result'])
  const report = { ...ids, status: script ? 'success' : 'failed', summary: summaryOf(said) }
  yield* answerOf(v.object({ runId: v.string() }), call('vrd.vrd_local_plan_record_result', report))
  return answer
}

/** A result is shown as plain text: without the answer's tables, links and marks. */
function summaryOf(markdown: string): string {
  const prose = linesOf(markdown).filter(line => !line.startsWith('|'))
  // `$1` keeps a link's text and `$2` an escaped character, so `**[图](a.svg)** p\_1` becomes `图
  // p_1`.
  return prose
    .join('')
    .replaceAll(/\[(.*?)\]\(.*?\)|\\(.)|\*\*|`/g, '$1$2')
    .slice(0, 1000)
}
