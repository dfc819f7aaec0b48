import highlighter from 'highlight.js/lib/common'

export type CodePiece = string | { className: string; pieces: CodePiece[] }

// Both run on the window's thread, and detection tries every language in turn.
const detectionSampleLength = 1000
const longestColouredCode = 50_000

/** Without a name the language is detected. Code of an unknown language stays in one piece. */
export function highlight(code: string, named: string): { language: string; pieces: CodePiece[] } {
  const language = named || (highlighter.highlightAuto(code.slice(0, detectionSampleLength)).language ?? '')
  if (!highlighter.getLanguage(language) || code.length > longestColouredCode) return { language, pieces: [code] }
  return { language, pieces: piecesOf(highlighter.highlight(code, { language, ignoreIllegals: true }).value) }
}

const escapes: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#x27;': "'" }

/** The highlighter writes only spans and escaped text. Reading them back keeps markup from ever reaching the page. */
function piecesOf(markup: string): CodePiece[] {
  const outermost: CodePiece[] = []
  const open = [outermost]
  for (const [, className, text] of markup.matchAll(/<span class="([^"]*)">|<\/span>|([^<]+)/g)) {
    if (text !== undefined) open.at(-1)?.push(text.replace(/&[^;]+;/g, entity => escapes[entity] ?? entity))
    else if (className === undefined) open.pop()
    else {
      const pieces: CodePiece[] = []
      open.at(-1)?.push({ className, pieces })
      open.push(pieces)
    }
  }
  return outermost
}
