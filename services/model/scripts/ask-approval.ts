import { type Answer, say, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { run } from './tools.ts'

/** Asks to run a harmless command outside the sandbox. */
export function* askApproval(): Work<Answer> {
  const opening = say('我想在沙箱外运行一条只读的命令，查看系统版本。除非已开启完全访问，这需要你批准。')
  const system = yield* run('uname -sr', [opening], { outside_sandbox: true })
  return [say(`命令已运行，这台电脑的系统是 ${plain(system.trim())}。`)]
}
