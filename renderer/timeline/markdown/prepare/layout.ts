import { isCheckbox, isTableLine, repairTableRows, tableRow } from './table-rows.ts'

// Their order matters. No pattern may scan the same stretch from many starts: texts run to 200,000 characters.
const repairs: ((text: string) => string)[] = [
  text => text.replace(/<br\s*\/?>|\r\n?/gi, '\n'),
  // "##结论"
  text => text.replace(/^#{1,6}(?=[^\s#])/gm, '$& '),
  // "名称 | 值 ||"
  text => text.replace(/^([^|\n][^\n]*)\|([^|\n]+)\|\|\s*$/gm, (_row, left, right) => tableRow([left, right])),
  dropPipesFromBold,
  // A bold cell after a doubled pipe starts a row.
  text => text.replace(/\|\|\s*(\*\*[^|\n]+?\*\*)/g, '|\n| $1'),
  text => text.replaceAll(' ||口|', ' ||\n||口|'),
  unwrapDoubledRows,
  // "| a | b || c | d |"
  text => text.replace(/\|\|(?=-|[^|]*\|)/g, '|\n|'),
  text => text.replace(/\|\|\s*$/gm, ' |'),
  // "Title---", then "---Next". Between capitals the dashes are a gap in an alignment: "ATG---CC".
  text => text.replace(/(?<=[^\n| \t-])-{3,}$/gm, '\n\n$&'),
  text => text.replace(/(?<![| \t-])(?!(?<=[A-Z])-+[A-Z])-{3,}(?=[^\n|: #-])/g, '---\n\n'),
  // "## 结果| a | b |"
  text => text.replace(/^#{1,6}[ \t][^|\n]+(?=\|)/gm, '$&\n\n'),
  text => separateLines(text, (line, next) => next.startsWith('|') && line !== '' && !line.trimEnd().endsWith('|')),
  breakBeforeDelimiterRows,
  repairTableRows,
  text => text.replace(/^\|口\|([^|\n]*)\|([^|\n]*)(?:\|\s*)?$/gm, (_row, a, b) => tableRow([`☐ ${a.trim()}`, b])),
  text => text.replace(/^[ \t]*\|[ \t]*$/gm, ''),
  breakBeforeStatusDots,
]

/** Mends the headings, rules and tables that models run together. */
export function normalizeMarkdownLayout(text: string): string {
  return repairs.reduce((repaired, repair) => repair(repaired), text)
}

/** "**Title |**". The marks are taken in pairs, so the pipe between two bold cells isn't inside one. */
function dropPipesFromBold(text: string): string {
  return text.replace(/\*\*(.*?)\*\*/g, (span, content: string) => {
    const title = /^([^|]*)\|\s*$/.exec(content)?.[1]?.trim()
    if (title === undefined) return span
    return title && `**${title}**`
  })
}

// Each pass takes one pipe from both ends of a row, and a row inside thousands of pipes would take as many passes.
const mostUnwrappingPasses = 16

/** "||a|b|c||" */
function unwrapDoubledRows(text: string, passes = mostUnwrappingPasses): string {
  const unwrapped = text.replace(/\|\|([^|\n]+)\|([^|\n]+)\|([^|\n]+)\|\|/g, (_row, a, b, c) =>
    tableRow(isCheckbox(a) ? [`☐ ${b.trim()}`, c] : [a, b, c]),
  )
  return unwrapped === text || passes === 1 ? unwrapped : unwrapDoubledRows(unwrapped, passes - 1)
}

/** "| a | b | |---|---|". Without a dash, what follows the cell is only empty cells. */
function breakBeforeDelimiterRows(text: string): string {
  return text.replace(/(\|[^|\n]+\|)[ \t]*(\|[-:| \t]+\|)/g, (both, cell: string, row: string) =>
    row.includes('-') ? `${cell}\n${row}` : both,
  )
}

function breakBeforeStatusDots(text: string): string {
  if (!/🔴|🟡|🟢|⚪/.test(text)) return text
  return text.replace(/^.+/gm, line => (isTableLine(line) ? line : line.replace(/(?<=.)(?:🔴|🟡|🟢|⚪)/g, '\n\n$&')))
}

const blockMark = /^\s*(?:(?:#{1,6}|[-*+>]|\d+\.)\s|\||```|---)/
const sentenceEnd = /[。！？!?；…]/

/** Chinese sentences on consecutive lines are meant as paragraphs; Markdown would join them. */
export function insertSentenceBreaks(text: string): string {
  return separateLines(
    text,
    (line, next) =>
      /^[\u4e00-\u9fff]/.test(next) && sentenceEnd.test(line.trimEnd().slice(-2)) && !blockMark.test(line),
  )
}

function separateLines(text: string, needEmptyLine: (line: string, next: string) => boolean): string {
  const lines = text.split('\n')
  return lines.map((line, index) => (needEmptyLine(line, lines[index + 1] ?? '') ? `${line}\n` : line)).join('\n')
}
