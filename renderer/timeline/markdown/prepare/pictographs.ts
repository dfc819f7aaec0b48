/*
 * Replaces emoji and keycap digits in prose with markers that the view draws later. Code is masked
 * first and link destinations are held aside within the remaining prose, so neither gets icon
 * markers. Digits in code take a separate path, back to plain characters.
 */
import { withCodeMasked } from './code-masking.ts'
import { protectMarkdownLinks } from './link-protection.ts'
import { agentMarkdownMarkers, circledDigits } from './markers.ts'

/**
 * The keys become the names in the icon markers. The characters stand without U+FE0F, which the
 * pattern accepts as an optional follower.
 */
const pictographIcons = {
  check: '✅☑✔',
  cross: '❌✖',
  doc: '📄📝📃',
  book: '📖📚📗📘📙',
  bulb: '💡',
  warn: '⚠',
  info: 'ℹ',
  rocket: '🚀',
  building: '🏗🏠',
  link: '🔗',
  pin: '📌📍',
  star: '⭐🌟',
  flag: '🚩🏁',
  search: '🔍🔎',
  chat: '💬🗨',
  folder: '📁📂',
  gear: '⚙🔧🔨',
  bolt: '⚡',
  key: '🔑',
}

export type MarkdownIconName = keyof typeof pictographIcons

/**
 * Spreading goes by code point, so an emoji made of two UTF-16 units stays whole.
 */
const iconNames = new Map(
  Object.entries(pictographIcons).flatMap(([name, characters]) => [...characters].map(character => [character, name])),
)
// U+FE0F asks for the coloured form of the character before it.
const pictograph = new RegExp(`(${[...iconNames.keys()].join('|')})\\uFE0F?`, 'g')
const keycapDigits = /(\d)\uFE0F\u20E3/g
const digitInCode = /(\d)\uFE0F\u20E3|\[\[digit:(\d{1,2})\]\]|⟦digit:(\d{1,2})⟧/g

/** Code and addresses keep their pictographs: they are copied and opened. Digits in code become circled ones. */
export function replacePictographs(text: string): string {
  // Search ignores lastIndex, so these shared `g` patterns can be tried on each call without
  // skipping a match.
  if (text.search(pictograph) < 0 && text.search(digitInCode) < 0) return text
  return withCodeMasked(text, prose => protectMarkdownLinks(prose, markPictographs), restoreDigitsInCode)
}

function markPictographs(text: string): string {
  return text
    .replace(keycapDigits, (_keycap, digit) => agentMarkdownMarkers.digit(digit))
    .replace(pictograph, (_found, character) => agentMarkdownMarkers.icon(iconNames.get(character) ?? ''))
}

function restoreDigitsInCode(code: string): string {
  return code.replace(digitInCode, (_found, keycap?: string, written?: string, marked?: string) => {
    // One of the three groups matches at a time. "1" becomes "①", but "12" has no single circled
    // character here and stays "12".
    const digits = keycap ?? written ?? marked ?? ''
    return digits.length === 1 ? circledDigits.charAt(Number(digits)) : digits
  })
}
