import { Placeholders } from './placeholders.ts'
import { cellsOf, isDelimiterRow, splitAtPipes } from './table-rows.ts'

const formula = /\$\$[\s\S]*?\$\$|\$[^$\n]+\$/g
const lineBreak = /<br\s*\/?>/gi

/**
 * Rewrites the text with what is already right held aside. The repairs would take the pipes of a formula for a table,
 * and move the values after an empty cell or a line break into other columns.
 */
export function protectSoundMarkup(text: string, rewrite: (text: string) => string): string {
  const held = new Placeholders('vir-sound', text)
  // Between two single dollar signs there may as well be the cells of a price list.
  const holdFormula = (found: string) => (found.startsWith('$$') || found.includes('||') ? held.hold(found) : found)
  return held.restore(rewrite(holdCells(text, held).replace(formula, holdFormula)))
}

/** Only in rows that are as wide as their table's delimiter row. */
function holdCells(text: string, held: Placeholders): string {
  const lines = text.split('\n')
  const rows = lines.map(cellsOf)
  let width: number | undefined
  const holdCell = (cell: string) =>
    cell === '' || /<br|---/i.test(cell) ? held.hold(cell.trim().replace(lineBreak, '&#10;')) : cell

  return lines
    .map((line, index) => {
      const cells = rows[index]
      const next = rows[index + 1]
      if (!cells) width = undefined
      else if (next && isDelimiterRow(next)) width = next.length
      if (!cells || cells.length !== width || isDelimiterRow(cells)) return line
      const [before, ...pieces] = splitAtPipes(line)
      return [before, ...pieces.slice(0, -1).map(holdCell), pieces.at(-1)].join('|')
    })
    .join('\n')
}
