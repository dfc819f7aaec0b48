/*
 * Lists the project folder with one shell command and answers with its first names.
 */
import { type Answer, say, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { linesOf, run } from './tools.ts'

const mostNames = 30

/** Says what lies at the top of the project folder. */
export function* folderOverview(): Work<Answer> {
  // Asks for one name more than is shown: 31 lines mean a cut list, 30 a complete one.
  const listing = yield* run(`ls -1p | head -n ${mostNames + 1}`, [say('我看一下项目文件夹。')])
  const names = linesOf(listing)
  if (names.length === 0) return [say('这个文件夹是空的。让我“分析数据”，我会先造一份示例表格来演示。')]
  const heading = names.length > mostNames ? `内容较多，这是前 ${mostNames} 项：` : `这里有 ${names.length} 项：`
  const list = names.slice(0, mostNames).map(name => `- ${plain(name)}`)
  return [say([heading, '', ...list].join('\n'))]
}
