/*
 * Puts one multiple-choice question to the user and answers with a remark on the choice. The reply
 * is checked against the two shapes it can have, and a cancelled question ends the answer without
 * choosing.
 */
import * as v from 'valibot'
import { type Answer, call, say, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { answerOf } from './tools.ts'

const options = [
  { id: 'ratio', label: '中位数比值法', note: '它适合在样本之间比较同一个基因，是差异分析的常用做法。' },
  { id: 'tpm', label: 'TPM', note: '它校正了基因长度，适合在同一个样本内比较不同的基因。' },
  { id: 'cpm', label: 'CPM', note: '它只校正测序深度，适合快速查看和过滤低表达基因。' },
]

/**
 * The tuple holds one answer because one question is asked. `optionId` is optional, since a reply
 * need not match an option.
 */
const replySchema = v.union([
  v.object({ answers: v.tuple([v.object({ answer: v.string(), optionId: v.optional(v.string()) })]) }),
  v.object({ cancelled: v.literal(true) }),
])

/** Asks the user to choose, and takes up the choice. */
export function* askQuestion(): Work<Answer> {
  const question = {
    id: 'normalization',
    title: 'RNA-seq 计数要用哪种方法标准化？',
    options: options.map(({ id, label }) => ({ id, label })),
    recommendedOptionId: 'ratio',
  }
  const request = call('request_user_input', { purpose: 'decision', questions: [question] })
  const reply = yield* answerOf(replySchema, request, [say('遇到该由你决定的事，我会先问。')])
  if ('cancelled' in reply) return [say('你结束了提问，我不替你做选择。')]
  const [{ answer, optionId }] = reply.answers
  // An answer without a known option id gets the fallback.
  const note = options.find(({ id }) => id === optionId)?.note ?? '这不在我的脚本里，真正的模型会按它继续。'
  return [say(`收到的答复是“${plain(answer)}”。${note}`)]
}
