/*
 * Runs a fixed search whatever the task says, fetches the first source and answers with a link to
 * it, its bullet points and a note that it is demo material.
 */
import * as v from 'valibot'
import { type Answer, call, say, type Task, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { answerOf, discover } from './tools.ts'

const searchSchema = v.object({ sources: v.array(v.object({ title: v.string(), url: v.string() })) })
const pageSchema = v.object({ content: v.string() })

/** Searches the services' own shelf of notes, reads the best one and cites it. */
export function* searchWeb(task: Task): Work<Answer> {
  yield* discover(task, ['vrd_web_search', 'vrd_web_fetch'], [say('我先搜索，再读最相关的一篇。')])
  const { sources } = yield* answerOf(searchSchema, call('vrd.vrd_web_search', { query: '标准化 TPM', count: 3 }))
  const [best] = sources
  if (!best) return [say('没有搜到相关资料。')]
  const { content } = yield* answerOf(pageSchema, call('vrd.vrd_web_fetch', { url: best.url }))
  // Only lines that begin with `- ` count as points; a page without them leaves that part of the
  // answer empty.
  const points = content.split('\n').filter(line => line.startsWith('- '))
  const caveat = '这是本地服务自带的演示资料，不是真实的网页。'
  return [say([`[${plain(best.title)}](${best.url})的要点：`, points.join('\n'), caveat].join('\n\n'))]
}
