/*
 * Searches the visible text of a document and paints the matches through the CSS highlight
 * registry. `mark` finds and counts them all and keeps their ranges; `show` then picks one by its
 * index in that list and scrolls to it. The search runs over one long string, whose pieces
 * remember where each text node begins, so that an offset can be turned back into a node.
 */
import { literalPattern } from '../../../lib/pure/text/literal-pattern.ts'
import { styleSheet } from '../element.ts'

const all = 'shell-match'
const current = 'shell-current-match'
const matchMarks = `
  ::highlight(${all}) { background: #ffff00; color: black }
  ::highlight(${current}) { background: #ff9632; color: black }`

interface Piece {
  node: Text
  start: number
}

/** Finds text in one document. Highlights mark it without touching the page's elements or its selection. */
export class Matches {
  private ranges: Range[] = []
  private sheet: CSSStyleSheet | undefined

  mark(text: string): number {
    this.ranges = text ? findRanges(text) : []
    // Clears the current match of the search before, whose index means nothing in the new list.
    this.show(null)
    // Leaves the page's own sheets in place and keeps this one from being adopted twice.
    const others = document.adoptedStyleSheets.filter(sheet => sheet !== this.sheet)
    if (this.ranges.length === 0) {
      CSS.highlights.delete(all)
      document.adoptedStyleSheets = others
      return 0
    }
    const marks = new Highlight()
    for (const range of this.ranges) marks.add(range)
    CSS.highlights.set(all, marks)
    this.sheet ??= styleSheet(matchMarks)
    document.adoptedStyleSheets = [...others, this.sheet]
    return this.ranges.length
  }

  show(index: number | null): void {
    CSS.highlights.delete(current)
    // An index outside the list only clears the mark.
    const range = index === null ? undefined : this.ranges[index]
    if (!range) return
    CSS.highlights.set(current, new Highlight(range))
    range.startContainer.parentElement?.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' })
    // The element may be taller than the page, as a sequence in a `pre` is.
    const { top, bottom } = range.getBoundingClientRect()
    // Brings the match's top to the middle: at 900 in a page 600 high it scrolls by 600, which
    // leaves it at 300.
    if (top < 0 || bottom > innerHeight) scrollBy({ top: top - innerHeight / 2, behavior: 'instant' })
  }
}

function findRanges(text: string): Range[] {
  const { pieces, whole } = visibleText()
  // Any run of whitespace in the search fits any other, so a line break in the source doesn't hide
  // a match.
  const pattern = new RegExp(literalPattern(text).replace(/\s+/g, '\\s+'), 'giu')
  let at = 0
  const pieceAt = (offset: number) => {
    // Moves only forward, which suffices because matches come in order and don't overlap.
    while ((pieces[at + 1]?.start ?? Infinity) <= offset) at++
    return pieces[at]
  }
  return [...whole.matchAll(pattern)].flatMap(({ index, 0: { length } }) => {
    const first = pieceAt(index)
    // Asks for the last character, not the one after it. With pieces `ab` at 1 and `cd` at 3, the
    // match `ab` would otherwise end in the second node at 0 instead of in the first at 2.
    const last = pieceAt(index + length - 1)
    if (!first || !last) return []
    const range = new Range()
    range.setStart(first.node, index - first.start)
    range.setEnd(last.node, index + length - last.start)
    return range
  })
}

/** One text, so that a match may run across `<i>` and `<a>`, with a mark between blocks that no match contains. */
function visibleText(): { pieces: Piece[]; whole: string } {
  const pieces: Piece[] = []
  let whole = ''
  let lastBlock: Element | undefined
  const walker = document.createTreeWalker(document, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
    if (!node.parentElement?.checkVisibility({ visibilityProperty: true })) continue
    const block = blockAround(node.parentElement)
    // Also separates text that continues after a nested block, as the block has changed twice by
    // then.
    if (block !== lastBlock) whole += '\0'
    lastBlock = block
    pieces.push({ node, start: whole.length })
    whole += node.data
  }
  return { pieces, whole }
}

function blockAround(inner: Element): Element {
  const isInline = getComputedStyle(inner).display === 'inline'
  return isInline && inner.parentElement ? blockAround(inner.parentElement) : inner
}
