import MarkdownIt, { type Env, type StateCore, type Token } from 'markdown-it'
import footnotes from 'markdown-it-footnote'
import { formulaSyntax } from './formula-syntax.ts'
import { gatherFootnotes } from './gather-footnotes.ts'

export interface ParseOptions {
  /** Dollar signs enclose formulas. */
  formulas?: boolean
  /** More text is to come, or has gone before. */
  growing?: boolean
}

export interface ParsedText {
  tokens: Token[]
  /** The text defines links or footnotes, which reach into its other blocks. */
  hasDefinitions: boolean
}

const parser = new MarkdownIt({ linkify: true }).use(footnotes).use(formulaSyntax).disable('footnote_inline')
parser.core.ruler.after('block', 'task_lists', markTasks)
parser.core.ruler.after('block', 'postpone_footnotes', postponeFootnotes)
parser.core.ruler.at('footnote_tail', gatherFootnotes)
// Unlike the parser's own rule, this lets `file:` and all `data:` through: whoever draws the link decides about it, and
// a refused one would stand there with its address, which may be a whole picture.
parser.validateLink = address => !/^\s*(?:javascript|vbscript):/i.test(address)
// The parser's guessing of addresses stays off: it takes `README.md` and `plot.py` for hosts.
parser.linkify.add('www.', {
  validate: (text, start) => Math.max(0, parser.linkify.testSchemaAt(`//${text.slice(start)}`, 'http:', 0) - 2),
  normalize: match => {
    match.url = `http://${match.url}`
  },
})

export function parseMarkdown(text: string, options: ParseOptions): ParsedText {
  const env: Env = { ...options }
  const tokens = parser.parse(text, env)
  return { tokens, hasDefinitions: Boolean(env.references || env.footnotes) }
}

function markTasks({ tokens }: StateCore): void {
  for (const [index, item] of tokens.entries()) {
    if (item.type !== 'list_item_open' || tokens[index + 1]?.type !== 'paragraph_open') continue
    const text = tokens[index + 2]
    const box = text && /^\[([ x])\]\s+/i.exec(text.content)
    if (!box) continue
    text.content = text.content.slice(box[0].length)
    text.meta = { taskDone: box[1] !== ' ' }
  }
}

/** Footnotes are numbered over the whole text, so a part of it leaves their marks as they are written. */
function postponeFootnotes({ env }: StateCore): void {
  if (env.growing && env.footnotes) env.footnotes = {}
}
