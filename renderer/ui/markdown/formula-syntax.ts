import type { MarkdownIt, StateBlock, StateInline } from 'markdown-it'

const fence = '$$'

/** `$a$` within a line, and blocks between lines of `$$`, in texts that are parsed with `formulas`. */
export function formulaSyntax(parser: MarkdownIt): void {
  parser.inline.ruler.before('escape', 'formula', inlineFormula)
  parser.block.ruler.before('fence', 'formula', blockFormula, { alt: ['paragraph', 'reference', 'blockquote', 'list'] })
}

function inlineFormula(state: StateInline, silent: boolean): boolean {
  const { src, pos } = state
  if (src[pos] !== '$' || !state.env.formulas) return false
  const mark = src.startsWith(fence, pos) ? fence : '$'
  const start = pos + mark.length
  let end = src.indexOf(mark, start)
  while (end > 0 && src[end - 1] === '\\') end = src.indexOf(mark, end + 1)
  if (end < 0 || end + mark.length > state.posMax) return false

  const source = src.slice(start, end)
  if (!source.trim()) return false
  if (mark === '$' && (source.includes('\n') || isBetweenPrices(source, src[end + 1]))) return false
  if (!silent) state.push('formula', '', 0).content = source.trim()
  state.pos = end + mark.length
  return true
}

/** As in "$5 to $6" and "5$ or 6$". */
function isBetweenPrices(source: string, following = ''): boolean {
  return /\d/.test(following) || source.startsWith(' ') !== source.endsWith(' ')
}

/** A block without an end reaches to the end of the text, as code does. */
function blockFormula(state: StateBlock, firstLine: number, endLine: number, silent: boolean): boolean {
  const indentOf = (line: number) => (state.sCount[line] ?? 0) - state.blkIndent
  const startOf = (line: number) => (state.bMarks[line] ?? 0) + (state.tShift[line] ?? 0)
  const read = (line: number) => state.src.slice(startOf(line), state.eMarks[line]).trimEnd()
  if (!state.env.formulas || !state.src.startsWith(fence, startOf(firstLine)) || indentOf(firstLine) >= 4) return false

  let line = read(firstLine).slice(fence.length)
  // Text follows the formula, so it stands within a paragraph.
  if (line.includes(fence) && line.indexOf(fence) < line.length - fence.length) return false
  if (silent) return true

  const lines = [line]
  let next = firstLine + 1
  while (!line.endsWith(fence) && next < endLine && (state.isEmpty(next) || indentOf(next) >= 0)) {
    line = read(next++)
    lines.push(line)
  }
  const token = state.push('formula', '', 0)
  token.block = true
  token.map = [firstLine, next]
  token.content = lines.join('\n').replace(/\$\$$/, '').trim()
  state.line = next
  return true
}
