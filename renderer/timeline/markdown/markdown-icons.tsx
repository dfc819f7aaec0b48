/*
 * Draws the small pictures that stand in running text: named icons and digits in a circle. The
 * name check narrows a string from the text to a known name before an icon is drawn, and the
 * splitting function turns circled digits in plain text into badges.
 */
import {
  Book,
  Check,
  FileText,
  Flag,
  Folder,
  House,
  Info,
  Key,
  Lightbulb,
  Link,
  type LucideIcon,
  MessageCircle,
  Pin,
  Rocket,
  Search,
  Settings,
  Star,
  TriangleAlert,
  X,
  Zap,
} from 'lucide-react'
import type { ReactNode } from 'react'
import { circledDigits } from './prepare/markers.ts'
import type { MarkdownIconName } from './prepare/pictographs.ts'

/**
 * The Record type demands a drawing for every name, so a new name in the pictograph table won't
 * compile until it has one here.
 */
const markdownIcons: Record<MarkdownIconName, LucideIcon> = {
  check: Check,
  cross: X,
  doc: FileText,
  book: Book,
  bulb: Lightbulb,
  warn: TriangleAlert,
  info: Info,
  rocket: Rocket,
  building: House,
  link: Link,
  pin: Pin,
  star: Star,
  flag: Flag,
  search: Search,
  chat: MessageCircle,
  folder: Folder,
  gear: Settings,
  bolt: Zap,
  key: Key,
}

export function isMarkdownIconName(name: string): name is MarkdownIconName {
  // Only own keys count. With `in`, a name such as "toString" would pass through the prototype.
  return Object.hasOwn(markdownIcons, name)
}

export function MarkdownIcon({ name }: { name: MarkdownIconName }) {
  const Drawing = markdownIcons[name]
  // Only the star is filled; the others are outlines.
  const fill = name === 'star' ? 'currentColor' : 'none'
  return <Drawing className="chat-md-icon" size="1em" strokeWidth={1.8} fill={fill} aria-hidden focusable={false} />
}

export function DigitBadge({ digit }: { digit: string }) {
  return (
    <svg className="chat-md-icon chat-md-icon-digit" viewBox="0 0 24 24" width="1em" height="1em" aria-hidden="true">
      <circle cx={12} cy={12} r={10} fill="none" stroke="currentColor" strokeWidth={1.8} />
      <text x={12} y={16.3} textAnchor="middle" fontSize={12} fontWeight="bold" fill="currentColor">
        {digit}
      </text>
    </svg>
  )
}

/**
 * The group makes split keep the digits it splits at. Without a `g` flag, test keeps no position
 * between calls.
 */
const circledDigit = new RegExp(`([${circledDigits}])`)

export function badgeCircledDigits(text: string): ReactNode {
  if (!circledDigit.test(text)) return text
  // Matches land at odd positions: "a①b" gives "a", "①", "b". The index of "①" in circledDigits is
  // its value, 1.
  return text.split(circledDigit).map((piece, position) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: The pieces of a text have nothing but their place.
    position % 2 ? <DigitBadge key={position} digit={String(circledDigits.indexOf(piece))} /> : piece,
  )
}
