import { askApproval } from './ask-approval.ts'
import { askQuestion } from './ask-question.ts'
import { delegate, findAssignment } from './delegate.ts'
import { driveReference, driveReport } from './drive-report.ts'
import { fetchDataset } from './fetch-dataset.ts'
import { databaseTopic, findDatabase } from './find-database.ts'
import { folderOverview } from './folder-overview.ts'
import { type Answer, type Script, say, type Task, type Work } from './language.ts'
import { findPlanScript } from './plan-scripts.ts'
import { searchWeb } from './search-web.ts'
import { showFile } from './show-file.ts'
import { withoutAttachedTables } from './table-report/attached-table.ts'
import { pythonAndR } from './table-report/python-and-r.ts'
import { tableReport } from './table-report/table-report.ts'
import { ToolRefused } from './tools.ts'

interface Skill {
  example: string
  /** A task must hold one of these, */
  key: RegExp
  /** and beside it nothing but these and filler: any other word asks for something that the script doesn't do. */
  words: RegExp
  script: Script
}

const nameLetter = /(?![里中的并再和])[\p{L}\d_./-]/u.source
/**
 * As the application refers to it, or by its name, which in Chinese nothing parts from a verb before it. Looking for a
 * name from every letter of a pasted sequence on would hold up all services for many seconds.
 */
const namedTable = `本地文件引用："[^"]+\\.[ct]sv"|(?<!${nameLetter})(?:${nameLetter})+\\.[ct]sv`

export const suggestedTask = '分析项目里的表格，画一张图并写成报告'

const skills: Skill[] = [
  {
    example: suggestedTask,
    key: /分析|统计|[画作绘](一?张)?图|analy[sz]e|plot/,
    words: new RegExp(`${namedTable}|表格|附件|示例|数据|写|生?成|份|报告|\\b(table|data|write|report)\\b`, 'u'),
    script: tableReport,
  },
  {
    example: '用 Python 和 R 分析表格',
    key: /python/,
    words: new RegExp(`${namedTable}|用|\\br\\b|分析|统计|[画作绘](一?张)?图|表格|数据`, 'u'),
    script: pythonAndR,
  },
  { example: '这个文件夹里有什么？', key: /有什么|有哪些|列出/, words: /文件夹?|目录/, script: folderOverview },
  {
    example: '分析云盘里的表格',
    key: /云盘/,
    words: new RegExp(`${driveReference.source}|分析|统计|表格|数据`),
    script: driveReport,
  },
  { example: '问我一个问题', key: /问我|提问/, words: /问题|向我/, script: askQuestion },
  { example: '运行一条需要我批准的命令', key: /批准|审批/, words: /运行|条|需要我?|命令/, script: askApproval },
  { example: '联网搜索 RNA-seq 的标准化方法', key: /搜索/, words: /联网|rna-seq|标准化|方法/, script: searchWeb },
  { example: '到数据档案馆下载低氧数据集', key: /档案馆/, words: /[到从]|数据集?|下载|低氧/, script: fetchDataset },
  {
    example: '找一个查蛋白结构的数据库',
    key: new RegExp(`(${databaseTopic.source})的?数据库`),
    words: /[找查]/,
    script: findDatabase,
  },
  { example: '让两个子智能体分头查看项目', key: /子智能体/, words: /让|用|两个|分头|查看/, script: delegate },
  { example: '打开一个文件给我看', key: /打开/, words: /文件|给我看/, script: showFile },
]

const filler = /请|帮我|演示|一下|一个?|这个|项目|[里中的并再和]|\b(please|the|an?|and)\b|[\s\p{P}]/u

const introduction = `我是本地服务自带的**演示模型**，只会照脚本做事，读不懂任意的任务。你可以这样试试：

${skills.map(({ example }) => `- “${example}”`).join('\n')}
- “每天 9 点分析表格”

要让真正的模型来工作，请设置 \`VIRELO_MODEL_URL\`、\`VIRELO_MODEL_KEY\` 和 \`VIRELO_MODEL_NAME\`，再重新启动应用。`

/** What somebody who tries the application out talks to. */
export function* defaultScript(task: Task): Work<Answer> {
  const script = findAssignment(task.text) ?? findPlanScript(task.text, findSkill) ?? findSkill(task.text)
  if (!script || !task.offers('run_command')) return [say(introduction)]
  try {
    return yield* script(task)
  } catch (error) {
    if (!(error instanceof ToolRefused)) throw error
    return [say(`这一步没有成功，我先停在这里。工具的答复是：\n\n${error.message.replaceAll(/^/gm, '    ')}`)]
  }
}

function findSkill(text: string): Script | undefined {
  return skills.find(skill => isAskedFor(skill, text))?.script
}

function isAskedFor({ key, words, script }: Skill, text: string): boolean {
  const known = new RegExp([words, key, filler].map(({ source }) => source).join('|'), 'gu')
  const task = (script === tableReport ? withoutAttachedTables(text) : text).toLowerCase()
  return key.test(task) && task.replace(known, '') === ''
}
