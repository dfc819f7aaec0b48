import * as v from 'valibot'
import { type Answer, call, say, type Task, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { answerOf, discover, linesOf, run } from './tools.ts'

const findFile = `find . -maxdepth 3 -name '.?*' -prune -o -type f -print | sort | head -n 1`
const shownSchema = v.object({ ok: v.literal(true) })

/** Brings the project's first file into the user's view, or only the files page when there is none. */
export function* showFile(task: Task): Work<Answer> {
  const path = linesOf(yield* run(findFile, [say('我找一个文件，在工作区里打开给你看。')]))[0]?.replace(/^\.\//, '')
  yield* discover(task, ['workspace_show'])
  yield* answerOf(shownSchema, call('vrd.workspace_show', { view: 'files', path }))
  return [say(path ? `已在文件页打开 ${plain(path)}。` : '文件页已打开，不过项目里还没有文件。')]
}
