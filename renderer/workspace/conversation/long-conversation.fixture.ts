/*
 * Builds long conversations whose content depends only on the turn numbers, so a test gets the
 * same list on each run.
 */
import { aConversation, anItem, aUserMessage } from '../../../common/conversation/conversation.fixture.ts'
import type { ConversationState, DisplayItem } from '../../../common/conversation/index.ts'

export const paragraph = '高脂饮食组共有 **1,284** 个差异基因，其中 731 个上调；完整的表在 `results/deseq2.csv`。\n\n'

/** Turns of ten items and of unequal heights. The ids of their items begin with `t<number>:`. */
export function aLongConversation(turns: number, firstTurn = 1): ConversationState {
  // Turns are numbered from `firstTurn`: 20 turns from 3 on give `t3:` to `t22:`, which leaves
  // lower numbers free for a test's own items.
  const items = Array.from({ length: turns }, (_, index) => itemsOfTurn(firstTurn + index)).flat()
  return aConversation({ status: 'completed', items })
}

function itemsOfTurn(turn: number): DisplayItem[] {
  const commands = Array.from({ length: 7 }, (_, step) =>
    anItem({ id: `t${turn}:command${step}`, type: 'commandExecution', text: 'Rscript deseq2.R', detail: '完成' }),
  )
  // The answer repeats its paragraph 1 to 12 times: 8 times in turn 1, 3 times in turn 2, once in
  // turn 12.
  return [
    aUserMessage({ id: `t${turn}:request`, text: `第 ${turn} 个问题` }),
    anItem({ id: `t${turn}:remark`, text: '先查看数据。', phase: 'commentary' }),
    ...commands,
    anItem({ id: `t${turn}:answer`, text: `${paragraph.repeat(1 + ((turn * 7) % 12))}第 ${turn} 个结论` }),
  ]
}
