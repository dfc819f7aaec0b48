/*
 * Searches a research directory for the topic named in the task and lists the entries of type
 * `database` as Markdown links. One exported pattern both recognises the topics and supplies the
 * query.
 */
import * as v from 'valibot'
import { type Answer, call, say, type Task, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { answerOf, discover } from './tools.ts'

export const databaseTopic = /蛋白结构|基因表达|通路|变异/

const entrySchema = v.object({ name: v.string(), url: v.string(), resource_type: v.string() })
const pageSchema = v.object({ data: v.object({ entries: v.array(entrySchema) }) })

/** Looks a topic up in the research directory, and links the databases that it finds. */
export function* findDatabase(task: Task): Work<Answer> {
  // Takes the first match only: “基因表达和通路” is searched as “基因表达”. Without a match the query is
  // undefined.
  const query = databaseTopic.exec(task.text)?.[0]
  yield* discover(task, ['research_directory'], [say(`我在研究目录里查“${query}”。`)])
  const search = call('vrd.research_directory', { action: 'search', locale: 'zh-CN', query })
  const { entries } = (yield* answerOf(pageSchema, search)).data
  const links = entries
    .filter(entry => entry.resource_type === 'database')
    .map(({ name, url }) => `- [${plain(name)}](${url})`)
  return [say(links.length > 0 ? `目录里有这些数据库：\n\n${links.join('\n')}` : '目录里没有相关的数据库。')]
}
