import type { DisplayItem } from '../../../common/conversation/index.ts'
import { clipItemText, type ItemFields, isNonBlank, listOf, maxItemTextLength } from './item-text.ts'

const maxReasoningParts = 1024

export function reasoningDisplayItem(item: ItemFields): DisplayItem {
  const content = withinBudget(item.content)
  const summary = withinBudget(item.summary)
  return {
    id: clipItemText(item.id),
    type: 'reasoning',
    text: clipItemText((content.some(isNonBlank) ? content : summary).join('\n')),
    status: clipItemText(item.status),
    reasoning: { content, summary },
  }
}

/** Every part keeps its place, if only as an empty text: deltas name a part by its index. */
function withinBudget(parts: unknown): string[] {
  let left = maxItemTextLength
  return listOf(parts)
    .slice(0, maxReasoningParts)
    .map(part => {
      const text = clipItemText(part, left)
      left -= text.length
      return text
    })
}
