/*
 * Finds the messages of a conversation that contain a query, whatever the case of its letters, and
 * cuts a snippet around the match, whose position is then counted within the snippet.
 */
import { literalPattern } from '../../lib/pure/text/literal-pattern.ts'
import type { DisplayItem } from './display-item.ts'
import type { ConversationSearchMatch } from './navigation.ts'

const contextBefore = 60
const contextAfter = 120

export function isMessage({ type }: { type: string }): boolean {
  return type === 'userMessage' || type === 'agentMessage'
}

/** The first match in each message. */
export function searchItems(items: readonly DisplayItem[], query: string): ConversationSearchMatch[] {
  const wanted = query.trim()
  // An empty pattern would match every message at index 0.
  if (!wanted) return []
  // Lower-casing the text instead would move the match: "İ" becomes two characters.
  const pattern = new RegExp(literalPattern(wanted), 'iu')
  return items.filter(isMessage).flatMap(item => {
    const found = pattern.exec(item.text)
    return found ? matchIn(item, found.index, found[0].length) : []
  })
}

function matchIn({ id, type, text }: DisplayItem, index: number, length: number): ConversationSearchMatch {
  // In a long text, a match of length 5 at index 100 gives `from` 40 and `to` 225. The leading
  // ellipsis counts as one, so `start` is 61.
  const from = characterStart(text, Math.max(0, index - contextBefore))
  const to = characterStart(text, index + length + contextAfter)
  const lead = from > 0 ? '…' : ''
  return {
    id,
    author: type === 'userMessage' ? '用户' : '智能体',
    snippet: lead + text.slice(from, to) + (to < text.length ? '…' : ''),
    start: lead.length + index - from,
    length,
  }
}

/** Half of a character would be shown as U+FFFD. */
function characterStart(text: string, index: number): number {
  // At index 0 and beyond the end there is no code point to read, and the index stays as it is.
  const isInside = (text.codePointAt(index - 1) ?? 0) > 0xffff
  return isInside ? index - 1 : index
}
