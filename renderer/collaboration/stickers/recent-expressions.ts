/*
 * Records the emoji and stickers of a sent unit as recently used, in the preferences that the
 * picker reads.
 */
import { partsOf, type SendUnit } from '../composer/sending/send-unit.ts'
import { allEmoji } from './emoji-table.ts'
import { updateExpressionPrefs } from './expression-prefs.ts'

const maxRecent = 24

export function mergeRecentExpressions(recent: string[], text: string, stickerIds: string[]): string[] {
  // Emoji come in the order of the table, not of the text, and once each.
  const used = [...allEmoji.map(({ emoji }) => emoji).filter(emoji => text.includes(emoji)), ...stickerIds]
  // A `Set` keeps the first of equal entries, so an expression used again moves to the front
  // instead of appearing twice.
  return [...new Set([...used.reverse(), ...recent])].slice(0, maxRecent)
}

export async function recordRecentExpressions(unit: SendUnit): Promise<void> {
  const parts = partsOf(unit)
  const text = parts.map(part => (part.kind === 'text' ? part.body : '')).join('')
  const stickerIds = parts.flatMap(part => (part.kind === 'sticker' ? [part.sticker.sticker_id] : []))
  // Most messages hold neither, and needn't cost a write.
  if (mergeRecentExpressions([], text, stickerIds).length === 0) return
  await updateExpressionPrefs(unit.accountRevision, prefs => ({
    ...prefs,
    recent: mergeRecentExpressions(prefs.recent ?? [], text, stickerIds),
  }))
}
