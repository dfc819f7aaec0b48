/*
 * Decides which emoji or stickers the picker lists for a filter, and describes its two tabs. The
 * list functions are pure: they read the shipped tables and return them filtered, in the tables'
 * order.
 */
import { allEmoji, type Emoji, emojiCategories } from '../emoji-table.ts'
import type { ExpressionTab } from '../expression-prefs.ts'
import { officialStickerPack, type Sticker } from '../sticker-pack.ts'

const recentCategory = '最近'

export const pickerTabs = {
  emoji: {
    label: 'Emoji',
    searchHint: '搜索 Emoji',
    categories: [recentCategory, ...Object.keys(emojiCategories)],
    firstCategory: '常用',
    columns: 8,
  },
  vl: {
    label: 'Pim',
    searchHint: '搜索 VL 表情',
    categories: [recentCategory, '全部'],
    firstCategory: '全部',
    columns: 4,
  },
} satisfies Record<ExpressionTab, unknown>

export interface PickerFilter {
  /** Looks through every category. */
  search: string
  category: string
  /**
   * Emoji and sticker ids are mixed here; each list picks out those it knows.
   */
  recent: string[]
  /** All of them, until the service has spoken. */
  availableIds?: string[]
}

export function listedEmoji({ search, category, recent }: PickerFilter): Emoji[] {
  if (search) return allEmoji.filter(({ emoji, label }) => emoji.includes(search) || label.includes(search))
  if (category === recentCategory) return allEmoji.filter(({ emoji }) => recent.includes(emoji))
  // An unknown category lists everything rather than nothing.
  return emojiCategories[category] ?? allEmoji
}

export function listedStickers({ search, category, recent, availableIds }: PickerFilter): Sticker[] {
  // Undefined ids let every sticker through, but an empty array hides them all.
  const available = officialStickerPack.stickers.filter(({ sticker_id }) => availableIds?.includes(sticker_id) ?? true)
  if (search) return available.filter(({ label }) => label.includes(search))
  return category === recentCategory ? available.filter(({ sticker_id }) => recent.includes(sticker_id)) : available
}
