import { folderOverview } from './folder-overview.ts'
import { type Answer, type Script, say, type Task, type Work } from './language.ts'
import { tableReport } from './table-report/table-report.ts'
import { ToolRefused } from './tools.ts'

const skills: { askedFor: RegExp; script: Script }[] = [
  {
    askedFor: /表格|数据|[画作绘制]图|图表|分析|统计|报告|\.[ct]sv|table|data|plot|figure|chart|report|analy/i,
    script: tableReport,
  },
  { askedFor: /文件|目录|folder|file/i, script: folderOverview },
]

const introduction = `我是本地服务自带的**演示模型**，只会照脚本做事，读不懂任意的任务。你可以这样试试：

- “分析项目里的表格，画一张图并写成报告”
- “这个文件夹里有什么？”

要让真正的模型来工作，请设置 \`VIRELO_MODEL_URL\`、\`VIRELO_MODEL_KEY\` 和 \`VIRELO_MODEL_NAME\`，再重新启动应用。`

/** What somebody who tries the application out talks to. */
export function* defaultScript(task: Task): Work<Answer> {
  const skill = skills.find(({ askedFor }) => askedFor.test(task.text))
  if (!skill || !task.offers('run_command')) return [say(introduction)]
  try {
    return yield* skill.script(task)
  } catch (error) {
    if (!(error instanceof ToolRefused)) throw error
    return [say(`这一步没有成功，我先停在这里。工具的答复是：\n\n${error.message.replaceAll(/^/gm, '    ')}`)]
  }
}
